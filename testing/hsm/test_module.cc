// A PKCS#11 module like the default one: SoftHSM, and what a KMIP server would add to it.
#include "testing/hsm/test_module.h"

#include <dlfcn.h>
#include <p11-kit-1/p11-kit/pkcs11.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <random>
#include <string>
#include <vector>

extern "C" {
// The test finds it by dlsym, which needs the plain C name and the visibility.
[[gnu::visibility("default")]] ModuleControl control;
}

namespace {

constexpr CK_ATTRIBUTE_TYPE kServerAddress = 0x8000534F;
constexpr CK_ATTRIBUTE_TYPE kRekeyUuid = 0x80005351;

CK_FUNCTION_LIST* soft;
CK_FUNCTION_LIST table;

// Counting comes first, so the first call is number 1 and a failAt of 0 fails nothing. Calls after
// the failed one succeed again.
bool Fails() { return ++control.calls == control.failAt; }

// A call that begins something, which is not made when it is to fail.
template <auto kMember, int ModuleControl::* kOpen = nullptr, class... Args>
CK_RV Forward(Args... args) {
  const CK_RV rv = Fails() ? CKR_DEVICE_ERROR : (soft->*kMember)(args...);
  // Counts what was really opened: a failed call leaves the counter alone.
  if constexpr (kOpen != nullptr) control.*kOpen += rv == CKR_OK;
  return rv;
}

// A call that ends something, which is made all the same.
template <auto kMember, int ModuleControl::* kOpen = nullptr>
CK_RV End(CK_SESSION_HANDLE session) {
  // The real call comes first and the counter follows its result, so an injected error is reported
  // for something that has in fact been closed.
  const CK_RV rv = (soft->*kMember)(session);
  if constexpr (kOpen != nullptr) control.*kOpen -= rv == CKR_OK;
  return Fails() ? CKR_DEVICE_ERROR : rv;
}

CK_RV Initialize(void* args) {
  if (CK_RV rv = Forward<&CK_FUNCTION_LIST::C_Initialize>(args)) return rv;
  std::map<std::string, std::string> settings;
  std::ifstream file(getenv("KIVOHSM_CONF"));
  // Three words separated by blanks make one setting, as in "objectstore.backend = kmip"; a line
  // without blanks around the sign would shift all that follow.
  for (std::string name, equals, text; file >> name >> equals >> text;) settings[name] = text;
  const bool alternate = settings["objectstore.usealtbackend"] == "true";
  snprintf(control.backend, sizeof control.backend, "%s",
           settings[alternate ? "objectstore.altbackend" : "objectstore.backend"].c_str());
  control.initialized = true;
  return CKR_OK;
}

CK_RV Finalize(void* args) {
  // Leaves sessions and searches as they are, so that what was still open shows afterwards.
  // Finalising is not counted as a call.
  control.initialized = false;
  return soft->C_Finalize(args);
}

CK_RV GetSlotList(CK_BBOOL withToken, CK_SLOT_ID* slots, CK_ULONG* count) {
  // The count is the room on entry and the number of slots on return, so it must be saved before
  // SoftHSM overwrites it.
  const CK_ULONG room = *count;
  const CK_RV rv = Forward<&CK_FUNCTION_LIST::C_GetSlotList>(withToken, slots, count);
  if (rv != CKR_OK || withToken || !control.emptySlot) return rv;
  // With two slots from SoftHSM and room for two, the third would be written past the end.
  if (slots && room <= *count) return CKR_BUFFER_TOO_SMALL;
  if (slots) slots[*count] = 77;
  ++*count;
  return CKR_OK;
}

CK_RV FindObjectsInit(CK_SESSION_HANDLE session, CK_ATTRIBUTE* wanted, CK_ULONG count) {
  // This refusal and the next are made before Forward, and so do not count as calls.
  if (count > 0 && wanted->type == kServerAddress &&
      std::string(static_cast<char*>(wanted->pValue), wanted->ulValueLen) != "10.0.0.1") {
    return CKR_DEVICE_ERROR;
  }
  if (control.keysAt && strcmp(control.backend, control.keysAt) != 0) return CKR_DEVICE_ERROR;
  return Forward<&CK_FUNCTION_LIST::C_FindObjectsInit, &ModuleControl::searches>(session, wanted,
                                                                                 count);
}

CK_RV GenerateKey(CK_SESSION_HANDLE session, CK_MECHANISM* mechanism, CK_ATTRIBUTE* given,
                  CK_ULONG count, CK_OBJECT_HANDLE* key) {
  if (Fails()) return CKR_DEVICE_ERROR;
  // A copy, as attributes are added and dropped below; the values they point to stay the caller's.
  std::vector<CK_ATTRIBUTE> all(given, given + count);
  const auto has = [&](CK_ATTRIBUTE_TYPE type) {
    return std::ranges::count(all, type, &CK_ATTRIBUTE::type) > 0;
  };
  const auto drop = [&](CK_ATTRIBUTE_TYPE type) {
    std::erase_if(all, [&](auto& a) { return a.type == type; });
  };
  // Has to live until the calls below, since the attribute just points into it.
  std::string id = "uuid-" + std::to_string(std::random_device()());
  if (!has(CKA_ID)) all.push_back({CKA_ID, id.data(), id.size()});
  drop(kRekeyUuid);
  if (control.ignoreValue) drop(CKA_VALUE);
  if (!has(CKA_VALUE)) return soft->C_GenerateKey(session, mechanism, all.data(), all.size(), key);

  // C_GenerateKey takes no value, so a given one goes through C_CreateObject. That has no
  // mechanism to tell class and type from, and takes the length from the value, so CKA_VALUE_LEN
  // must go.
  CK_OBJECT_CLASS secret = CKO_SECRET_KEY;
  CK_KEY_TYPE aes = CKK_AES;
  drop(CKA_VALUE_LEN);
  all.push_back({CKA_CLASS, &secret, sizeof secret});
  all.push_back({CKA_KEY_TYPE, &aes, sizeof aes});
  return soft->C_CreateObject(session, all.data(), all.size(), key);
}

}  // namespace

[[gnu::visibility("default")]] CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
  using List = CK_FUNCTION_LIST;
  if (Fails()) return CKR_DEVICE_ERROR;
  static void* const library = dlopen(SOFTHSM_MODULE, RTLD_NOW);
  if (CK_RV rv = reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList"))(&soft))
    return rv;
  // The copy must come before the replacements. Functions that are not replaced, such as
  // C_GetSessionInfo, go straight to SoftHSM and are not counted.
  table = *soft;
  table.C_Initialize = Initialize;
  table.C_Finalize = Finalize;
  table.C_GetSlotList = GetSlotList;
  table.C_GetSlotInfo = Forward<&List::C_GetSlotInfo>;
  table.C_GetTokenInfo = Forward<&List::C_GetTokenInfo>;
  table.C_OpenSession = Forward<&List::C_OpenSession, &ModuleControl::sessions>;
  table.C_CloseSession = End<&List::C_CloseSession, &ModuleControl::sessions>;
  table.C_Login = Forward<&List::C_Login>;
  table.C_Logout = End<&List::C_Logout>;
  table.C_GetAttributeValue = Forward<&List::C_GetAttributeValue>;
  table.C_FindObjectsInit = FindObjectsInit;
  table.C_FindObjects = Forward<&List::C_FindObjects>;
  table.C_FindObjectsFinal = End<&List::C_FindObjectsFinal, &ModuleControl::searches>;
  table.C_GenerateKey = GenerateKey;
  *list = &table;
  return CKR_OK;
}
