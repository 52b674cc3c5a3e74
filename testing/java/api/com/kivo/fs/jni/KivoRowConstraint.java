package com.kivo.fs.jni;

/** What is wanted of a row. */
public class KivoRowConstraint {
  public int[] families, columnsPerFamily, componentsOrdinalProjected;
  public byte[][] columns;
  public int numFamilies, numColumns, maxVersions, numComponentsOrdinalProjected;
  public long minStamp, maxStamp;
  public boolean getDeletes, idOnlyProjection, readAllCfs, readAllComponents;
}
