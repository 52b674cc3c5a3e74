/*
 * Lists directories by sending one request again and again, with the cookie moved on to where the
 * last part ended. Readdir and ReaddirLite set up the request of a DirectoryListing and call its
 * Next until the server reports the end or the caller has what was asked for. Fields set once stay
 * for later parts, and response_ holds just the latest part, so entries are copied out before the
 * next call. Readdir also resolves volume links and can feed the lookup cache; ReaddirLite gives
 * the links as they are. If a later part fails, the entries of earlier ones stay in the caller's
 * vector.
 */
#include <algorithm>
#include <bit>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/namespace/listing.h"

namespace kivo::fs {

namespace {

// Describes a volume link as the root directory to which it leads.
Task<int> DescribeVolume(Op& op, const Fid& directory, const ReaddirEnt& entry, bool showVols,
                         KivClntFileAttr* attr) {
  const AttrMsg& message = entry.attr();
  const Fid link = entry.node();
  const VolLinkAttributeType type = message.vollinkattr().type();
  Fid root;
  const int err = co_await ops::GetVolumeRootFidAndAttr(op, message.volname(), type, &message,
                                                        &directory, &root, attr);
  if (err != 0) {
    KTRACE(Client, Info, "Failed to fetch attributes for volume %s, error %d for fid %s",
           message.volname().c_str(), err, link.Text().c_str());
  } else if (showVols) {
    // Until here attr describes the root directory; this adds which link led to it.
    attr->setVolAttr(message.volname(), link, type);
  }
  co_return err;
}

KivClntFileAttr Describe(const ReaddirEnt& entry) {
  KivClntFileAttr attr;
  // Attributes are optional in an entry. Fid, name and offset come from the entry itself and are
  // set afterwards, so they hold in both cases.
  if (entry.has_attr()) GetAttrFromMsg(entry.attr(), &attr);
  attr.fid = entry.node();
  attr.name = entry.name();
  attr.offset = entry.cookie();
  return attr;
}

}  // namespace

Task<int> DirectoryListing::Next(Op& op) {
  constexpr uint32_t kSnapshotsInode = 17;  // of the directory whose entries are snapshots
  fid_.Put(request.mutable_parent());
  // The request lives as long as the listing, so the credentials are added for the first part and
  // reused.
  if (!request.has_creds()) {
    if (int err = op.AddCredentials(request.mutable_creds())) {
      KTRACE(Client, Err, "Readdir: AddCreds err %s(%d)", STRERROR(err), err);
      co_return err;
    }
  }
  const FsCall call{ReaddirProc, "ReaddirProc", fid_};
  if (int err = co_await CallFileServer(op, call, &request, &response_)) co_return err;
  const uint64_t before = request.cookie();
  if (response_.ent_size() > 0) request.set_cookie(response_.ent().rbegin()->cookie());
  // A part that isn't the last has to move the cookie, or the caller would loop forever. Comparing
  // with mark_ also finds longer circles: if mark_ is 9 and the cookies go 7, 9, 7, the second 9
  // gives EIO.
  if (!response_.eod() && (request.cookie() == before || request.cookie() == mark_)) co_return EIO;
  // mark_ moves when the number of parts is a power of two. The growing distance between marks
  // leaves room for a circle of any length to close.
  if (std::has_single_bit(++numParts_)) mark_ = request.cookie();
  if (fid_.cinum == kSnapshotsInode) {
    for (const ReaddirEnt& entry : response_.ent()) {
      op.client().cidCache_->AddSnapMapEntry(entry.node().cid(), fid_.cid);
    }
  }
  co_return 0;
}

// Whether all who may list a directory may also look its names up.
static bool GivesSearchToReaders(const ReaddirResponse& part) {
  constexpr uint32_t kRead = 0444;
  const uint32_t mode = part.parentattr().mode();
  // Shifting by 2 turns each read bit into the search bit of the same class. 0755 passes; 0744
  // fails, since group and others may read but not search. With an ACE the mode alone doesn't
  // decide, so the answer is no.
  return part.parentattr().has_mode() && !part.parentattr().hasace() &&
         ((mode & kRead) >> 2 & ~mode) == 0;
}

Task<int> ops::Readdir(Op& op, Fid directory, std::vector<KivClntFileAttr>* entries,
                       ReaddirOptions options, bool* eod) {
  // A paged call makes one request and keeps "." and ".."; otherwise the loop runs to the end of
  // the directory and drops them.
  const bool isPaged = options.onePart || options.bufsize != 0;
  LookupCache& names = *op.client().direntCache_;
  DirectoryListing listing(directory);
  ReaddirRequest& request = listing.request;
  request.set_cookie(options.cookie);
  if (options.numEntries != 0) request.set_dircount(options.numEntries);
  if (isPaged) request.set_bytecount(options.bufsize);
  request.set_needrespattrschild(options.needsChildAttrs);
  // GivesSearchToReaders needs the mode of the directory itself.
  request.set_needrespattrsparent(true);
  if (options.showHidden) request.set_showhidden(true);

  do {
    // Read before the request, so that cached names are not dated later than the server's answer.
    const LookupCache::Moment asked = names.Now();
    if (int err = co_await listing.Next(op)) {
      KTRACE_FAILURE(err, "readdir failed with error %s(%d) for dir %s", STRERROR(err), err,
                     directory.Text().c_str());
      co_return err;
    }
    // Names from a listing may go into the cache only if reading the directory implies searching
    // it. Else a later lookup could succeed from the cache where the server would refuse it.
    const bool cacheFids = options.cacheFids && GivesSearchToReaders(listing.part());
    for (const ReaddirEnt& entry : listing.part().ent()) {
      if (!isPaged && IsDotOrDotDot(entry.name())) continue;
      KivClntFileAttr attr = Describe(entry);
      if (attr.fileType == FTVolLink && options.needsChildAttrs) {
        const int err = co_await DescribeVolume(op, directory, entry, options.showVols, &attr);
        if (err != 0 && !options.keepsUnreachable) continue;
        // The attributes are now those of the volume's root directory, but the caller knows the
        // entry by the link's name and goes on after its cookie.
        attr.name = entry.name();
        attr.offset = entry.cookie();
      } else if (cacheFids && entries->size() < DirectoryListing::kMaxEntries &&
                 entry.attr().has_type() && attr.fileType != FTVolLink) {
        names.Insert(directory, entry.name(), attr.fid,
                     attr.fileType == FTSymlink ? SYM_LNK : NO_LNK, request.creds().uid(), asked);
      }
      entries->push_back(std::move(attr));
    }
    // Starts small and asks for four times as much with each part, up to kMaxBytes, so long
    // directories take fewer requests.
    request.set_bytecount(std::min(4 * request.bytecount(), DirectoryListing::kMaxBytes));
  } while (!isPaged && !listing.part().eod());
  if (eod) *eod = listing.part().eod();
  co_return 0;
}

Task<int> ops::ReaddirLite(Op& op, Fid directory, std::vector<KivClntFileAttr>* entries,
                           ReaddirLiteOptions options, bool* eod) {
  DirectoryListing listing(directory);
  ReaddirRequest& request = listing.request;
  request.set_cookie(options.cookie);
  request.set_needrespattrschild(options.needChildAttrs);
  request.set_dironlyattrs(options.dirOnlyAttrs);
  request.set_readdirpluslite(options.lite);
  if (options.showHidden) request.set_showhidden(true);

  // The limit comes on top of what the vector already holds: with 10 entries and a count of 5,
  // full is 15.
  const size_t full = options.count == 0 ? SIZE_MAX : entries->size() + options.count;
  do {
    // Asks for what is still lacking. If "." and ".." were among the first 5, 3 were added and the
    // next request is for 2.
    if (options.count != 0) request.set_dircount(full - entries->size());
    if (int err = co_await listing.Next(op)) co_return err;
    for (const ReaddirEnt& entry : listing.part().ent()) {
      if (!IsDotOrDotDot(entry.name())) entries->push_back(Describe(entry));
    }
  } while (!listing.part().eod() && entries->size() < full);
  if (eod) *eod = listing.part().eod();
  co_return 0;
}

}  // namespace kivo::fs
