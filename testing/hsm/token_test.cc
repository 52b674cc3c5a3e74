// The key store on a SoftHSM token: bare, and behind a module that can fail.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "fs/common/security/security.h"
#include "fs/proto/security.pb.h"
#include "testing/hsm/soft_token.h"
#include "testing/hsm/test_module.h"
#include "testing/seal.h"
#include "testing/ticket.h"
// After the messages, which use names that the PKCS#11 header defines.
#include "include/kivo/kivo_hsm.h"

namespace kivo::fs {
namespace {

using kivo::testing::SoftToken;
using std::string;

const string kDivaKey = "the DIVA key, of all of 32 bytes";
const string kDareKey(32, '\xab');

// The key, or the error as a text.
string Fetch(KivoHSMClient&& client, hsm_key_type type = HSM_KEY_TYPE_DIVA) {
  // The client is bound by reference and not moved from, so after Fetch(std::move(client)) the
  // caller's object still lives until its scope ends.
  char key[32];
  uint32_t length = sizeof key;
  hsm_key_src source;
  const int err = client.getKey(type, key, &length, &source);
  return err != 0 ? "error " + std::to_string(err) : string(key, length);
}

class Token : public ::testing::Test {
 protected:
  Token() {
    Key key;
    key.set_key(kDivaKey);
    home_.Write("conf/diva.key",
                base64_encode(standin::Seal(string(32, 'K'), key.SerializeAsString())) + "\n");
    string hex;
    // Sixteen times four digits in mixed case are 64, the 32 bytes of 0xab in kDareKey. The line
    // ends in CR LF, which the reader has to bear.
    for (int i = 0; i < 16; i++) hex += "abAB";
    home_.Write("conf/dare.master.key", hex + "\r\n");
  }

  ~Token() override {
    // p11_ points into the library, so the module is finalised before it is unloaded. Both
    // pointers are still null in tests that never call LogIn.
    if (p11_) p11_->C_Finalize(nullptr);
    unloadLibrary(module_);
    const string log = home_.Read("logs/kivohsm.log");
    // Runs after each test, so no path through the store, failing ones included, may write a PIN
    // or a key to the log.
    for (const string& secret :
         {string(SoftToken::kPin), string(SoftToken::kSoPin), kDivaKey, kDareKey}) {
      EXPECT_EQ(log.find(secret), log.npos);
    }
    if (HasFailure()) std::cerr << home_.Read("logs/commands.log") << log.substr(0, 5000);
  }

  // As a vendor's module, among things that are none.
  void UseBareModule() {
    // The search has to pass over a plain file at the top, one beside the module, and a folder
    // whose name begins with lib.
    home_.Write("conf/hsm/pkcs11/notes", "");
    home_.Write("conf/hsm/pkcs11/soft/2/README", "");
    home_.Write("conf/hsm/pkcs11/soft/2/libdocs/index", "");
    home_.Link(SOFTHSM_MODULE, "conf/hsm/pkcs11/soft/2/libsofthsm2.so");
  }

  ModuleControl& UseTestModule() {
    home_.Link(TEST_MODULE, "lib/libKivoPkcs11_kmip.so");
    // The link leads to the same file, which the loader maps once, so this is the control that the
    // clients' module uses. The handle stays open, which keeps the counters when a client unloads
    // the module.
    return *static_cast<ModuleControl*>(dlsym(dlopen(TEST_MODULE, RTLD_NOW), "control"));
  }

  bool SetUpStore(const string& kind) {
    return home_.Run(HSM_SETUP " " + kind + " " + SoftToken::kPin);
  }

  // Loads the module as a tool does, and logs in.
  void LogIn() {
    const CK_C_GetFunctionList getFunctionList = loadLibrary(nullptr, &module_, nullptr);
    ASSERT_TRUE(getFunctionList && getFunctionList(&p11_) == CKR_OK &&
                p11_->C_Initialize(nullptr) == CKR_OK);
    ASSERT_EQ(findSlot(p11_, nullptr, nullptr, "kivo", slot_), 0);
    // PKCS#11 does not let the officer and the user be logged in together, so the officer's PIN is
    // checked before C_Login below.
    EXPECT_EQ(validateSOPIN(p11_, slot_, SoftToken::kSoPin), 0);
    EXPECT_EQ(validateSOPIN(p11_, slot_, SoftToken::kPin), EINVAL);
    ASSERT_EQ(p11_->C_OpenSession(slot_, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr,
                                  &session_),
              CKR_OK);
    string pin = SoftToken::kPin;
    ASSERT_EQ(p11_->C_Login(session_, CKU_USER, reinterpret_cast<CK_UTF8CHAR_PTR>(pin.data()),
                            pin.size()),
              CKR_OK);
  }

  CK_ULONG CountKeys() {
    CK_OBJECT_HANDLE keys[100];
    CK_ULONG count = 0;
    // An empty template matches every object the session may see, which leaves out private ones
    // after a logout. The array caps the count at 100.
    EXPECT_EQ(p11_->C_FindObjectsInit(session_, nullptr, 0), CKR_OK);
    p11_->C_FindObjects(session_, keys, std::size(keys), &count);
    p11_->C_FindObjectsFinal(session_);
    return count;
  }

  // These two leave the key in uuid_ and key_.
  CK_RV OrGet(const char* name, const char* uuid = nullptr, const char* rekey = nullptr) {
    uint32_t room = sizeof uuid_, length;
    return generateOrGetAESKeyAndGetKeyMaterial(p11_, session_, name, name ? "c1" : nullptr, uuid,
                                                rekey, uuid_, &room, key_.data(), &length);
  }
  CK_RV OrImport(const char* name, const void* existing) {
    uint32_t room = sizeof uuid_, length;
    return generateOrImportOrGetAESKeyAndGetKeyMaterial(
        p11_, session_, true, name, "c1", nullptr, existing, uuid_, &room, key_.data(), &length);
  }

  // Declared first and so destroyed last: the destructor and the module still need its files.
  SoftToken home_;
  void* module_ = nullptr;
  CK_FUNCTION_LIST_PTR p11_ = nullptr;
  CK_SLOT_ID slot_ = 0;
  CK_SESSION_HANDLE session_ = 0;
  char uuid_[256] = "";
  string key_ = string(32, 0);
};

struct StoreKind : Token, ::testing::WithParamInterface<string> {};
INSTANTIATE_TEST_SUITE_P(Both, StoreKind, ::testing::Values("file", "kmip"));

TEST_P(StoreKind, AStoreThatAToolHasSetUpGivesTheKeys) {
  EXPECT_FALSE(KivoHSMClient().isFeatureEnabled());  // no module
  UseBareModule();
  EXPECT_EQ(Fetch(KivoHSMClient()), "error 5");  // no store
  ASSERT_TRUE(SetUpStore(GetParam()));
  ASSERT_TRUE(home_.Run("rm conf/diva.key conf/dare.master.key"));

  Security* security = Security::GetSecurityInstance();
  // The file is gone by now, so the key has to come from the store.
  ASSERT_EQ(security->SetKeyFile(DivaKey, home_.path() / "conf/diva.key"), 0);
  string sealed = standin::MakeTicket(kDivaKey, 1234).encryptedticket();
  sealed[2] = DivaKey;
  Ticket ticket;
  EXPECT_EQ(security->DecryptTicket(sealed.data(), sealed.size(), &ticket), 0);
  EXPECT_EQ(ticket.usercreds().uid(), 1234u);
  {
    KivoHSMClient client;
    hsm_key_src source;
    uint32_t length = 31;
    EXPECT_TRUE(client.doesDareKeyExist());
    // One byte short is refused; ++length below gives 32 if the refusal has left length alone.
    EXPECT_EQ(client.getDareKey(key_.data(), &length, &source), EINVAL);
    ASSERT_EQ(client.getDareKey(key_.data(), &++length, &source), 0);
    EXPECT_EQ(key_, kDareKey);
    EXPECT_EQ(source, GetParam() == "file" ? HSM_KEY_SRC_FILE : HSM_KEY_SRC_KMIP);
  }

  // Another program finds the same KEK, and a store that is gone is out of force.
  ASSERT_TRUE(
      home_.Run(string("pkcs11-tool --module " SOFTHSM_MODULE " --login --pin ") + SoftToken::kPin +
                " --read-object --type secrkey --id 6b656b2d31 -o kek && rm conf/tokens/*"));
  EXPECT_FALSE(KivoHSMClient().isFeatureEnabled());
  ASSERT_NO_FATAL_FAILURE(LogIn());
  ASSERT_EQ(OrGet("core"), CKR_OK);
  EXPECT_EQ(key_, home_.Read("kek"));
}

TEST_F(Token, AStoreThatDoesNotFitItsTokenGivesNoKey) {
  UseBareModule();
  ASSERT_TRUE(home_.Run("rm conf/dare.master.key") && SetUpStore("kmip"));
  EXPECT_FALSE(KivoHSMClient().doesDareKeyExist());
  EXPECT_EQ(Fetch(KivoHSMClient(), HSM_KEY_TYPE_DARE), "error 2");

  // The host program's own use of the module, and its login, outlast the clients.
  ASSERT_NO_FATAL_FAILURE(LogIn());
  EXPECT_EQ(Fetch(KivoHSMClient()), kDivaKey);
  CK_SESSION_INFO info;
  // C_Finalize would end all sessions of the process, so the client that just went must not have
  // called it.
  ASSERT_EQ(p11_->C_GetSessionInfo(session_, &info), CKR_OK);
  EXPECT_EQ(info.state, CKS_RW_USER_FUNCTIONS);

  char serial[17];
  uint32_t length = sizeof serial;
  ASSERT_EQ(getTokenSerialForSlot0(p11_, serial, &length), CKR_OK);
  ASSERT_EQ(OrGet("other", "kek-2"), CKR_OK);
  p11_->C_Logout(session_);
  KMIPConfiguration store;
  store.setSerial(serial);
  ASSERT_EQ(store.readConfigFile(), 0);
  for (const char* kek : {"kek-2", "missing", ""}) {
    store.setCoreKekUUID(kek);
    ASSERT_EQ(store.writeConfigFile(), 0);
    EXPECT_EQ(Fetch(KivoHSMClient()), "error 5") << kek;
  }
  // The KEK is still the empty one from the loop; error 1 in place of 5 shows that the PIN fails
  // first.
  store.setUserPin("wrong");
  ASSERT_EQ(store.writeConfigFile(), 0);
  EXPECT_EQ(Fetch(KivoHSMClient()), "error 1");
  EXPECT_EQ(Security::GetSecurityInstance()->SetKeyFile(DivaKey, home_.path() / "conf/diva.key"),
            EINVAL);
  store.setEnabled(0);
  ASSERT_EQ(store.writeConfigFile(), 0);
  EXPECT_FALSE(KivoHSMClient().isFeatureEnabled());
}

TEST_F(Token, TheBackendIsSwitchedUntilTheLastClientGoes) {
  ModuleControl& module = UseTestModule();
  module.emptySlot = true;
  ASSERT_TRUE(SetUpStore("file"));
  auto first = std::make_unique<KivoHSMClient>();
  {
    KivoHSMClient second;
    first.reset();
    // The settings name kmip first, so the backend is file because the clients switched to the
    // alternate one. The first client's going must not undo that for the second.
    EXPECT_STREQ(module.backend, "file");
    EXPECT_EQ(Fetch(std::move(second)), kDivaKey);
  }
  EXPECT_FALSE(module.initialized);
  EXPECT_EQ(getP11LibraryPtr(), nullptr);
  // The switch is made in the settings file, and the last client has to restore it byte for byte.
  EXPECT_EQ(home_.Read("conf/kivohsm.conf"), SoftToken::kSettings);

  home_.Write("conf/kivohsm.conf", "objectstore.backend = kmip\n");  // no lines to switch with
  EXPECT_TRUE(KivoHSMClient().isFeatureEnabled());
  ASSERT_NO_FATAL_FAILURE(LogIn());
  bool changed = false;
  // The refusal must come before the module is finalised, or session_ would be lost and CountKeys
  // below would fail.
  EXPECT_EQ(changeConfiguredBackendIfNeeded(p11_, "file", &changed), CKR_GENERAL_ERROR);
  EXPECT_EQ(CountKeys(), 1u);  // the session lives
}

// An old key file lies beside the store, which stays in force whatever happens to it.
TEST_F(Token, ProcessesThatStartAtOnceGetTheRightKeyOrAnError) {
  ModuleControl& module = UseTestModule();
  ASSERT_TRUE(SetUpStore("file"));
  // A process that initialises the module while the settings name kmip now gets errors, so a badly
  // timed switch shows.
  module.keysAt = "file";
  Key old;
  old.set_key("an older DIVA key, also 32 bytes");
  const string path =
      home_.Write("conf/diva.key",
                  base64_encode(standin::Seal(string(32, 'K'), old.SerializeAsString())) + "\n");
  enum Outcome { kRight, kError, kWrong };
  const auto fetch = [&] {
    Security* security = Security::GetSecurityInstance();
    if (security->SetKeyFile(DivaKey, path) != 0) {
      // A failure counts as an error just while the store is still held to be in force. Were it
      // not, the old key file would come into use, which is what must not happen.
      return KivoHSMClient().doesDareKeyExist() ? kError : kWrong;
    }
    Key key;
    return security->GetKey(DivaKey, &key) == 0 && key.key() == kDivaKey ? kRight : kWrong;
  };
  const std::pair<const char*, bool> cases[] = {
      {"true", true},
      {"mv conf/kivohsm.conf away", false},
      {"mv away conf/kivohsm.conf && truncate -s 300 conf/tokens/kvohsm-file.conf", false},
  };
  for (const auto& [damage, works] : cases) {
    SCOPED_TRACE(damage);
    ASSERT_TRUE(home_.Run(damage));
    // Holds the children back: read returns when the last write end is closed, which is the
    // parent's, after the loop. A child that kept its own copy open would block them all.
    int start[2];
    ASSERT_EQ(pipe(start), 0);
    std::vector<pid_t> children;
    for (int i = 0; i < 16; i++) {
      children.push_back(fork());
      if (children.back() != 0) continue;
      close(start[1]);
      char none;
      (void)!read(start[0], &none, 1);  // until all are there
      // The child inherits the parent's count, so it has to start again for failAt to fit.
      module.calls = 0;
      module.failAt = i % 2 ? i : 0;  // one call of every other process
      // _exit skips the fixture's destructor and gtest's own ending, which belong to the parent.
      _exit(fetch());
    }
    close(start[0]);
    close(start[1]);
    int outcomes[3] = {};
    for (const pid_t child : children) {
      int status;
      ASSERT_EQ(waitpid(child, &status, 0), child);
      ASSERT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) <= kWrong) << status;
      outcomes[WEXITSTATUS(status)]++;
    }
    EXPECT_EQ(outcomes[kWrong], 0);
    if (works) {
      // The eight even-numbered processes have no failing call and must succeed; the others may,
      // if the failed call did not matter.
      EXPECT_GE(outcomes[kRight], 8);
    } else {
      EXPECT_EQ(outcomes[kRight], 0);
    }
  }
}

TEST_F(Token, AfterAnyFailedCallTheNextRequestWorks) {
  ModuleControl& module = UseTestModule();
  ASSERT_TRUE(SetUpStore("file"));
  ASSERT_EQ(Fetch(KivoHSMClient()), kDivaKey);
  // One whole fetch, from loading to unloading, gives the number of places at which a call can
  // fail.
  const int calls = module.calls;
  int harmless = 0;
  for (int failAt = 1; failAt <= calls; failAt++) {
    SCOPED_TRACE(failAt);
    module.calls = 0;
    module.failAt = failAt;
    {
      // It outlives the failed request, so the second client below works beside one that met the
      // error.
      KivoHSMClient failed;
      const string got = Fetch(std::move(failed));
      EXPECT_TRUE(got == kDivaKey || got.starts_with("error"));
      harmless += got == kDivaKey;
      EXPECT_EQ(module.sessions + module.searches, 0);
      EXPECT_EQ(Fetch(KivoHSMClient()), kDivaKey);
    }
    EXPECT_FALSE(module.initialized);
    EXPECT_EQ(home_.Read("conf/kivohsm.conf"), SoftToken::kSettings);
  }
  // The three calls that end something; and the four of the second search for a slot, which stays.
  EXPECT_EQ(harmless, 3 + 4);
}

TEST_F(Token, ThreadsMakeClientsAndFetchKeys) {
  UseBareModule();
  ASSERT_TRUE(SetUpStore("file"));
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([] {
      for (int round = 0; round < 3; round++) {
        EXPECT_EQ(Fetch(KivoHSMClient()), kDivaKey);
        // The store is of kind file, but the answer stays what the settings name, even while
        // clients of other threads are at work.
        EXPECT_EQ(getBackendStoreType(), "kmip");
        EXPECT_EQ(Fetch(KivoHSMClient(), HSM_KEY_TYPE_DARE), kDareKey);
      }
    });
  }
}

TEST_F(Token, ExistingKeysAreImportedOnceAndKeptPrivate) {
  ModuleControl& module = UseTestModule();
  Configuration::i()->setString("objectstore.backend", "file");
  ASSERT_NO_FATAL_FAILURE(LogIn());
  char diva[32], dare[32];
  uint32_t length;
  ASSERT_EQ(getExistingDIVAKey(diva, &length), 0);
  ASSERT_EQ(getExistingDAREKey(dare, &length), 0);
  module.ignoreValue = true;
  // The module makes a random key in place of the given one, and the import has to notice. The
  // same name works next and CountKeys finds two keys in the end, so the wrong one must not stay.
  EXPECT_EQ(OrImport("diva", diva), CKR_GENERAL_ERROR);
  module.ignoreValue = false;
  ASSERT_EQ(OrImport("diva", diva), CKR_OK);
  EXPECT_EQ(key_, kDivaKey);
  for (const char* existing : {dare, diva}) {  // the second time, the stored key holds
    ASSERT_EQ(OrImport("dare", existing), CKR_OK);
    EXPECT_EQ(key_, kDareKey);
  }
  EXPECT_EQ(CountKeys(), 2u);

  const string old = uuid_;
  // A name and a key to replace exclude each other; the rekey without a name gives a new key under
  // a new identifier.
  EXPECT_EQ(OrGet("new", nullptr, old.c_str()), CKR_ARGUMENTS_BAD);
  ASSERT_EQ(OrGet(nullptr, nullptr, old.c_str()), CKR_OK);
  EXPECT_NE(key_, kDareKey);
  EXPECT_NE(uuid_, old);
  EXPECT_TRUE(isServerActive(p11_, session_, "10.0.0.1"));
  EXPECT_FALSE(isServerActive(p11_, session_, "10.0.0.2"));
  p11_->C_Logout(session_);
  // The keys are private objects, so after the logout the open session sees none.
  EXPECT_EQ(CountKeys(), 0u);
}

TEST_F(Token, AFailedLookupMakesNoSecondKey) {
  ModuleControl& module = UseTestModule();
  ASSERT_NO_FATAL_FAILURE(LogIn());
  ASSERT_EQ(OrImport("dare", kDareKey.data()), CKR_OK);
  module.calls = 0;
  ASSERT_EQ(OrGet("dare"), CKR_OK);
  for (int failAt = module.calls; failAt > 0; failAt--) {
    for (const bool import : {false, true}) {
      module.calls = 0;
      module.failAt = failAt;
      // Cleared so that a key left from the round before cannot pass for a result.
      key_.assign(32, 0);
      const CK_RV rv = import ? OrImport("dare", kDivaKey.data()) : OrGet("dare");
      EXPECT_TRUE(rv == CKR_OK ? key_ == kDareKey : rv == CKR_DEVICE_ERROR) << failAt;
      EXPECT_EQ(module.searches, 0);
      // CountKeys calls the module too, so the injection must end first.
      module.failAt = 0;
      ASSERT_EQ(CountKeys(), 1u) << failAt;
    }
  }
}

TEST_F(Token, AnImportThatFailsAnywhereCanBeRepeated) {
  ModuleControl& module = UseTestModule();
  ASSERT_NO_FATAL_FAILURE(LogIn());
  module.calls = 0;
  ASSERT_EQ(OrImport("first", kDareKey.data()), CKR_OK);
  for (int calls = module.calls, failAt = 1; failAt <= calls; failAt++) {
    const string name = std::to_string(failAt);
    module.calls = 0;
    module.failAt = failAt;
    key_.assign(32, 0);
    const CK_RV rv = OrImport(name.c_str(), kDareKey.data());
    EXPECT_TRUE(rv == CKR_OK ? key_ == kDareKey : rv == CKR_DEVICE_ERROR) << failAt;
    module.failAt = 0;
    EXPECT_TRUE(OrImport(name.c_str(), kDareKey.data()) == CKR_OK && key_ == kDareKey) << failAt;
    // One key for "first" and one for each name so far: after failAt 3 there are 4. A failed
    // attempt that left a key of its own behind would make more.
    ASSERT_EQ(CountKeys(), 1u + failAt);
  }
}

TEST_F(Token, ABareModuleKeepsOneKeyOfANameAndNeedsIdentifiers) {
  UseBareModule();
  ASSERT_NO_FATAL_FAILURE(LogIn());
  ASSERT_EQ(OrGet("core", "first"), CKR_OK);
  const string made = key_;
  ASSERT_EQ(OrGet("core", "second"), CKR_OK);
  EXPECT_EQ(key_, made);
  EXPECT_STREQ(uuid_, "first");
  // Room for the letters of "first" but not for the zero after them.
  uint32_t room = 5;
  EXPECT_EQ(generateOrGetAESKey(p11_, session_, "core", "c1", nullptr, nullptr, uuid_, &room),
            CKR_ARGUMENTS_BAD);
  // 256 letters and the zero need 257 bytes, one more than uuid_ has; the count below shows that
  // no key was made.
  EXPECT_EQ(OrGet("long", string(256, 'x').c_str()), CKR_BUFFER_TOO_SMALL);
  EXPECT_EQ(CountKeys(), 1u);
  // SoftHSM gives no identifier of its own, so both calls fail. The key is made all the same, but
  // once: the second call finds it, hence the count of 2 below.
  for (int i = 0; i < 2; i++) EXPECT_EQ(OrGet("bare"), CKR_ATTRIBUTE_VALUE_INVALID);
  EXPECT_EQ(getKeyMaterialByUUID(p11_, session_, "", key_.data(), &room),
            CKR_ATTRIBUTE_VALUE_INVALID);
  EXPECT_EQ(CountKeys(), 2u);
}

TEST_F(Token, SlotsAreFoundByNumberOrByToken) {
  UseBareModule();
  ASSERT_NO_FATAL_FAILURE(LogIn());
  CK_SLOT_ID slot = 0;
  CK_TOKEN_INFO info;
  p11_->C_GetTokenInfo(slot_, &info);
  EXPECT_TRUE(findSlot(p11_, info, slot) == 0 && slot == slot_);
  // SoftHSM shows one more slot, whose token is not initialised, so there is another to find.
  EXPECT_TRUE(findSlot(p11_, nullptr, nullptr, nullptr, true, slot) == 0 && slot != slot_);
  EXPECT_TRUE(findSlot(nullptr, " 3", nullptr, nullptr, slot) == 0 && slot == 3);
  // Labels are compared whole, so a prefix finds nothing.
  EXPECT_EQ(findSlot(p11_, nullptr, nullptr, "kiv", slot), 5);
  // A serial number has 16 characters; this one has 17.
  EXPECT_EQ(findSlot(p11_, nullptr, "seventeen letters", nullptr, slot), 7);
  // The last is 2 to the power of 32, one more than fits 32 bits.
  for (const char* text : {"-1", "abc", "4294967296"})
    EXPECT_EQ(findSlot(nullptr, text, nullptr, nullptr, slot), 7);

  const char* reason = nullptr;
  EXPECT_EQ(loadLibrary("libm.so.6", &module_, &reason), nullptr);
  EXPECT_TRUE(reason && strstr(reason, "C_GetFunctionList"));
}

}  // namespace
}  // namespace kivo::fs
