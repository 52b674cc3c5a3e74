/*
 * Lists a client's open streams by name and by fid, and carries out the uses made of them. Open
 * takes a stream from the list or opens its table, and sets the user's identity in both cases.
 * References are shared, so a stream that one thread unlists lives on until the last use lets go
 * of it. Done ends a use, and after ESTALE it unlists the stream, so that a later Open goes to the
 * server again.
 */
#include "fs/client/skarel/cc/open_streams.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
StreamRef OpenStreams::Find(StringRef name) const {
  std::lock_guard lock(openStreamMutex_);
  const auto found = openStreams_.find(name);
  return found == openStreams_.end() ? nullptr : found->second;
}

StreamRef OpenStreams::Find(const Fid& fid) const {
  std::lock_guard lock(openStreamMutex_);
  const auto found = openFids_.find(fid);
  return found == openFids_.end() ? nullptr : found->second;
}

StreamRef OpenStreams::Add(const StreamRef& stream) {
  std::lock_guard lock(openStreamMutex_);
  // The key is a view of the stream's own name, so it stays valid as long as the value beside it
  // does.
  const auto [listed, isNew] = openStreams_.try_emplace(stream->streamName(), stream);
  if (isNew) openFids_.try_emplace(stream->fid(), stream);
  return listed->second;
}

void OpenStreams::Remove(const SkarelStreamInfo& stream) {
  StreamRef ofFid;  // may be another name's last reference, which must not end under the lock
  std::lock_guard lock(openStreamMutex_);
  const auto listed = openStreams_.find(stream.streamName());
  if (listed == openStreams_.end() || listed->second.get() != &stream) return;
  // `stream` is read again after this, so the caller must hold a reference of its own, as Done
  // does.
  openStreams_.erase(listed);
  if (auto node = openFids_.extract(stream.fid())) ofFid = std::move(node.mapped());
}

void OpenStreams::Clear() {
  // Both are declared before the lock and so destroyed after it is released: no stream ends under
  // the mutex.
  decltype(openStreams_) byName;
  decltype(openFids_) byFid;
  std::lock_guard lock(openStreamMutex_);
  byName.swap(openStreams_);
  byFid.swap(openFids_);
}

int StreamUse::Open(const SkarelClient& client, StringRef path, bool canCache) {
  // The former use ends first, while client_ is still the one that it belongs to.
  Done(0);
  client_ = &client;
  if (IsForkedChild()) return ENOTCONN;
  if (path.empty() || path.find('\0') != StringRef::npos) return EINVAL;
  const StringRef name = SkarelClient::GetNormalizedStreamName(path);
  info_ = client.openStreams_.Find(name);
  if (info_) {
    // The list is shared by threads, but the identity belongs to this use, so a listed stream
    // needs it too.
    const int err = client.ActAsUser(info_->kivClient(), &identity_);
    return err == 0 ? 0 : Done(err);
  }
  if (int err = OpenTable(path, name)) return Done(err);
  if (canCache) info_ = client.openStreams_.Add(info_);
  return 0;
}

int StreamUse::OpenTable(StringRef path, StringRef name) {
  KivClient* cluster = SkarelClient::LookupOrAddCluster(path);
  if (!cluster) return EINVAL;
  // Set before the table is opened, so that this happens under the user's identity.
  if (int err = client_->ActAsUser(*cluster, &identity_)) return err;
  const std::string inCluster(path.substr(SkarelClient::GetIndexOfStreamPath(path)));
  KTRACE(StreamsClient, Info, "Opening stream with path %s, kivclient (%p)", inCluster.c_str(),
         cluster);
  InodeRef table;
  if (int err = cluster->OpenTable(inCluster, &table)) {
    KTRACE(StreamsClient, Err, "%s does not exist", PrintableName(path).c_str());
    KTRACE(StreamsClient, Err, "Opening it failed with err %s (%d)", STRERROR(err), err);
    // The caller gets EINVAL whatever the cluster's error was, so ENOENT is remembered here.
    isAbsent_ = err == ENOENT;
    return EINVAL;
  }
  if (!table->skarel()) {
    KTRACE(StreamsClient, Err, "%s is not a stream, cannot open", PrintableName(path).c_str());
    return EINVAL;
  }
  // Set last, so that a failure above leaves no stream in the use.
  info_ = std::make_shared<SkarelStreamInfo>(name, std::move(table));
  return 0;
}

int StreamUse::Done(int err) {
  // This has to precede the reset, which may drop the last reference. -ESTALE counts as well.
  if (info_ && PositiveCode(err) == ESTALE) client_->openStreams_.Remove(*info_);
  info_.reset();
  identity_.reset();
  return err;
}

// On success the use stays open, so that the caller can work with the table. An error after Open
// leaves it open too: the caller has to pass that to Done if a stale stream is to be unlisted.
// `defaults` is written at the end and is unchanged on failure.
int SkarelClient::GetStreamInodeAndDefaults(StringRef path, bool canCache, StreamUse* stream,
                                            StreamDefaults* defaults) const {
  if (int err = stream->Open(*this, path, canCache)) {
    KTRACE(StreamsClient, Err, "OpenStream for stream %s failed with err %d",
           PrintableName(path).c_str(), err);
    return err;
  }
  Inode& table = (*stream)->inode();
  GetTableSchemaResponse reply;
  if (int err = table.client().GetTableAttr(table.primaryFid_, false, false, &reply)) {
    KTRACE(StreamsClient, Err, "GetTableAttr() for inode %s failed %d", table.name().c_str(), err);
    return err;
  }
  if (!reply.attr().isskareltable()) {
    KTRACE(StreamsClient, Err, "File %s is not a skarel table", table.name().c_str());
    return EINVAL;
  }
  const std::string& family = skarelInternalDefaults().cftopicmeta();
  int familyId;
  if (int err = table.GetFamilyId(family, &familyId)) {
    KTRACE(StreamsClient, Err, "GetFamilyId() for stream %s family %s failed with err %d",
           table.name().c_str(), family.c_str(), err);
    return err;
  }
  const SkarelTableAttr& attr = reply.attr().skarelattr();
  *defaults = {familyId, attr.autocreatetopics(), attr.defaultnumfeedspertopic(),
               attr.defaulttimestamptype(), attr.compactionconfig() != CompactionDisable};
  return 0;
}

}  // namespace kivo::fs
