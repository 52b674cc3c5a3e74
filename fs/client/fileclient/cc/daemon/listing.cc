// Directories, batch by batch, into the daemon's buffers.
#include "fs/client/fileclient/cc/namespace/listing.h"

#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/openfile/locate.h"

using namespace kivo::fs;

namespace {

using Entries = std::vector<KivClntFileAttr>;

// The next entries that can be shown: at least one, unless the directory ends. Without one the
// daemon would have no cookie to go on from.
Task<int> NextEntries(Op& op, Fid directory, ReaddirOptions options, Entries* entries, bool* eod) {
  // Bounds the search at 65,536 batches (1 << 16). If that many in a row hold nothing to show and
  // the directory still has not ended, the call fails with EIO instead of going round forever.
  constexpr int kMaxEmptyBatches = 1 << 16;
  // The stat filled here is thrown away and only the result counts. ListInto and Pack fill their
  // records without looking at a result, so this trial keeps out the entries that cannot be
  // converted.
  const auto isLeftOut = [&](KivClntFileAttr& entry) {
    if (entry.fileType == FTVolLink && options.needsChildAttrs) return true;  // out of reach
    struct stat stbuf;
    if (fuseCreateStatFileInfo(&entry, &stbuf) == 0) return false;
    OP_TRACE(op, Err, "%s failed, could not fill the stat object for %s",
             op.waits() ? "readdirplus" : "readdir", entry.name.c_str());
    return true;
  };
  options.keepsUnreachable = true;
  InodeTab& itab = *op.client().itab_;
  for (int batch = 0; batch < kMaxEmptyBatches; ++batch) {
    entries->clear();
    // Taken before the read goes out, so that the sizes in the batch are not taken for newer than
    // they can be. Taken after the await, it could hide a change made during the read.
    const uint64_t asked = itab.Now();
    if (int err = co_await ops::Readdir(op, directory, entries, options, eod)) co_return err;
    // Must come before the filter, which may remove the last entry or the whole batch. If entries
    // with offsets 5, 6 and 7 are all left out, the next round still goes on from 7 and does not
    // read them again.
    if (!entries->empty()) options.cookie = entries->back().offset;
    // The filter runs before the loop below relabels mounted volumes as FTVolLink. The other way
    // round, a listing with needsChildAttrs would drop them as out of reach.
    std::erase_if(*entries, isLeftOut);
    for (KivClntFileAttr& entry : *entries) {
      itab.CorrectFileSize(entry.fid, asked, &entry.fileSize);
      if (entry.volAttr) entry.fileType = FTVolLink;  // as it was asked for
    }
    // An empty result with 0 therefore means the end of the directory and nothing else.
    if (*eod || !entries->empty()) co_return 0;
  }
  co_return EIO;
}

// Where ListInto leaves its results. The memory belongs to the caller and has to stay valid until
// the task is done, which in the asynchronous form is after the entry point has returned.
struct Slots {
  ReadDirEntry* entries;
  readdir_resp_t* resp;
  int* count;  // these two may be null
  int* err;
};

// Takes its arguments by value, so the coroutine keeps its own copies and may put defaults into
// the options.
Task<int> ListInto(Op& op, Fid directory, ReaddirOptions options, Slots slots) {
  // Zero asks for the default. The number of records written is limited by numEntries alone, so a
  // caller passing 0 needs room for kMaxEntries of them.
  if (options.numEntries == 0) options.numEntries = DirectoryListing::kMaxEntries;
  if (options.bufsize == 0) options.bufsize = DirectoryListing::kMinBytes;
  Entries entries;
  bool eod = false;
  const int err = co_await NextEntries(op, directory, options, &entries, &eod);
  const size_t count = err != 0 ? 0 : std::min<size_t>(entries.size(), options.numEntries);
  for (size_t i = 0; i < count; ++i) {
    fillFileInfoEntries(entries[i].name.c_str(), &entries[i], &slots.entries[i]);
    // Without needsChildAttrs the two arrays in resp may be null, as AreSlots lets them through.
    if (!options.needsChildAttrs) continue;
    slots.resp->cFid[i] = ToFuseFid(entries[i].fid);
    slots.resp->hasAce[i] = entries[i].hasAce;
  }
  if (err != 0) {
    OP_TRACE(op, Err, "%s failed with error = %s(%d) for dir %s",
             op.waits() ? "readdirplus" : "readdir", STRERROR(err), err, directory.Text().c_str());
  }
  // The end is reported only if all that was read was also handed over: with 100 entries read,
  // room for 64 and the directory at its end, eod stays false so that the other 36 are asked for.
  // After a failure a waiting call leaves eod untouched, an asynchronous one clears it.
  if (err == 0 || !op.waits()) slots.resp->eod = err == 0 && eod && count == entries.size();
  if (slots.count) *slots.count = count;
  if (slots.err) *slots.err = err;
  co_return err;
}

// Guards the pointers that ListInto writes through without further checks.
bool AreSlots(const char* buf, const readdir_resp_t* resp, bool needsChildAttrs) {
  return buf && resp && (!needsChildAttrs || (resp->cFid && resp->hasAce));
}

// Fills the three regions of the buffer with the entries that fit, and returns how many.
int Pack(Entries& entries, char* buf, size_t region) {
  char* names = buf + region;
  char* const namesEnd = names + region;
  // With a region of 4096 bytes the stats start at 0, the names at 4096 and the cookies at 8192.
  // Cookies need no check of their own: each takes 8 bytes, less than a struct stat, so they fit
  // wherever the stats do.
  auto* cookies = reinterpret_cast<uint64_t*>(namesEnd);
  size_t count = 0;
  for (KivClntFileAttr& entry : entries) {
    const size_t nameBytes = std::min<size_t>(entry.name.size(), NAME_MAX) + 2;
    // Both checks come before count moves, so an entry goes in whole or not at all. The first that
    // does not fit ends the loop; skipping it for a shorter one would lose it once the reader goes
    // on from a later cookie.
    if ((count + 1) * sizeof(struct stat) > region) break;
    if (nameBytes > static_cast<size_t>(namesEnd - names)) break;
    auto* stbuf = reinterpret_cast<struct stat*>(buf + count++ * sizeof(struct stat));
    fillFileInfo(nullptr, entry.name.c_str(), &entry, stbuf, &names, &cookies);
  }
  return count;
}

int ListPath(const ClientLease& client, const char* path, const ReaddirOptions& options, char* buf,
             uint32_t region, int* count) {
  Entries entries;
  Located found;
  // Set once the path has led to a directory, so that the trace below covers failed listings and
  // not failed lookups.
  bool wasFound = false;
  const int err =
      ListWithStaleRetry(client, path, &found, options.cookie, [&](const Located& directory) {
        wasFound = true;
        Op op(*directory.client);
        // Not passed on: callers on this route see the end as success with a count of 0.
        bool eod;
        return op.Wait(NextEntries(op, directory.fid, options, &entries, &eod));
      });
  if (err != 0 && wasFound) {
    KTRACE(FuseAPI, Err, "fuse_readdirplus failed for dir %s, error = %s(%d)", path, STRERROR(err),
           err);
  }
  if (err != 0) return err;
  *count = Pack(entries, buf, region);
  return *count == 0 && !entries.empty() ? EINVAL : 0;  // none would read as the end
}

}  // namespace

extern "C" {

KIVO_EXPORT hdfsFileInfo* readdir_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool, bool showHidden,
                                     int* numEntries, int* perr, uint64_t offset,
                                     bool needsChildAttrs, char* buf, uint32_t bufsize,
                                     readdir_resp_t* resp) {
  // Takes the room offered and zeroes the caller's count at once, so a refused call reports no
  // entries. A null pointer becomes -1 and fails the room >= 0 check, as a negative number does.
  const int room = numEntries ? std::exchange(*numEntries, 0) : -1;
  Call call(fs, kCode, {dFid, room >= 0, AreSlots(buf, resp, needsChildAttrs)});
  const ReaddirOptions options{.cookie = offset,
                               .numEntries = static_cast<uint32_t>(room),
                               .bufsize = bufsize,
                               .showVols = showVols,
                               .showHidden = showHidden,
                               .needsChildAttrs = needsChildAttrs};
  const Slots slots{reinterpret_cast<ReadDirEntry*>(buf), resp, numEntries, nullptr};
  const int err =
      call ? call.Wait(ListInto(call.op(), ToFid(dFid), options, slots)) : call.refusal();
  if (perr) *perr = err;
  return nullptr;
}

KIVO_EXPORT void readdir_async_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool, bool showHidden,
                                  int* numEntriesP, int* perr, uint64_t offset,
                                  bool needsChildAttrs, char* buf, uint32_t bufsize,
                                  readdir_resp_t* resp, void* creds, CallbackFunc cb, void* cbArg,
                                  void*) {
  if (perr) *perr = EINVAL;  // a refusal has called back before it could be set
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.readdirLLWASlab_,
                 {{fs, kNoFs}, {dFid, "fid is NULL"}, AreSlots(buf, resp, needsChildAttrs)});
  // Has to precede the options, which read resp->numEntries: after a refusal resp may be null.
  if (!call) return;
  const ReaddirOptions options{.cookie = offset,
                               .numEntries = resp->numEntries,
                               .bufsize = bufsize,
                               .showVols = showVols,
                               .showHidden = showHidden,
                               .needsChildAttrs = needsChildAttrs};
  // Here the task itself writes count and error through the slots, as it may finish after this
  // function has returned.
  const Slots slots{reinterpret_cast<ReadDirEntry*>(buf), resp, numEntriesP, perr};
  call.Start(ToFid(dFid), ListInto(call.op(), ToFid(dFid), options, slots));
}

KIVO_EXPORT void fuse_readdirplus(KivClient* kivClnt, const char* name, bool showVols, bool,
                                  bool showHidden, int* numEntries, int* perr, bool honorInCookie,
                                  uint64_t* inCookie, char* buf, uint32_t bufsize) {
  int count = 0;
  int err = EINVAL;
  if (kivClnt && name && buf && bufsize != 0 && (inCookie || !honorInCookie)) {
    const ReaddirOptions options{.cookie = honorInCookie ? *inCookie : 0,
                                 .bufsize = honorInCookie ? bufsize : 0,
                                 .showVols = showVols,
                                 .showHidden = showHidden,
                                 .cacheFids = true};
    err = ListPath(ClientLease(kivClnt->shared_from_this()), name, options, buf, bufsize, &count);
  }
  if (numEntries) *numEntries = count;
  if (perr) *perr = err;
}

// bufSize is the size of one region, not of the whole buffer. The cookie is always honoured, so a
// null one ends in EINVAL.
KIVO_EXPORT int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie,
                                  char* buf, uint32_t bufSize) {
  const PathCall call(fs, path);
  if (!call) return -1;
  if (!buf || bufSize == 0) return Refuse("NULL buffer");
  // Needs no initial value, since fuse_readdirplus writes it on every path.
  int err;
  fuse_readdirplus(call.client->get(), call.path.c_str(), false, false, false, numEntries, &err,
                   true, cookie, buf, bufSize);
  return Report(err);
}

}  // extern "C"
