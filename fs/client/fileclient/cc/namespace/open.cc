#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

const char* KindOf(FileType type) {
  switch (type) {
    case FTDirectory:
      return "directory";
    case FTSymlink:
      return "symbolic link";
    case FTVolLink:
      return "volume link";
    case FTKvstore:
      return "kvstore file";
    default:
      return "unknown";
  }
}

// Errors that the caller can deal with, or that reads of tiered files end with.
bool IsExpected(int err) {
  return err == kErrPathInOtherCluster || err == kErrTierOverwrite || err == 10019;
}

int Failed(std::string_view operation, std::string_view name, int err) {
  const std::string text = std::string(operation) + " failed for file " + std::string(name);
  if (IsExpected(err)) {
    KTRACE(Client, Debug, "%s, LookupFid error %s(%d)", text.c_str(), STRERROR(err), err);
  } else {
    KTRACE(Client, Err, "%s, LookupFid error %s(%d)", text.c_str(), STRERROR(err), err);
  }
  return err;
}

}  // namespace

// What the opens have in common once they know the file. `name` is for log lines.
int FileNames::OpenFound(const KivClntFileAttr& attr, uint64_t asked, bool failIfNotRegular,
                         std::string name, InodeRef* file) {
  if (failIfNotRegular && attr.fileType != FTRegular && attr.fileType != FTSymlink) {
    KTRACE(Client, Err, "Open failed for file %s, attempt to open a %s", name.c_str(),
           KindOf(attr.fileType));
    return EINVAL;
  }
  *file = client().itab_->CreateOrUpdate(attr.fid, {attr, asked});
  if ((*file)->name().empty()) (*file)->SetName(attr.parentFid, std::move(name));
  return 0;
}

int FileNames::Open(std::string_view path, InodeRef* file, bool failIfNotRegular,
                    std::string* trailpath, const Fid* start) {
  file->Reset();
  const uint64_t asked = client().itab_->changes();
  Fid fid;
  KivClntFileAttr attr;
  if (int err = LookupFid(path, &fid, &attr, trailpath, {.start = start})) {
    return Failed("Open", path, err);
  }
  return OpenFound(attr, asked, failIfNotRegular, std::string(path), file);
}

int FileNames::Open(const Fid& fid, InodeRef* file, bool failIfNotRegular) {
  file->Reset();
  const uint64_t asked = client().itab_->changes();
  KivClntFileAttr attr;
  if (int err = GetAttr(fid, &attr, {.skipCacheRead = true})) {
    KTRACE(Client, Debug, "GetAttr failed error %s(%d) when trying to open file %s", STRERROR(err),
           err, fid.Text().c_str());
    return err;
  }
  return OpenFound(attr, asked, failIfNotRegular, fid.Text(), file);
}

int FileNames::OpenFid(const Fid& parent, std::string_view name, std::span<const IpAddr> ips,
                       std::span<const uint16_t> ports, InodeRef* file) {
  file->Reset();
  const uint64_t asked = client().itab_->changes();
  client().AddIpsToCache(parent.cid, ips, ports, "OpenFid");
  Fid fid;
  KivClntFileAttr attr;
  const LookupOptions options{.start = &parent, .resolveLast = false};
  if (int err = LookupFid(name, &fid, &attr, nullptr, options)) {
    return Failed("OpenFid", name, err);
  }
  if (attr.fileType == FTSymlink) return EINVAL;
  return OpenFound(attr, asked, /*failIfNotRegular=*/true, std::string(name), file);
}

int FileNames::OpenFidWithParams(const Fid& fid, std::span<const IpAddr> ips,
                                 std::span<const uint16_t> ports, uint64_t chunkSize,
                                 uint64_t fileSize, InodeRef* file) {
  client().AddIpsToCache(fid.cid, ips, ports, "OpenFidWithParams");
  KivClntFileAttr attr;
  attr.fid = fid;
  attr.fileType = FTRegular;
  attr.chunkSize = chunkSize;
  attr.fileSize = fileSize;
  *file = client().itab_->CreateOrUpdate(fid, attr, InodeTab::Update::kIfNew);
  return 0;
}

}  // namespace kivo::fs
