#include "fs/client/fileclient/cc/access/aces.h"

#include <algorithm>
#include <map>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// Leaves the last of each type. The parser keeps a type that it does not know among the unknown
// fields, where it must not pass for the default, AceRead.
void KeepOneOfEachType(FileACEs* aces) {
  std::map<int, FileACE> byType;
  for (const FileACE& ace : aces->aces()) {
    if (ace.has_accesstype() || ace.unknown_fields().empty()) byType[ace.accesstype()] = ace;
  }
  aces->clear_aces();
  for (auto& entry : byType) *aces->add_aces() = std::move(entry.second);
}

}  // namespace

void MergeCurrentFileAces(FileACEs current, FileACEs* aces) {
  auto* const stored = current.mutable_aces();
  for (const FileACE& ace : aces->aces()) {
    stored->erase(
        std::remove_if(stored->begin(), stored->end(),
                       [&](const FileACE& old) { return old.accesstype() == ace.accesstype(); }),
        stored->end());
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
  if (given.has_noinherit()) aces.set_noinherit(given.noinherit());
  if (given.has_preservemodebits()) aces.set_preservemodebits(given.preservemodebits());
  KeepOneOfEachType(&aces);
  if (!isSet) {
    GetXAttrResponse reply;
    const int err = GetXAttr(client, fid, kAceAttribute, &reply);
    if (err != 0 && err != ENOENT) return err;
    FileACEs current;
    if (err == 0 && !current.ParseFromString(reply.value())) {
      KTRACE(Client, Err, "MergeCurrentFileAces failed, Current FileACEs could not be parsed");
      return EIO;
    }
    current.clear_preservemodebits();
    KeepOneOfEachType(&current);
    MergeCurrentFileAces(std::move(current), &aces);
  }
  return WriteAces(client, fid, StoredAces(std::move(aces)), hintAce);
}

}  // namespace kivo::fs
