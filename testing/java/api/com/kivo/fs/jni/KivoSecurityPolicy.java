package com.kivo.fs.jni;

/** A security policy. */
public record KivoSecurityPolicy(int policyID, String policyName) {}
