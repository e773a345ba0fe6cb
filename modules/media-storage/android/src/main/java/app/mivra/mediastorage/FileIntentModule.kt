package app.mivra.mediastorage

import android.content.ActivityNotFoundException
import android.content.Context
import android.content.Intent
import android.net.Uri
import androidx.core.content.FileProvider
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition
import java.io.File

/** The address under which another app may read a file. */
private fun lentAddress(context: Context, address: Uri, name: String): Uri {
  if (address.scheme != "file") return address
  return FileProvider.getUriForFile(context, "${context.packageName}.media", File(address.path.orEmpty()), name)
}

private fun view(context: Context, address: Uri, types: List<String>) {
  var refusal: ActivityNotFoundException? = null
  for (type in types)
    try {
      val flags = Intent.FLAG_ACTIVITY_NEW_TASK or Intent.FLAG_GRANT_READ_URI_PERMISSION
      return context.startActivity(Intent(Intent.ACTION_VIEW).setDataAndTypeAndNormalize(address, type).addFlags(flags))
    } catch (failure: ActivityNotFoundException) {
      refusal = failure
    }
  throw refusal ?: ActivityNotFoundException()
}

class FileIntentModule : Module() {
  override fun definition() = ModuleDefinition {
    Name("FileIntentModule")

    // Fails when no app shows such files.
    AsyncFunction("openFileWithIntent") { address: String, name: String, mimeType: String ->
      val context = appContext.reactContext ?: throw Exceptions.ReactContextLost()
      view(context, lentAddress(context, Uri.parse(address), name), viewedTypes(name, mimeType))
    }
  }
}
