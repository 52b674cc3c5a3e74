// Listings and removals with a callback.
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

// Adds to the caller's list and marks volumes among the new entries, leaving earlier ones as they
// were.
Task<int> ListEntries(Op& op, Fid directory, std::vector<KivClntFileAttr>* entries,
                      ReaddirOptions options, bool* eod) {
  // With 3 entries before and 5 after, only the last 2 are looked at below. That happens after an
  // error too, so a partial listing is marked as well.
  const size_t before = entries->size();
  const int err = co_await ops::Readdir(op, directory, entries, options, eod);
  for (KivClntFileAttr& entry : std::span(*entries).subspan(before)) {
    // An entry with volume attributes is shown as a volume link, whatever type the listing gave
    // it.
    if (entry.volAttr) entry.fileType = FTVolLink;
  }
  co_return err;
}

}  // namespace

void AsyncNames::Readdir(const Fid& dirFid, const char*, std::vector<KivClntFileAttr>* fattrs,
                         bool showVols, bool showHidden, bool dontCacheFids, bool isFuseCall,
                         const uint64_t* inCookie, uint32_t bufsize, bool needsChildAttrs,
                         uint32_t numEntries, bool* eod, const CredentialsMsg* creds,
                         CallbackFunc cb, void* cbArg, ClientReaddirWA* wa) {
  // A FUSE call reads one part, from its cookie and within its buffer size. For other callers the
  // cookie and bufsize are set to 0 whatever was passed, while numEntries counts for both. Note
  // that dontCacheFids is turned round into cacheFids.
  const ReaddirOptions options{.cookie = isFuseCall && inCookie ? *inCookie : 0,
                               .numEntries = numEntries,
                               .bufsize = isFuseCall ? bufsize : 0,
                               .onePart = isFuseCall,
                               .showVols = showVols,
                               .showHidden = showHidden,
                               .needsChildAttrs = needsChildAttrs,
                               .cacheFids = !dontCacheFids};
  // Only the list is checked; the task uses it as soon as it runs, so it can't be null.
  if (!Begin(fattrs, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(dirFid), ListEntries(*wa, dirFid, fattrs, options, eod), cb, cbArg);
}

void AsyncNames::Unlink(const Fid& parentFid, const char* name, const CredentialsMsg* creds,
                        CallbackFunc cb, void* cbArg, UnlinkWA* wa) {
  if (!Begin(name, creds, cb, cbArg, wa)) return;
  // Removals are queued by the parent, whose entry goes away, and not by the file's own fid, which
  // isn't known here.
  wa->Start(QueueOf(parentFid), ops::Unlink(*wa, parentFid, name), cb, cbArg);
}

void AsyncNames::Rmdir(const Fid& parent, const char* name, const CredentialsMsg* creds,
                       CallbackFunc cb, void* cbArg, RmdirWA* wa) {
  if (!Begin(name, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(parent), ops::Rmdir(*wa, parent, name), cb, cbArg);
}

void AsyncNames::Rmdirs(const Fid& parentFid, const char* name, const CredentialsMsg* creds,
                        CallbackFunc cb, void* cbArg, RmdirsWA* wa) {
  // An empty name is a mistake, not the wish to empty the parent.
  if (!Begin(!name || *name, creds, cb, cbArg, wa)) return;
  // Unlink and Rmdir go straight to the parent's queue, while this one offers it to MyQueueOr as
  // the alternative. A null name passes the check above and is replaced here, so the task always
  // gets a valid string.
  wa->Start(MyQueueOr(QueueOf(parentFid)), ops::Rmdirs(*wa, parentFid, name ? name : ""), cb,
            cbArg);
}

}  // namespace kivo::fs
