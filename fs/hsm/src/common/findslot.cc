/*
 * Finds the slot of a PKCS#11 token by slot number, by serial and label, as the first
 * uninitialised token, or by the token info of a known one. The overloads that take texts check
 * them in FindByTexts, and a slot number is returned from there without asking the module. All
 * other searches go through Scan, which puts a condition to each slot that has a token. Failures
 * are logged under the name findSlot and returned as CKR codes, so 0 means found.
 */
#include <algorithm>
#include <climits>
#include <cstdlib>
#include <functional>

#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/token.h"

namespace {

constexpr char kSource[] = "fs/hsm/src/common/findslot";
constexpr char kNotFound[] = "Could not find a slot/token";

// Returns the code it was given, so that callers log and leave in one statement.
int Fail(CK_RV rv, const char* text) {
  HSM_LOG_AS("findSlot", LOG_ERR, "%s", text);
  return rv;
}

// The one slot whose token matches, or the first.
int Scan(CK_FUNCTION_LIST_PTR p11, const std::function<bool(const CK_TOKEN_INFO&)>& matches,
         bool first, const char* notFound, CK_SLOT_ID& slotID) {
  std::vector<CK_SLOT_ID> slots;
  // CK_TRUE asks for slots with a token present; the others have nothing to compare.
  if (CK_RV rv = kivo::fs::hsm::ListSlots("findSlot", LOG_ERR, p11, CK_TRUE, &slots)) return rv;
  int found = 0;
  for (const CK_SLOT_ID slot : slots) {
    CK_TOKEN_INFO info;
    // One token that can't be read fails the whole search, since it might be the match or a second
    // one.
    if (CK_RV rv = p11->C_GetTokenInfo(slot, &info)) {
      HSM_LOG_RV("findSlot", LOG_ERR, rv, "Could not get info about the token in slot %lu", slot);
      return rv;
    }
    if (!matches(info)) continue;
    // Written at each match, before it is known to be the sole one, so the caller may use slotID
    // only after CKR_OK.
    slotID = slot;
    if (first) return CKR_OK;
    found++;
  }
  if (found == 1) return CKR_OK;
  return Fail(CKR_GENERAL_ERROR, found == 0 ? notFound : "Found multiple matching slots/tokens");
}

// Whether the field is the text, padded with blanks. Any is a null text.
bool Holds(std::span<const CK_UTF8CHAR> field, const char* text) {
  if (!text) return true;
  // Fields of a token info are filled up with blanks and have no terminator, so the text is
  // brought to the same form: "abc" becomes 16 bytes for a serial number. A longer text would be
  // cut here and could match wrongly, which is why FindByTexts checks the lengths first.
  std::string padded(text);
  padded.resize(field.size(), ' ');
  return memcmp(field.data(), padded.data(), field.size()) == 0;
}

int ReadSlotNumber(const char* text, CK_SLOT_ID& slotID) {
  char* end;
  const long long number = strtoll(text, &end, 10);
  if (number < 0) return Fail(CKR_ARGUMENTS_BAD, "The slot number is negative");
  // Without digits, end stays at the start of the text. A number too large for strtoll comes back
  // as the largest long long and fails the range test, so errno need not be asked.
  if (end == text || number > INT_MAX) return Fail(CKR_ARGUMENTS_BAD, "The slot number is invalid");
  slotID = number;
  return CKR_OK;
}

int FindByTexts(CK_FUNCTION_LIST_PTR p11, const char* slot, const char* serial, const char* token,
                bool freeToken, const char* nothingGiven, const char* serialTooLong,
                CK_SLOT_ID& slotID) {
  // A slot number wins over all other criteria, which are then not even checked.
  if (slot) return ReadSlotNumber(slot, slotID);
  if (!serial && !token && !freeToken) return Fail(CKR_ARGUMENTS_BAD, nothingGiven);
  if (serial && strlen(serial) > sizeof(CK_TOKEN_INFO::serialNumber))
    return Fail(CKR_ARGUMENTS_BAD, serialTooLong);
  if (token && strlen(token) > sizeof(CK_TOKEN_INFO::label))
    return Fail(CKR_ARGUMENTS_BAD, "Token is too long");
  // A search for a free token ignores serial and label. Otherwise both must hold, and one that is
  // null matches any token.
  const auto matches = [&](const CK_TOKEN_INFO& info) {
    return freeToken ? !(info.flags & CKF_TOKEN_INITIALIZED)
                     : Holds(info.serialNumber, serial) && Holds(info.label, token);
  };
  // Any free token will do, so freeToken also tells Scan to stop at the first. A named token must
  // be the only match.
  return Scan(p11, matches, freeToken, kNotFound, slotID);
}

}  // namespace

int findSlot(CK_FUNCTION_LIST_PTR p11, const char* slot, const char* serial, const char* token,
             bool freeToken, CK_SLOT_ID& slotID) {
  return FindByTexts(p11, slot, serial, token, freeToken, "A slot/token must be supplied.",
                     "Serial is too long", slotID);
}

int findSlot(CK_FUNCTION_LIST_PTR p11, const char* slot, const char* serial, const char* token,
             CK_SLOT_ID& slotID) {
  return FindByTexts(p11, slot, serial, token, false, "A slot/token must be supplied",
                     "Serial number is too long", slotID);
}

// Both sides come padded from a token info, so the fields are compared byte by byte. Two tokens
// with the same serial and label are an error.
int findSlot(CK_FUNCTION_LIST_PTR p11, CK_TOKEN_INFO tokenInfo, CK_SLOT_ID& slotID) {
  const auto matches = [&](const CK_TOKEN_INFO& info) {
    return std::ranges::equal(info.serialNumber, tokenInfo.serialNumber) &&
           std::ranges::equal(info.label, tokenInfo.label);
  };
  return Scan(p11, matches, false, "Could not find a slot/token.\n", slotID);
}
