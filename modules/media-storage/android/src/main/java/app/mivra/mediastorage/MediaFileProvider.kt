package app.mivra.mediastorage

import androidx.core.content.FileProvider

/** A class of its own: Android takes two providers of one class for the same. */
class MediaFileProvider : FileProvider()
