/*
 * Turns the access expressions given for a file into the value of one attribute and writes it.
 * SetFileAces first reduces the given ones to one of each type. Unless they replace everything, it
 * then reads what the file has and lets the given ones win over it. The result is sorted by type
 * and written in a single request, so a failure before that leaves the file as it was.
 */
#include "fs/client/fileclient/cc/access/aces.h"

#include <algorithm>
#include <map>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// Leaves the last of each type, and of those that this release does not know all or none.
void KeepOneOfEachType(FileACEs* aces, bool keepUnknown) {
  // A later expression overwrites an earlier one of its type. The map also puts the types in
  // order, behind the unknown ones.
  std::map<int, FileACE> byType;
  FileACEs kept;
  for (const FileACE& ace : aces->aces()) {
    if (HasKnownType(ace)) {
      byType[ace.accesstype()] = ace;
    } else if (keepUnknown) {
      *kept.add_aces() = ace;
    }
  }
  for (auto& entry : byType) *kept.add_aces() = std::move(entry.second);
  aces->mutable_aces()->Swap(kept.mutable_aces());
}

}  // namespace

bool HasKnownType(const FileACE& ace) {
  return ace.has_accesstype() || ace.unknown_fields().empty();
}

void MergeCurrentFileAces(FileACEs current, FileACEs* aces) {
  current.clear_preservemodebits();
  auto* const stored = current.mutable_aces();
  for (const FileACE& ace : aces->aces()) {
    // An old expression of an unknown type reports the default type, and would be lost to a given
    // one of that type without the first check.
    const auto isReplaced = [&](const FileACE& old) {
      return HasKnownType(old) && old.accesstype() == ace.accesstype();
    };
    stored->erase(std::remove_if(stored->begin(), stored->end(), isReplaced), stored->end());
  }
  current.MergeFrom(*aces);
  aces->Swap(&current);
}

std::string StoredAces(FileACEs aces) {
  std::sort(aces.mutable_aces()->begin(), aces.mutable_aces()->end(),
            [](const FileACE& a, const FileACE& b) { return a.accesstype() < b.accesstype(); });
  return aces.SerializeAsString();
}

int WriteAces(KivClient& client, const Fid& fid, std::string_view value, const Fid* hintAce) {
  const int err = client.SetXAttr(fid, kAceAttribute, value, hintAce);
  if (err == ENOSYS) {
    KTRACE(Client, Err,
           "FileAce feature is not supported. Please enable DIVA feature - "
           "\"yorm.feature.fileace.support\"");
  }
  return err;
}

int SetFileAces(KivClient& client, const Fid& fid, const FileACEs& given, bool isSet,
                const Fid* hintAce) {
  FileACEs aces;
  *aces.mutable_aces() = given.aces();
  // An absent flag must stay absent. If its default were copied, the merge would take it as given
  // and overwrite the file's `noinherit`.
  if (given.has_noinherit()) aces.set_noinherit(given.noinherit());
  if (given.has_preservemodebits()) aces.set_preservemodebits(given.preservemodebits());
  KeepOneOfEachType(&aces, /*keepUnknown=*/false);
  if (!isSet) {
    GetXAttrResponse reply;
    const int err = GetXAttr(client, fid, kAceAttribute, &reply);
    // ENOENT means that the file has no expressions yet, so the merge starts from an empty list.
    if (err != 0 && err != ENOENT) return err;
    FileACEs current;
    if (err == 0 && !current.ParseFromString(reply.value())) {
      KTRACE(Client, Err, "MergeCurrentFileAces failed, Current FileACEs could not be parsed");
      return EIO;
    }
    KeepOneOfEachType(&current, /*keepUnknown=*/true);
    MergeCurrentFileAces(std::move(current), &aces);
  }
  return WriteAces(client, fid, StoredAces(std::move(aces)), hintAce);
}

}  // namespace kivo::fs
