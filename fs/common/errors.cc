/*
 * Turns an error code of either sign into text, from its own table first and from strerror for the
 * rest.
 */
#include "fs/common/errors.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <iterator>

namespace kivo::fs {

const char* STRERROR(int code) {
  struct Text {
    int code;
    const char* text;
  };
  // The table is searched first, so its wording wins over the C library's, as for ESTALE. Order
  // does not matter, but of two entries with one code only the first would be found.
  static constexpr Text kTexts[] = {
      {0, "Success"},
      {ESTALE, "Stale File handle"},
      {kErrPathInOtherCluster, "Path has symlinks to another cluster"},
      {kErrInvalidRegionSize, "Invalid region size, needs to be at least 256MB"},
      {kErrNoTicket, "No ticket to communicate with the server"},
      {kErrInvalidTicket, "Invalid ticket used to communicate with the server"},
      {kErrTiered, "Tiered file"},
      {kErrTieredVolume, "Tiered file"},
      {kErrTierOverwrite, "Overwrites at given offset during tier read"},
      // The names of the object store's index service.
      {33001, "BraskErrStart"},
      {33002, "BraskErrRowMarkedForPurge"},
      {33003, "BraskErrDuplicateOp"},
      {33004, "BraskErrOpNotPermitted"},
      {33005, "BraskErrAccessDenied"},
      {33006, "BraskErrRetryTagUpdate"},
      {33007, "BraskErrRetryS3BucketVnOp"},
      {33008, "BraskErrInvalidVersionId"},
      {33009, "BraskErrMissingInput"},
  };
  // INT_MIN has no positive counterpart and negating it would overflow, so it goes to strerror as
  // it is.
  if (code < 0 && code > INT_MIN) code = -code;
  const Text* found = std::ranges::find(kTexts, code, &Text::code);
  // Text from strerror may change with a later call, so a caller that keeps it should copy it.
  return found == std::end(kTexts) ? strerror(code) : found->text;
}

}  // namespace kivo::fs
