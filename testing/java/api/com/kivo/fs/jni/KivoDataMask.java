package com.kivo.fs.jni;

/** A data mask, and the types of fields that it applies to. */
public record KivoDataMask(int id, String name, String descr, String[] app) {}
