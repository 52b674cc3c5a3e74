#include <algorithm>
#include <bit>

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/client/fileclient/cc/namespace/listing.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

int DirectoryListing::Next() {
  constexpr uint32_t kSnapshotsInode = 17;  // of the directory whose entries are snapshots
  fid_.Put(request.mutable_parent());
  if (int err = CallFileServer(client_, {ReaddirProc, "ReaddirProc", fid_}, &request, &response_)) {
    return err;
  }
  const uint64_t before = request.cookie();
  if (response_.ent_size() > 0) request.set_cookie(response_.ent().rbegin()->cookie());
  if (!response_.eod() && (request.cookie() == before || request.cookie() == mark_)) return EIO;
  if (std::has_single_bit(++numParts_)) mark_ = request.cookie();
  if (fid_.cinum == kSnapshotsInode) {
    for (const ReaddirEnt& entry : response_.ent()) {
      client_.cidCache_->AddSnapMapEntry(entry.node().cid(), fid_.cid);
    }
  }
  return 0;
}

// Describes an entry as what is found there. False for a link to a volume that can't be reached.
bool FileNames::DescribeEntry(const ReaddirEnt& entry, const ReaddirOptions& options,
                              KivClntFileAttr* attr) {
  const AttrMsg& message = entry.attr();
  if (message.type() != FTVolLink || !options.needsChildAttrs) {
    if (entry.has_attr()) GetAttrFromMsg(message, attr);
    attr->fid = entry.node();
    return true;
  }
  const Fid link = entry.node();
  const VolLinkAttributeType type = message.vollinkattr().type();
  Fid root;
  if (int err = GetVolumeRootFidAndAttr(message.volname(), type, &message, &link, &root, attr)) {
    KTRACE(Client, Info, "Failed to fetch attributes for volume %s, error %d for fid %s",
           message.volname().c_str(), err, link.Text().c_str());
    GetAttrFromMsg(message, attr);
    attr->fid = link;
    return options.keepsUnreachable;
  }
  if (options.showVols) attr->setVolAttr(message.volname(), link, type);
  return true;
}

int FileNames::Readdir(const Fid& directory, std::vector<KivClntFileAttr>* entries,
                       const ReaddirOptions& options, bool* eod) {
  const bool isPaged = options.bufsize != 0;
  DirectoryListing listing(client(), directory);
  ReaddirRequest& request = listing.request;
  request.set_cookie(options.cookie);
  if (options.numEntries != 0) request.set_dircount(options.numEntries);
  if (isPaged) request.set_bytecount(options.bufsize);
  request.set_needrespattrschild(options.needsChildAttrs);
  request.set_needrespattrsparent(true);
  if (options.showHidden) request.set_showhidden(true);

  do {
    const LookupCache::Moment asked = client().direntCache_->Now();
    if (int err = listing.Next()) return err;
    for (const ReaddirEnt& entry : listing.part().ent()) {
      if (!isPaged && IsDotOrDotDot(entry.name())) continue;
      KivClntFileAttr attr;
      if (!DescribeEntry(entry, options, &attr)) continue;
      attr.name = entry.name();
      attr.offset = entry.cookie();
      if (options.cacheFids && entry.attr().has_type() && entry.attr().type() != FTVolLink) {
        client().direntCache_->Insert(directory, entry.name(), attr.fid,
                                      attr.fileType == FTSymlink ? SYM_LNK : NO_LNK,
                                      request.creds().uid(), asked);
      }
      entries->push_back(std::move(attr));
    }
    request.set_bytecount(std::min(4 * request.bytecount(), DirectoryListing::kMaxBytes));
  } while (!isPaged && !listing.part().eod());
  if (eod) *eod = listing.part().eod();
  return 0;
}

int FileNames::ReaddirLite(const Fid& directory, std::vector<KivClntFileAttr>* entries,
                           const ReaddirLiteOptions& options, bool* eod) {
  DirectoryListing listing(client(), directory);
  ReaddirRequest& request = listing.request;
  request.set_cookie(options.cookie);
  request.set_needrespattrschild(options.needChildAttrs);
  request.set_dironlyattrs(options.dirOnlyAttrs);
  request.set_readdirpluslite(options.lite);
  if (options.showHidden) request.set_showhidden(true);

  const size_t full = options.count == 0 ? SIZE_MAX : entries->size() + options.count;
  do {
    if (options.count != 0) request.set_dircount(full - entries->size());
    if (int err = listing.Next()) return err;
    for (const ReaddirEnt& entry : listing.part().ent()) {
      if (IsDotOrDotDot(entry.name())) continue;
      KivClntFileAttr attr;
      if (entry.has_attr()) GetAttrFromMsg(entry.attr(), &attr);
      attr.fid = entry.node();
      attr.name = entry.name();
      attr.offset = entry.cookie();
      entries->push_back(std::move(attr));
    }
  } while (!listing.part().eod() && entries->size() < full);
  if (eod) *eod = listing.part().eod();
  return 0;
}

}  // namespace kivo::fs
