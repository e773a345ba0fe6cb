package org.json;

public class JSONArray {
  public JSONArray() {}
  public JSONArray(String a) {}
  public native Object get(int a);
  public native JSONObject getJSONObject(int a);
  public native String getString(int a);
  public native int length();
  public native JSONArray put(Object a);
}
