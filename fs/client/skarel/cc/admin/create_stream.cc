// A stream is a JSON table with four families and a tablet for each partition. It is built without
// a name, so that nobody sees half of one; after a failure it stays so.
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "fs/client/skarel/cc/admin/admin.h"
#include "fs/client/skarel/cc/admin/stream_aces.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kStreamMode = 0755;
// TTLs are given in seconds but sent as milliseconds. The largest one allowed is 9223372036854775,
// whose product with 1000 still fits in an int64_t.
constexpr int64_t kMaxTtlSeconds = INT64_MAX / 1000;

int Fail(int err, const std::string& why) {
  KTRACE(StreamsClient, Err, "CreateStream: %s", why.c_str());
  return err;
}

// Empty when there is nothing.
std::string WhatIsWrong(const SkarelStreamDescriptor* desc) {
  if (!desc) return "Stream descriptor cannot be null";
  const SkarelTableAttr& attr = desc->skarelattr();
  const std::string range = " must be between [0, " + std::to_string(INT64_MAX) + "]";
  // The rows are worked out before one is looked at, and their order decides which fault is told.
  // A partition count that is absent passes the first row, and CreateOrphan makes it at least one;
  // a count of 0 that was set is refused.
  const std::pair<bool, std::string> faults[] = {
      {attr.has_defaultnumfeedspertopic() && attr.defaultnumfeedspertopic() < 1,
       "Number of default partitions cannot be less than 1"},
      {attr.defaultnumfeedspertopic() > kSkarelMaxTopicPartitions,
       "Number of default partitions cannot exceed " + std::to_string(kSkarelMaxTopicPartitions)},
      {desc->ttlsecs() < 0, "TTL cannot be negative"},
      {desc->ttlsecs() > kMaxTtlSeconds, "TTL cannot exceed " + std::to_string(kMaxTtlSeconds)},
      {attr.compactionconfig() != CompactionDisable,
       "Log compaction can not be set at the time of stream create"},
      {attr.mincompactionlagms() < 0, "mincompactionlag" + range},
      {attr.compactionthrottlefactor() < 0, "throttle factor" + range},
      {attr.deleteretentionms() < 0, "deleteRetention" + range}};
  for (const auto& [found, text] : faults) {
    if (found) return text;
  }
  return "";
}

bool IsValidStreamDesc(const SkarelStreamDescriptor* desc) {
  const std::string fault = WhatIsWrong(desc);
  if (!fault.empty()) KTRACE(StreamsClient, Err, "IsValidStreamDesc: %s", fault.c_str());
  return fault.empty();
}

// The guard lies in the caller's optional, so the new identity outlasts this function and ends
// with Create, after a failure as well. The user must not be null.
int ActAs(KivClient& cluster, ApiCommonUserInfo* user, std::optional<ScopedIdentity>* identity) {
  identity->emplace(std::nullopt);  // it brings back whom the thread served before
  int err = apiCommonGetUserInfo(&cluster, user);
  if (!err) err = apiCommonSetThreadUser(&cluster, user);
  if (!err) return 0;
  // Adding a null pointer to a string is undefined, hence the fixed word for a missing name.
  const char* name = user->getUserName();
  return Fail(err, std::string("Unable to get user info for user ") + (name ? name : "(nil)"));
}

int CreateOrphan(KivClient& cluster, const Fid& parent, StringRef name, const SetattrMsg& owner,
                 const SkarelStreamDescriptor& desc, Fid* table) {
  TableAttr attr;
  *attr.mutable_skarelattr() = desc.skarelattr();
  attr.set_json(true);
  attr.set_isskareltable(true);
  attr.set_maxvalueszinmemindex(UINT32_MAX);
  if (desc.has_clientcompression()) attr.set_clientcompression(desc.clientcompression());
  std::vector<std::string> keys;
  // A default of 3 gives keys for the ids 0, 1 and 2; 0 or less still gives the one for id 0.
  // WhatIsWrong has put an upper bound on the loop.
  for (int id = 0; id < std::max(1, desc.skarelattr().defaultnumfeedspertopic()); ++id) {
    keys.push_back(SkarelKeyFormat::EncodeFeedId(id));
  }
  // These only point into keys, so they are made after the last push_back, which could move the
  // strings, and keys must live until the call returns.
  const std::vector<StringRef> splitKeys(keys.begin(), keys.end());
  return cluster.CreatePreSplitOrphanTable(name, parent, owner, &attr, nullptr, splitKeys, table);
}

int CreateFamilies(KivClient& cluster, const Fid& table, const SkarelStreamDescriptor& desc,
                   uint32_t creator) {
  const SkarelInternalDefaults& layout = skarelInternalDefaults();
  const std::pair<const std::string&, std::string> families[] = {
      {layout.cfmessages(), "the messages"},
      {layout.cftopicmeta(), "the topicmeta"},
      {layout.cfcursors(), "the cursors"},
      {layout.cffeedassigns(), "feedassigns"}};
  for (const auto& [name, inLog] : families) {
    ColumnFamilyAttr family;
    if (name == layout.cfmessages()) {
      if (desc.has_compressionalgo())
        family.mutable_schfamily()->set_compression(desc.compressionalgo());
      // Seconds become milliseconds: 86400 is sent as 86400000. The product can't overflow,
      // because IsValidStreamDesc has refused anything above kMaxTtlSeconds.
      if (desc.has_ttlsecs()) family.mutable_schfamily()->set_ttl(desc.ttlsecs() * 1000);
    } else {
      family.set_jsonfamilypath(name);
      family.mutable_schfamily()->set_compression(FCT_OFF);
    }
    // The rights travel in the request that makes the family, so it doesn't exist for a moment
    // without them.
    AddCfAces(name, &family, desc, creator);
    // Nobody else knows the table. A family that exists was made by a request whose answer was
    // lost.
    const int err = cluster.CreateColumnFamily(table, name, family);
    if (err && err != EEXIST) return Fail(err, "Failed to create " + inLog + " column family");
  }
  return 0;
}

int Build(KivClient& cluster, const Fid& parent, StringRef name,
          const SkarelStreamDescriptor& desc) {
  CredentialsMsg creator;
  SetattrMsg owner;
  owner.set_mode(kStreamMode);
  Fid table;
  // This must come first: creator.uid() is what stands in for absent permissions in both sorts of
  // ACEs below.
  int err = cluster.AddCredentials(&creator, nullptr, &owner);
  if (!err) err = CreateOrphan(cluster, parent, name, owner, desc, &table);
  if (err) return Fail(err, "Failed to create table");
  // CreateFamilies has traced its own failure, so the code goes back as it is.
  err = CreateFamilies(cluster, table, desc, creator.uid());
  if (err) return err;
  TableAces aces;
  AddTableAces(&aces, desc, creator.uid());
  uint64_t version;
  err = cluster.ModifyTableAttr(table, nullptr, &aces, false, SPOP_NONE, &version);
  if (err) return Fail(err, "failed to set table aces");
  err = cluster.DirConnectTable(parent, name, table);
  return err ? Fail(err, "Failed to do a DirConnect") : 0;
}

int Create(const SkarelClient& client, StringRef fullPath, const SkarelStreamDescriptor* desc,
           ApiCommonUserInfo* user) {
  const size_t slash = fullPath.rfind('/');
  // A StringRef may hold a zero byte, at which C code would take the path to end.
  if (slash == fullPath.npos || fullPath.find('\0') != fullPath.npos) {
    return Fail(EINVAL, "Invalid stream path");
  }
  const StringRef name = fullPath.substr(slash + 1);
  // A colon parts the stream from the topic, as in /s:t.
  if (name.find(':') != name.npos)
    return Fail(EINVAL, "Stream name cannot contain \":\" character");
  // This also rules out null, so Build may be given *desc.
  if (!IsValidStreamDesc(desc)) return Fail(EINVAL, "Stream descriptor is invalid");
  KivClient* cluster = SkarelClient::LookupOrAddCluster(fullPath);
  if (!cluster) return Fail(EINVAL, "Could not find kivclient for cluster");

  // Declared here so that it covers both lookups and the whole of Build; the thread gets its
  // former user back when Create returns.
  std::optional<ScopedIdentity> identity;
  int err = user ? ActAs(*cluster, user, &identity) : client.ActAsUser(*cluster, &identity);
  if (err) return err;
  const StringRef path = fullPath.substr(SkarelClient::GetIndexOfStreamPath(fullPath));
  Fid fid;
  // What had the name a moment ago may be gone, and so may the directory.
  const LookupOptions itself{.resolveLast = false, .skipCache = true};
  // A name that is taken ends the call with EEXIST; any error goes on to the parent's lookup,
  // which writes fid anew.
  if (cluster->LookupFid(path, &fid, nullptr, nullptr, itself) == 0) return EEXIST;
  // The slash is kept, so that the parent of /a is / and not an empty path; for /a/b it is /a/.
  err = cluster->LookupFid(path.substr(0, path.rfind('/') + 1), &fid, nullptr, nullptr,
                           {.skipCache = true});
  return err ? Fail(err, "Unable to lookup fid for parent path")
             : Build(*cluster, fid, name, *desc);
}

}  // namespace

int SkarelAdmin::CreateStream(StringRef streamName, const SkarelStreamDescriptor* streamDesc,
                              ApiCommonUserInfo* userInfo) const {
  const int err = Create(*this, streamName, streamDesc, userInfo);
  // The steps trace their reasons without the path; this adds it, and the number, for every
  // failure.
  if (err) {
    KTRACE(StreamsClient, Err, "CreateStream: Could not create stream %s due to error %d",
           PrintableName(streamName).c_str(), err);
  }
  return err;
}

}  // namespace kivo::fs
