// Sets up a key store as an administration tool does, with nothing but the installed library: the
// keys of conf/diva.key and conf/dare.master.key go under a core KEK on the token.
//
//   hsm_setup file|kmip PIN
#include <kivo_hsm.h>

#include <cstdio>
#include <cstdlib>

// Takes any nonzero value as failure, so conditions are written as what must not hold. It returns
// from main, skipping all later steps.
#define CHECK(call) \
  if (long result = (call)) return fprintf(stderr, "%s: %ld\n", #call, result), 1

int main(int argc, char** argv) {
  CHECK(argc != 3);
  const std::string kind = argv[1], pin = argv[2];
  void* module;
  const char* reason;
  const CK_C_GetFunctionList getFunctionList = loadLibrary(nullptr, &module, &reason);
  CHECK(!getFunctionList);
  CK_FUNCTION_LIST_PTR p11;
  CHECK(getFunctionList(&p11));
  CHECK(p11->C_Initialize(nullptr));
  CHECK(getBackendStoreType().empty());

  char serial[17], uuid[256];
  uint32_t serialLength = sizeof serial, uuidLength = sizeof uuid, length;
  CK_SLOT_ID slot;
  CK_SESSION_HANDLE session;
  unsigned char kek[32], key[32], sealed[64];
  CHECK(getTokenSerialForSlot0(p11, serial, &serialLength));
  CHECK(findSlot(p11, nullptr, serial, nullptr, slot));
  // Creating a key on the token takes a writable session and the user's login.
  CHECK(p11->C_OpenSession(slot, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session));
  CHECK(p11->C_Login(session, CKU_USER, reinterpret_cast<CK_UTF8CHAR_PTR>(argv[2]), pin.size()));
  // The key material comes back in `kek`, so that the sealing below can be done without the token.
  CHECK(generateOrGetAESKeyAndGetKeyMaterial(p11, session, "core", "c1", "kek-1", nullptr, uuid,
                                             &uuidLength, kek, &length));
  // Has to precede the unloading, since p11 points into the module. `kek` and `uuid` are local
  // copies and stay usable.
  CHECK(p11->C_Finalize(nullptr));
  unloadLibrary(module);

  FileConfiguration file;
  KMIPConfiguration kmip;
  // The cast gives both branches one base type, so `store` refers to the chosen object itself. Any
  // kind but "file" selects KMIP.
  StoreConfiguration& store = kind == "file" ? static_cast<StoreConfiguration&>(file) : kmip;
  store.setSerial(serial);
  store.setUserPin(pin);
  store.setEnabled(1);
  store.setCoreKekUUID(uuid);
  uint32_t sealedLength = sizeof sealed;
  CHECK(getExistingDIVAKey(key, &length));
  CHECK(gcm_encrypt(key, length, kek, sealed, &sealedLength));
  store.setEncryptedDIVAKey(sealed, sealedLength);
  // This key is optional, whereas a missing DIVA key ends the run.
  if (hasExistingDAREKey(nullptr, nullptr)) {
    CHECK(getExistingDAREKey(key, &length));
    CHECK(gcm_encrypt(key, length, kek, sealed, &sealedLength));
    store.setEncryptedDareKey(sealed, sealedLength);
  }
  // Comes last, so an earlier failure returns without reaching it.
  CHECK(store.writeConfigFile());
  return 0;
}
