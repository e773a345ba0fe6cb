package android.view;

public final class ViewTreeObserver {
  ViewTreeObserver() {}
  public native void addOnPreDrawListener(OnPreDrawListener a);

  public interface OnPreDrawListener {
    boolean onPreDraw();
  }
}
