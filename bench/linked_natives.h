// A Java VM whose natives are those that are linked into the program. So Java and the C++ beside it
// run the same code, on the same RPC thread and connections, and differ by the natives alone. Two
// copies of the library differ by a tenth even when both are called from C++.
#pragma once

#include "bench/compare.h"
#include "fs/common/export.h"
#include "testing/java/java_vm.h"

// Tells the VM that the library of that name is a part of the program.
extern "C" KIVO_EXPORT __attribute__((used)) inline jint JNI_OnLoad_Linked(JavaVM*, void*) {
  return JNI_VERSION_1_8;
}

namespace kivo::fs::bench {

struct LinkedVm : standin::JavaVm {
  LinkedVm() : JavaVm({.loadsLibrary = false, .checked = false}) {
    Check(Run("Runner.load", "/libLinked.so").thrown.empty());
  }
};

}  // namespace kivo::fs::bench
