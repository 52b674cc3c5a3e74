// What a test can see of, and do to, the module of test_module.cc: its symbol "control".
#pragma once

struct ModuleControl {
  int calls = 0;
  int failAt = 0;                // the call of this number returns CKR_DEVICE_ERROR
  bool emptySlot = false;        // one more slot, without a token
  bool ignoreValue = false;      // an import makes a random key
  const char* keysAt = nullptr;  // the backend that has the keys; the others find none

  bool initialized = false;
  int sessions = 0;  // open now, or when the module was finalised
  int searches = 0;
  char backend[16] = "";  // that the settings named at the last C_Initialize
};
