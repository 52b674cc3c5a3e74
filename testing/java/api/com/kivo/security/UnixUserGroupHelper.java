package com.kivo.security;

/** Users and groups, of this host or else of the default cluster. */
public class UnixUserGroupHelper {
  public native String getLoggedinUsername();
  public native int getUserId(String user);
  public native String getUsername(int uid);
  public native int[] getGroups(String user);
  public native void setUID(String user);
  public native int getGroupId(String group);
  public native String getGroupname(int gid);
  public native String[] getGroupInfo(String group);
}
