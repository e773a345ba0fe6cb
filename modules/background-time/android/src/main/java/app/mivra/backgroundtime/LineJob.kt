package app.mivra.backgroundtime

import android.app.job.JobInfo
import android.app.job.JobParameters
import android.app.job.JobScheduler
import android.app.job.JobService
import android.content.ComponentName
import android.content.Context
import com.facebook.react.ReactApplication
import com.facebook.react.bridge.Arguments
import com.facebook.react.jstasks.HeadlessJsTaskConfig
import com.facebook.react.jstasks.HeadlessJsTaskContext
import com.facebook.react.jstasks.HeadlessJsTaskEventListener

private const val ID = 4505

/** Has the scripts run once there is a line, whether somebody sees the app or not. */
class LineJob : JobService(), HeadlessJsTaskEventListener {
  private var tasks: HeadlessJsTaskContext? = null
  private var task = 0
  private var job: JobParameters? = null

  override fun onStartJob(params: JobParameters?): Boolean {
    // When the system has ended the app, only its person opens it again.
    val scripts = (application as ReactApplication).reactHost?.currentReactContext ?: return false
    job = params
    tasks = HeadlessJsTaskContext.getInstance(scripts).also {
      task = it.startTask(HeadlessJsTaskConfig("LineIsBack", Arguments.createMap(), LONGEST_MS, true))
      it.addTaskEventListener(this)
    }
    return true
  }

  override fun onStopJob(params: JobParameters?): Boolean {
    tasks?.removeTaskEventListener(this)
    return true
  }

  override fun onHeadlessJsTaskStart(taskId: Int) {}

  override fun onHeadlessJsTaskFinish(taskId: Int) {
    if (taskId != task) return
    tasks?.removeTaskEventListener(this)
    jobFinished(job, false)
  }

  companion object {
    fun plan(context: Context, afterMs: Long) {
      val job = JobInfo.Builder(ID, ComponentName(context, LineJob::class.java))
        .setRequiredNetworkType(JobInfo.NETWORK_TYPE_ANY)
        .setMinimumLatency(afterMs)
        .build()
      context.getSystemService(JobScheduler::class.java).schedule(job)
    }
  }
}
