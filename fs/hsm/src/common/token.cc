/*
 * Wraps the PKCS#11 calls for sessions, searches, attributes and slot lists, and uses them to
 * answer questions about a token. OwnSession remembers which of its steps succeeded, so that its
 * destructor undoes just those. FindOne and ReadAttribute work in a session of the caller and
 * return result codes without logging, which leaves the wording to the caller. ListSlots supplies
 * the slot list from which isTokenInitialized and getTokenSerialForSlot0 take the first entry. The
 * module must have been initialized before these calls.
 */
#include "fs/hsm/src/common/token.h"

#include <cerrno>

#include "fs/hsm/src/common/log.h"

namespace {
constexpr char kSource[] = "fs/hsm/src/common/p11utils";
}

namespace kivo::fs::hsm {

OwnSession::~OwnSession() {
  // The logout comes first because it needs a session handle that is still open. PKCS#11 shares
  // the login among an application's sessions with a token, so this logs out the others too.
  if (loggedIn_) p11_->C_Logout(handle_);
  if (open_) p11_->C_CloseSession(handle_);
}

CK_RV OwnSession::Open(CK_SLOT_ID slot) {
  // The standard requires CKF_SERIAL_SESSION, and a security officer can log in only in a
  // read/write session.
  const CK_RV rv =
      p11_->C_OpenSession(slot, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &handle_);
  open_ = rv == CKR_OK;
  return rv;
}

CK_RV OwnSession::Login(CK_USER_TYPE user, std::string_view pin) {
  const CK_RV rv = p11_->C_Login(
      handle_, user, reinterpret_cast<CK_UTF8CHAR_PTR>(const_cast<char*>(pin.data())), pin.size());
  // If the user was already logged in, the module returns an error and this stays false, so the
  // destructor does not end a login made elsewhere.
  loggedIn_ = rv == CKR_OK;
  return rv;
}

CK_ATTRIBUTE FlagAttribute(CK_ATTRIBUTE_TYPE type, bool flag) {
  // The attribute keeps a pointer to the value, so the value must outlive this call. The flag is
  // the index: true picks values[1], CK_TRUE.
  static constinit CK_BBOOL values[] = {CK_FALSE, CK_TRUE};
  return {type, &values[flag], sizeof(CK_BBOOL)};
}

Search FindOne(Session session, CK_ATTRIBUTE_TYPE type, std::string_view bytes) {
  Search search;
  CK_ATTRIBUTE wanted = BytesAttribute(type, bytes);
  search.init = session.p11->C_FindObjectsInit(session.handle, &wanted, 1);
  if (search.init != CKR_OK) return search;
  CK_OBJECT_HANDLE object = CK_INVALID_HANDLE;
  CK_ULONG found = 0;
  search.find = session.p11->C_FindObjects(session.handle, &object, 1, &found);
  if (search.find == CKR_OK && found > 0) search.object = object;
  // Needed even when C_FindObjects has failed: a search left active would make the next
  // C_FindObjectsInit in this session fail.
  search.final = session.p11->C_FindObjectsFinal(session.handle);
  return search;
}

Fetched ReadAttribute(Session session, CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type, size_t most,
                      Secret* bytes) {
  CK_ATTRIBUTE attribute{type, nullptr, 0};
  if (CK_RV rv = session.p11->C_GetAttributeValue(session.handle, object, &attribute, 1))
    return {rv, false};
  // Also catches an unavailable length, which PKCS#11 reports as the largest CK_ULONG, before it
  // could reach resize.
  if (attribute.ulValueLen > most) return {CKR_BUFFER_TOO_SMALL, true};
  bytes->resize(attribute.ulValueLen);
  attribute.pValue = bytes->data();
  if (CK_RV rv = session.p11->C_GetAttributeValue(session.handle, object, &attribute, 1))
    return {rv, true};
  // The second call states the length again. A smaller one shortens the result; a larger one
  // cannot have fitted.
  if (attribute.ulValueLen > bytes->size()) return {CKR_BUFFER_TOO_SMALL, true};
  bytes->resize(attribute.ulValueLen);
  return {CKR_OK, true};
}

CK_RV ListSlots(const char* function, int countLevel, CK_FUNCTION_LIST_PTR p11,
                CK_BBOOL tokenPresent, std::vector<CK_SLOT_ID>* slots) {
  constexpr CK_ULONG kMaxSlots = 1 << 20;
  CK_ULONG count = 0;
  if (CK_RV rv = p11->C_GetSlotList(tokenPresent, nullptr, &count)) {
    HSM_LOG_RV(function, countLevel, rv, "Could not get the number of slots");
    return rv;
  }
  if (count > kMaxSlots) {
    HSM_LOG_RV(function, LOG_ERR, CKR_HOST_MEMORY, "Could not allocate memory");
    return CKR_HOST_MEMORY;
  }
  slots->resize(count);
  // No slots is a success with an empty list, so callers must test for that before they use
  // slots[0].
  if (count == 0) return CKR_OK;
  if (CK_RV rv = p11->C_GetSlotList(tokenPresent, slots->data(), &count)) {
    HSM_LOG_RV(function, LOG_ERR, rv, "Could not get the slot list");
    return rv;
  }
  // The list may have shrunk between the calls: 3 slots counted and 2 delivered leave 2.
  slots->resize(std::min(count, slots->size()));
  return CKR_OK;
}

}  // namespace kivo::fs::hsm

using namespace kivo::fs::hsm;

bool isTokenInitialized(CK_FUNCTION_LIST_PTR p11) {
  std::vector<CK_SLOT_ID> slots;
  // CK_FALSE lists slots without a token too, so slots[0] is the first slot of all and its token
  // has to be checked for separately.
  if (ListSlots(__func__, LOG_ERR, p11, CK_FALSE, &slots) != CKR_OK) return false;
  CK_SLOT_INFO slot;
  CK_TOKEN_INFO token;
  if (slots.empty()) {
    HSM_LOG(LOG_ERR, "No slots available");
  } else if (CK_RV rv = p11->C_GetSlotInfo(slots[0], &slot)) {
    HSM_LOG_RV(__func__, LOG_ERR, rv, "Unable to obtain slot info");
  } else if (!(slot.flags & CKF_TOKEN_PRESENT)) {
    HSM_LOG_RV(__func__, LOG_ERR, rv, "No token present");
  } else if ((rv = p11->C_GetTokenInfo(slots[0], &token))) {
    HSM_LOG_RV(__func__, LOG_ERR, rv, "Unable to obtain token information");
  } else {
    return token.flags & CKF_TOKEN_INITIALIZED;
  }
  return false;
}

CK_RV getTokenSerialForSlot0(CK_FUNCTION_LIST_PTR p11, char* tokenSerial,
                             uint32_t* tokenSerialLen) {
  CK_TOKEN_INFO token;
  // The serial number has 16 bytes and needs one more for the zero, so a stated size of 16 is
  // refused and 17 is enough.
  if (!tokenSerial || !tokenSerialLen || *tokenSerialLen <= sizeof token.serialNumber) {
    HSM_LOG(LOG_INFO,
            "Token serial buffer must be at least 17 characters, incl terminating 0. Error: "
            "CKR_BUFFER_TOO_SMALL");
    return CKR_BUFFER_TOO_SMALL;
  }
  std::vector<CK_SLOT_ID> slots;
  if (CK_RV rv = ListSlots(__func__, LOG_INFO, p11, CK_FALSE, &slots)) return rv;
  if (slots.empty()) {
    HSM_LOG(LOG_ERR, "No slots available. Error: CKR_GENERAL_ERROR");
    return CKR_GENERAL_ERROR;
  }
  CK_SLOT_INFO slot;
  if (CK_RV rv = p11->C_GetSlotInfo(slots[0], &slot)) {
    HSM_LOG_RV(__func__, LOG_ERR, rv, "Could not get info about slot %lu", slots[0]);
    return rv;
  }
  if (!(slot.flags & CKF_TOKEN_PRESENT)) {
    HSM_LOG(LOG_ERR, "No token found in slot %lu. Error: CKR_TOKEN_NOT_PRESENT", slots[0]);
    return CKR_TOKEN_NOT_PRESENT;
  }
  if (CK_RV rv = p11->C_GetTokenInfo(slots[0], &token)) {
    HSM_LOG_RV(__func__, LOG_INFO, rv, "No token found in slot %lu", slots[0]);
    return CKR_TOKEN_NOT_RECOGNIZED;
  }
  if (!(token.flags & CKF_TOKEN_INITIALIZED)) {
    HSM_LOG(LOG_INFO, "Token is not initialized. Error: CKR_CRYPTOKI_NOT_INITIALIZED");
    return CKR_CRYPTOKI_NOT_INITIALIZED;
  }
  // PKCS#11 pads the field with blanks and does not terminate it. The blanks are kept and the zero
  // is added here.
  memcpy(tokenSerial, token.serialNumber, sizeof token.serialNumber);
  tokenSerial[sizeof token.serialNumber] = '\0';
  return CKR_OK;
}

// A wrong PIN and a session that cannot be opened both give EINVAL; the log tells them apart. A
// token may count wrong PINs and lock.
int validateSOPIN(CK_FUNCTION_LIST_PTR p11, CK_SLOT_ID slotID, const char* soPIN) {
  if (!soPIN) return EINVAL;
  OwnSession session(p11);
  if (CK_RV rv = session.Open(slotID)) {
    HSM_LOG_RV(__func__, LOG_INFO, rv, "Cannot open session to validate SO PIN");
    return EINVAL;
  }
  if (CK_RV rv = session.Login(CKU_SO, soPIN)) {
    HSM_LOG_RV(__func__, LOG_INFO, rv, "Cannot login to session using SO PIN");
    return EINVAL;
  }
  return 0;
}

// The module asks the server when the search begins.
bool isServerActive(CK_FUNCTION_LIST_PTR p11, CK_SESSION_HANDLE hSession, std::string ipAddress) {
  CK_ATTRIBUTE wanted[] = {BytesAttribute(CKA_VENDOR_SERVER_ADDRESS, ipAddress),
                           FlagAttribute(CKA_VENDOR_SERVER_ACTIVE, true)};
  if (CK_RV rv = p11->C_FindObjectsInit(hSession, wanted, std::size(wanted))) {
    HSM_LOG_RV(__func__, LOG_INFO, rv, "Cannot initialize C_FindObjects");
    return false;
  }
  // The objects are not fetched, since the start of the search has already given the answer. The
  // search must still be ended to free the session for another.
  p11->C_FindObjectsFinal(hSession);
  return true;
}
