package org.apache.hadoop.conf;

/** Its settings are the properties of the VM. */
public class Configuration {
  public String get(String key) { return System.getProperty(key); }
  public void set(String key, String value) { System.setProperty(key, value); }

  public int getInt(String key, int otherwise) {
    if ("unsupported".equals(key)) throw new UnsupportedOperationException("as asked for");
    return Integer.getInteger(key, otherwise);
  }
}
