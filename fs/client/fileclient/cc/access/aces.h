// Access control expressions of files, as the front ends read, merge and store them.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class FileACE;
class FileACEs;
class GetXAttrResponse;
class KivClient;

inline constexpr char kAceAttribute[] = "ace";

// Reads an attribute, and gives up soon also on a hard mount. Unless `serverIndex` is -1, only the
// server at that place in the container's list is asked.
[[nodiscard]] int GetXAttr(KivClient& client, const Fid& fid, std::string_view name,
                           GetXAttrResponse* resp, int serverIndex = -1);

// The parser keeps a type that it does not know, of a later release, among the unknown fields. Such
// an expression must not pass for one of the default type, AceRead.
bool HasKnownType(const FileACE& ace);

// Adds to *aces what the file has and they don't say, but for `preservemodebits`. Also the lists of
// the denied stay: a merge must not widen anybody's rights.
void MergeCurrentFileAces(FileACEs current, FileACEs* aces);
// The value of the attribute, with the expressions in the order of their types.
std::string StoredAces(FileACEs aces);
[[nodiscard]] int WriteAces(KivClient& client, const Fid& fid, std::string_view value,
                            const Fid* hintAce = nullptr);

// Stores the last given expression of each known type, and the flags `noinherit` and
// `preservemodebits`: in place of all that the file has, or merged with it. A merge does not keep
// the file's `preservemodebits`, and gives EIO when what it has cannot be read.
[[nodiscard]] int SetFileAces(KivClient& client, const Fid& fid, const FileACEs& given, bool isSet,
                              const Fid* hintAce);

}  // namespace kivo::fs
