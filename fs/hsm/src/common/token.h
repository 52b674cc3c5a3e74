// The calls to a PKCS#11 module that belong together, so that none is left half done.
#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "fs/hsm/src/common/utils.h"
#include "include/kivo/kivo_hsm.h"

namespace kivo::fs::hsm {

inline constexpr size_t kMaxUuidLength = 255;

// A session that somebody else has opened.
struct Session {
  CK_FUNCTION_LIST_PTR p11;
  CK_SESSION_HANDLE handle;
};

// A session of our own, which logs out and closes when it goes.
class OwnSession {
 public:
  explicit OwnSession(CK_FUNCTION_LIST_PTR p11) : p11_(p11) {}
  OwnSession(const OwnSession&) = delete;
  ~OwnSession();

  [[nodiscard]] CK_RV Open(CK_SLOT_ID slot);
  [[nodiscard]] CK_RV Login(CK_USER_TYPE user, std::string_view pin);
  CK_SESSION_HANDLE handle() const { return handle_; }

 private:
  CK_FUNCTION_LIST_PTR p11_;
  CK_SESSION_HANDLE handle_ = CK_INVALID_HANDLE;
  bool open_ = false;
  bool loggedIn_ = false;
};

// Both point to what they are given, which the module only reads.
inline CK_ATTRIBUTE BytesAttribute(CK_ATTRIBUTE_TYPE type, std::string_view bytes) {
  return {type, const_cast<char*>(bytes.data()), bytes.size()};
}
CK_ATTRIBUTE FlagAttribute(CK_ATTRIBUTE_TYPE type, bool flag);

// What each call of a search has returned. With three times CKR_OK and no object, there is none.
struct Search {
  CK_RV init = CKR_OK;
  CK_RV find = CKR_OK;
  CK_RV final = CKR_OK;
  std::optional<CK_OBJECT_HANDLE> object;
};

// One finished search for an object with these bytes in that attribute.
Search FindOne(Session session, CK_ATTRIBUTE_TYPE type, std::string_view bytes);

// Of what is asked for twice, for its size and then for itself.
struct Fetched {
  CK_RV rv;
  bool sized;  // the first call has succeeded
};

// CKR_BUFFER_TOO_SMALL for more than `most` bytes.
[[nodiscard]] Fetched ReadAttribute(Session session, CK_OBJECT_HANDLE object,
                                    CK_ATTRIBUTE_TYPE type, size_t most, Secret* bytes);

// Logs its failure in the name of `function`, that of the count at `countLevel`.
[[nodiscard]] CK_RV ListSlots(const char* function, int countLevel, CK_FUNCTION_LIST_PTR p11,
                              CK_BBOOL tokenPresent, std::vector<CK_SLOT_ID>* slots);

}  // namespace kivo::fs::hsm
