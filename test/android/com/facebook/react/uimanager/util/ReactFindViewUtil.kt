package com.facebook.react.uimanager.util

import android.view.View

object ReactFindViewUtil {
  @JvmStatic fun findView(root: View, nativeId: String): View? = TODO()
}
