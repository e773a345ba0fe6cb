package app.mivra.mediastorage

import android.content.Context
import android.content.Intent
import android.media.MediaScannerConnection
import android.net.Uri
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.functions.Coroutine
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition
import java.io.File
import java.io.IOException
import kotlinx.coroutines.Dispatchers
import kotlinx.coroutines.withContext

class MediaStorageModule : Module() {
  private val context: Context
    get() = appContext.reactContext ?: throw Exceptions.ReactContextLost()

  /** The gallery looks into this one by itself, and the app needs no leave to write there. */
  @Suppress("DEPRECATION")
  private val visible: File?
    get() = context.externalMediaDirs?.firstOrNull()?.let { File(it, "Mivra") }

  private val folders
    get() = MediaFolders(visible, context.filesDir)

  override fun definition() = ModuleDefinition {
    Name("MediaStorageModule")

    AsyncFunction("getStorageInfo") { folders.info() }
    AsyncFunction("checkDirectoryExists") { visible?.isDirectory == true }

    AsyncFunction("saveToAndroidMediaFolder") Coroutine { address: String, name: String, kind: String ->
      withContext(Dispatchers.IO) { moveInto(folders.of(kind), File(Uri.parse(address).path.orEmpty()), name).path }
    }

    AsyncFunction("scanMediaFile") { path: String, mimeType: String ->
      MediaScannerConnection.scanFile(context, arrayOf(path), arrayOf(mimeType), null)
    }

    AsyncFunction("validateContentUri") Coroutine { address: String ->
      withContext(Dispatchers.IO) {
        try {
          context.contentResolver.openInputStream(Uri.parse(address))?.use { true } ?: false
        } catch (gone: IOException) {
          false
        } catch (takenBack: SecurityException) {
          false
        }
      }
    }

    AsyncFunction("takePersistableUriPermission") { address: String ->
      context.contentResolver.takePersistableUriPermission(Uri.parse(address), Intent.FLAG_GRANT_READ_URI_PERMISSION)
      "SUCCESS"
    }
  }
}
