// What the table server answers about tables, their schemas, tablets and replicas.
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {
namespace {

constexpr size_t kMaxReplicas = 64;  // and upstreams

// Serves a procedure about the table or tablet that a field of the request names, with the
// cluster's mutex held.
template <class Subject, class Request, class Reply>
void Serve(Tables* tables, int procedure, const FidMsg& (Request::*fid)() const, Access access,
           int (*function)(Tables&, Subject*, const Request&, Reply&)) {
  // Subject follows from the type of the function, Table or Tablet, and picks the matching Reach.
  // The handler outlives this call, so it captures the arguments by value.
  tables->cluster.on<Request, Reply>(
      kTableServers, procedure, [=](const Request& request, Reply& reply, Call& call) {
        // Held until the function returns, so the functions served this way find it locked and do
        // not take it. Create, Connect and ReplicaStats are registered without Serve and lock it
        // themselves.
        std::lock_guard lock(tables->cluster.mutex);
        Subject* subject;
        const int err = tables->Reach(call, (request.*fid)(), request.creds(), access, &subject);
        return err ? err : function(*tables, subject, request, reply);
      });
}

// Creates a table with its first tablet. With skipdirconnect the table gets no name yet: Craft
// adds the further tablets and Connect names the table at the end, so an end key for the first
// tablet is accepted only in that case. For example, a first tablet that ends at "m" is followed
// by a Craft from "m" to "" and then by Connect.
int Create(Tables& t, const TableCreateRequest& request, TableCreateResponse& reply, Call& call) {
  StandInCluster& c = t.cluster;
  std::lock_guard lock(c.mutex);
  Node* parent;
  if (const int err = c.Reach(call, request.parent(), kChanges, &parent)) return err;
  if (parent->attr->type() != FTDirectory) return ENOTDIR;
  if (!request.skipdirconnect()) {
    if (request.has_endkeyforinitialtablet()) return EINVAL;
    // All checks come before NewTable, so a refused request leaves no table behind.
    if (const int err = MayCreate(c, *parent, request.name(), request.creds())) return err;
  }
  Table* table = t.NewTable(*parent, request.tattr(), request.tableaces());
  table->users.emplace(TableCreateProc, request.creds().uid());
  Node* node = c.tree.Find(table->fid);
  if (request.isindextable()) node->attr->set_subtype(FSTKvIndexTable);
  Apply(request.sattr(), node);
  if (!request.skipdirconnect()) c.tree.Link(parent, request.name(), node);
  table->fid.Put(reply.mutable_child());
  t.NewTablet(table, "", request.endkeyforinitialtablet())->fid.Put(reply.mutable_tablet());
  return 0;
}

// A tablet must begin where the last one ends. A repeated request gets the same one.
int Craft(Tables& t, Table* table, const TabletCraftRequest& request, TabletCraftResponse& reply) {
  const Tablet* last = table->tablets.rbegin()->second.get();
  // Only the last tablet is recognized as a repeat. With tablets from "" to "g" and from "g" to
  // "m", a second request for "g" to "m" gets the existing one, while one for "" to "g" gets
  // EINVAL.
  if (last->start != request.startkey() || last->end != request.endkey()) {
    // An empty end on the last tablet means that the table is complete and takes no more; an empty
    // end in the request completes it.
    if (last->end.empty() || last->end != request.startkey()) return EINVAL;
    if (!request.endkey().empty() && request.endkey() <= request.startkey()) return EINVAL;
    last = t.NewTablet(table, request.startkey(), request.endkey());
  }
  last->fid.Put(reply.mutable_tablet());
  return 0;
}

int Connect(Tables& t, const DirConnectRequest& request, DirConnectResponse&, Call& call) {
  StandInCluster& c = t.cluster;
  std::lock_guard lock(c.mutex);
  Node* parent;
  Table* table;
  if (const int err = c.Reach(call, request.parent(), kChanges, &parent)) return err;
  if (const int err = t.Reach(call, request.child(), request.creds(), kChanges, &table)) return err;
  if (const int err = MayCreate(c, *parent, request.name(), request.creds())) return err;
  Node* node = c.tree.Find(table->fid);
  // The table must have no name yet, and its last tablet must be open-ended. Craft lets no gap
  // arise between tablets, so that one end shows that all keys are covered.
  if (node->attr->nlink() != 0 || !table->tablets.rbegin()->second->end.empty()) return EINVAL;
  c.tree.Link(parent, request.name(), node);
  return 0;
}

int Lookup(Tables&, Table* table, const TabletLookupRequest& request, TabletLookupResponse& reply) {
  // upper_bound finds the first tablet that starts after the key, so the one before it holds the
  // key; it exists because Create makes a tablet that starts at "". With tablets at "", "g" and
  // "p", the key "h" and numfids 5, the reply lists "g" and "p".
  auto next = std::prev(table->tablets.upper_bound(request.key()));
  // A count of 0 still asks for one tablet.
  for (uint32_t left = std::max(1u, request.numfids()); left > 0 && next != table->tablets.end();
       --left, ++next) {
    TabletDesc* desc = reply.add_desc();
    next->second->fid.Put(desc->mutable_fid());
    desc->set_startkey(next->first);
    desc->set_endkey(next->second->end);
  }
  reply.set_version(table->mapVersion);
  reply.set_numtotaltablets(table->tablets.size());
  return 0;
}

// Adds a tablet's rows and bytes.
void Count(Tablet* tablet, TableBasicStats* stats) {
  // Taken while the cluster's mutex is held, so the order is cluster first, then tablet.
  std::lock_guard lock(tablet->mutex);
  uint64_t bytes = 0;
  for (const auto& [key, row] : tablet->rows) {
    // A row's key counts once, but a column's name counts with each version: the key "k1" with a
    // column "a" of two 3-byte values makes 2 + 2 * (1 + 3) = 10 bytes.
    bytes += key.size();
    for (const auto& [id, family] : row) {
      bytes += family.block.size();
      for (const auto& [name, versions] : family.columns) {
        for (const auto& [time, value] : versions) bytes += name.size() + value.size();
      }
    }
  }
  // Adds to what is there, so the caller must start with empty stats and can sum over several
  // tablets.
  stats->set_numrows(stats->numrows() + tablet->rows.size());
  stats->set_size(stats->size() + bytes);
  stats->set_numtablets(stats->numtablets() + 1);
}

void Count(const Table& table, TableBasicStats* stats) {
  for (const auto& [start, tablet] : table.tablets) Count(tablet.get(), stats);
}

template <class Reply>
void ListFamilies(const Tables& t, const Schema& schema, bool aces, Reply& reply) {
  for (const auto& [id, family] : schema.families) {
    // The old list carries only the schfamily part, so it has no access expressions even when they
    // are asked for.
    if (t.lockedSettings().oldFamilyList) {
      *reply.add_sflist() = family.schfamily();
      continue;
    }
    ColumnFamilyAttr* listed = reply.add_cfattrlist();
    *listed = family;
    if (!aces) listed->clear_aces();
  }
}

int ScanFamilies(Tables& t, Table* table, const ColumnFamilyScanRequest& request,
                 ColumnFamilyScanResponse& reply) {
  const Schema& schema = *table->schema;
  reply.set_version(schema.version);
  reply.set_versionpri(schema.version);
  reply.set_tabletmapversion(table->mapVersion);
  reply.set_uuid(schema.uuid);
  *reply.mutable_attr() = schema.attr;
  if (request.wantaces()) *reply.mutable_tableaces() = schema.aces;
  if (request.wantbasicstats()) Count(*table, reply.mutable_tablebasicstats());
  ListFamilies(t, schema, request.wantaces(), reply);
  return 0;
}

int GetSchema(Tables& t, Table* table, const GetTableSchemaRequest& request,
              GetTableSchemaResponse& reply) {
  const Schema& schema = *table->schema;
  // Mode, owner, audit and parent belong to the table's node in the file tree, not to the schema.
  const AttrMsg& file = *t.cluster.tree.Find(table->fid)->attr;
  reply.set_version(schema.version);
  reply.set_uuid(schema.uuid);
  reply.set_mode(file.mode());
  reply.set_uid(file.uid());
  reply.set_gid(file.gid());
  reply.set_audit(file.audit());
  reply.set_wiresecurityenabled(file.wiresecurityenabled());
  reply.set_isindextable(file.subtype() == FSTKvIndexTable);
  *reply.mutable_parent() = file.parent();
  reply.set_dbstreamsv6supportenabled(t.lockedSettings().newStreamLayout);
  reply.set_dbstreamsv6dot1supportenabled(t.lockedSettings().newStreamLayout);
  // The families hold expressions, so they come with those, too.
  if (request.wantcfs() || request.wantaces()) ListFamilies(t, schema, request.wantaces(), reply);
  if (request.wantattr()) *reply.mutable_attr() = schema.attr;
  if (request.wantaces()) *reply.mutable_tableaces() = schema.aces;
  if (request.wantreplicas()) {
    reply.mutable_replicas()->Add(schema.replicas.begin(), schema.replicas.end());
  }
  if (request.wantupstreams()) {
    reply.mutable_upstreams()->Add(schema.upstreams.begin(), schema.upstreams.end());
  }
  return 0;
}

int GetOpenAttrs(Tables&, Table* table, const GetTableOpenAttrsRequest& request,
                 GetTableOpenAttrsResponse& reply) {
  if (request.wantbasicattrs()) {
    const TableAttr& attr = table->schema->attr;
    OpenBasicAttrs* basic = reply.mutable_basicattrs();
    basic->set_isjson(attr.json());
    basic->set_hassecondaryindex(attr.hassecondaryindex());
    basic->set_isskarel(attr.isskareltable());
    basic->set_isolt(attr.isolt());
  }
  if (request.wantbasicstats()) Count(*table, reply.mutable_basicstats());
  return 0;
}

// Each given expression replaces that of its kind.
void SetAces(const google::protobuf::RepeatedPtrField<AccessControlExpression>& given,
             google::protobuf::RepeatedPtrField<AccessControlExpression>* aces) {
  for (const AccessControlExpression& ace : given) {
    // Matching goes by access type alone, so kinds that are not given keep their expression, and
    // of two given for one kind the later wins.
    const auto old = std::find_if(aces->begin(), aces->end(), [&](const auto& other) {
      return other.accesstype() == ace.accesstype();
    });
    *(old == aces->end() ? aces->Add() : &*old) = ace;
  }
}

// Merges the settings of a table or family, whose policy tags change as `op` says.
template <class Settings>
void Change(const Settings& given, SecurityPolicyOperation op, Settings* settings) {
  // The tags are worked out apart because MergeFrom appends repeated fields and could neither
  // remove tags nor drop duplicates. From 1 and 2 with 2 and 3 given, SPOP_ADD makes 1, 2, 3,
  // SPOP_SET makes 2, 3 and SPOP_REMOVE leaves 1; SPOP_SET without tags clears them all.
  const auto& old = settings->securitypolicyidtags().ids();
  std::set<uint32_t> tags(old.begin(), old.end());
  if (op == SPOP_SET) tags.clear();
  for (const uint32_t tag : given.securitypolicyidtags().ids()) {
    if (op == SPOP_REMOVE) tags.erase(tag);
    if (op == SPOP_ADD || op == SPOP_SET) tags.insert(tag);
  }
  settings->MergeFrom(given);
  settings->clear_securitypolicyidtags();
  for (const uint32_t tag : tags) settings->mutable_securitypolicyidtags()->add_ids(tag);
}

int ModifyAttr(Tables&, Table* table, const AttrModifyRequest& request, AttrModifyResponse& reply) {
  const int err = Revise(table, [&](Schema& schema) {
    // A table cannot change whether it is JSON, but naming the value it already has is accepted.
    // This check and the next stand before the first change to the schema.
    if (request.attr().has_json() && request.attr().json() != schema.attr.json()) return EOPNOTSUPP;
    // The caller may state the bucket info it expects. If its serialized form differs from the
    // table's, the caller is told to retry and nothing is changed.
    if (request.has_verifys3bucketvninfo() &&
        request.verifys3bucketvninfo().SerializeAsString() !=
            schema.attr.s3bucketvninfo().SerializeAsString()) {
      return static_cast<int>(BraskErrRetryS3BucketVnOp);
    }
    Change(request.attr(), request.securitypolicytagop(), &schema.attr);
    SetAces(request.tableaces().aces(), schema.aces.mutable_aces());
    SetAces(request.tableaces().defaultcolumnfamilyaces(),
            schema.aces.mutable_defaultcolumnfamilyaces());
    if (request.genuuid()) schema.uuid = NewUuid();
    return 0;
  });
  if (!err) reply.set_vn(table->schema->version);
  return err;
}

int CreateFamily(Tables&, Table* table, const ColumnFamilyCreateRequest& request,
                 ColumnFamilyCreateResponse&) {
  ColumnFamilyAttr family = request.cfattr();
  // The family may come inside cfattr or by itself; the one in cfattr wins.
  if (!family.has_schfamily()) *family.mutable_schfamily() = request.schfamily();
  return Revise(table, [&](Schema& schema) { return AddFamily(&schema, family); });
}

int ModifyFamily(Tables&, Table* table, const ColumnFamilyModifyRequest& request,
                 ColumnFamilyModifyResponse&) {
  return Revise(table, [&](Schema& schema) {
    const int id = schema.FamilyId(request.cfname());
    if (id == 0) return ENOENT;
    // The request may repeat the family's own name but not take that of another.
    const int namesake = schema.FamilyId(request.schfamily().name());
    if (namesake != 0 && namesake != id) return EEXIST;
    ColumnFamilyAttr& family = schema.families[id];
    Change(request.schfamily(), request.securitypolicytagop(), family.mutable_schfamily());
    // The merge may have brought an id from the request, but the family's id must stay equal to
    // its key in the map.
    family.mutable_schfamily()->set_id(id);
    SetAces(request.cfattr().aces(), family.mutable_aces());
    // Column attributes are replaced as a whole, not merged, and an empty list leaves them as they
    // are.
    if (!request.cfattr().columnattr().empty()) {
      *family.mutable_columnattr() = request.cfattr().columnattr();
    }
    return 0;
  });
}

int DeleteFamily(Tables&, Table* table, const ColumnFamilyDeleteRequest& request,
                 ColumnFamilyDeleteResponse&) {
  return Revise(table, [&](Schema& schema) {
    return schema.families.erase(schema.FamilyId(request.cfname())) ? 0 : ENOENT;
  });
}

// What names a replica or an upstream in its list.
std::string NameOf(const TableUpstreamDesc& desc) {
  return desc.clustername() + '\n' + desc.tablepath();
}
std::string NameOf(const TableReplicaDesc& desc) {
  // An index goes by its own name, wherever its table lies. Other replicas also differ by topic,
  // so one table may have two replicas with the same path but different topics.
  if (!desc.siinfo().indexname().empty()) return desc.siinfo().indexname();
  return desc.clustername() + '\n' + desc.tablepath() + '\n' + desc.topicname();
}

template <class Desc>
int Add(Schema* schema, std::vector<Desc>* list, const Desc& desc) {
  for (const Desc& other : *list) {
    if (NameOf(other) == NameOf(desc)) return EEXIST;
  }
  // With 64 entries in the list the next one is refused; replicas and upstreams are counted apart.
  if (list->size() >= kMaxReplicas) return E2BIG;
  // Replicas and upstreams draw on one counter, which Remove does not turn back, so an index is
  // not given out twice: after replica 1 and upstream 2 the next replica gets 3, even if the first
  // is gone. An index in the request is overwritten.
  list->emplace_back(desc).set_idx(++schema->lastIndex);
  return 0;
}

template <class Desc>
int Remove(std::vector<Desc>* list, const Desc& desc) {
  const auto same = [&](const Desc& other) { return NameOf(other) == NameOf(desc); };
  return std::erase_if(*list, same) ? 0 : ENOENT;
}

// Revises the list of replicas, and the attributes that tell of it.
int ReviseReplicas(Table* table, const std::function<int(Schema&)>& change) {
  return Revise(table, [&](Schema& schema) {
    const int err = change(schema);
    // Counted anew after each change, so the two flags follow the list: one index and two other
    // replicas set both, while one index alone sets only hassecondaryindex.
    const auto indexes = std::count_if(schema.replicas.begin(), schema.replicas.end(),
                                       [](const auto& replica) { return replica.has_siinfo(); });
    schema.attr.set_hassecondaryindex(indexes > 0);
    schema.attr.set_hasreplication(indexes < std::ssize(schema.replicas));
    return err;
  });
}

int AddReplica(Tables& t, Table* table, const TableReplicaAddRequest& request,
               TableReplicaAddResponse& reply) {
  // The reply starts as a copy of the configured one, so the schema version has to be set after
  // it.
  reply = t.lockedSettings().replicaAdded;
  const int err = ReviseReplicas(
      table, [&](Schema& schema) { return Add(&schema, &schema.replicas, request.desc()); });
  if (!err) reply.set_schemavn(table->schema->version);
  return err;
}

int EditReplica(Tables&, Table* table, const TableReplicaEditRequest& request,
                TableReplicaEditResponse& reply) {
  const int err = ReviseReplicas(table, [&](Schema& schema) {
    for (TableReplicaDesc& replica : schema.replicas) {
      if (replica.clustername() != request.replicaclustername() ||
          replica.tablepath() != request.replicatablepath() ||
          replica.topicname() != request.replicatopicname()) {
        continue;
      }
      // MergeFrom would append to the old qualifiers: with a and b stored and c given, the result
      // must be c, not a, b, c. With allowallcfs and no new qualifiers, none are left.
      if (request.allowallcfs() || !request.replica().qualifiers().empty()) {
        replica.clear_qualifiers();
      }
      // The number that Add gave must survive whatever index the request carries.
      const uint32_t index = replica.idx();
      replica.MergeFrom(request.replica());
      replica.set_idx(index);
      return 0;
    }
    return ENOENT;
  });
  if (!err) reply.set_schemavn(table->schema->version);
  return err;
}

int RemoveReplica(Tables&, Table* table, const TableReplicaRemoveRequest& request,
                  TableReplicaRemoveResponse&) {
  return ReviseReplicas(table,
                        [&](Schema& schema) { return Remove(&schema.replicas, request.desc()); });
}

int ListReplicas(Tables& t, Table* table, const TableReplicaListRequest& request,
                 TableReplicaListResponse& reply) {
  for (const TableReplicaDesc& replica : table->schema->replicas) {
    // A call lists either the indexes or the other replicas, not both.
    if (replica.has_siinfo() == request.getsindexes()) *reply.add_replicas() = replica;
  }
  const auto& statuses = t.lockedSettings().replicaStatuses;
  if (request.wantstats()) reply.mutable_replicastatus()->Add(statuses.begin(), statuses.end());
  return 0;
}

int ReplicaStats(Tables& t, const TableReplicaStatsRequest& request,
                 TableReplicaStatsResponse& reply, Call& call) {
  std::lock_guard lock(t.cluster.mutex);
  // The request names a cid and no table, so Serve cannot look up its subject and the access check
  // is made here.
  if (const int err = t.cluster.Reach(call, request.cid(), kChanges)) return err;
  const auto& activity = t.lockedSettings().activity;
  if (activity.contains(request.cid())) *reply.mutable_treport() = activity.at(request.cid());
  return 0;
}

int AddUpstream(Tables&, Table* table, const TableUpstreamAddRequest& request,
                TableUpstreamAddResponse& reply) {
  // Revise is enough here, since upstreams have no part in the flags that ReviseReplicas keeps.
  const int err = Revise(
      table, [&](Schema& schema) { return Add(&schema, &schema.upstreams, request.desc()); });
  if (!err) reply.set_schemavn(table->schema->version);
  return err;
}

int RemoveUpstream(Tables&, Table* table, const TableUpstreamRemoveRequest& request,
                   TableUpstreamRemoveResponse&) {
  return Revise(table, [&](Schema& schema) { return Remove(&schema.upstreams, request.desc()); });
}

int ListUpstreams(Tables&, Table* table, const TableUpstreamListRequest&,
                  TableUpstreamListResponse& reply) {
  reply.mutable_upstreams()->Add(table->schema->upstreams.begin(), table->schema->upstreams.end());
  return 0;
}

int Split(Tables& t, Tablet* tablet, const TabletSplitRequest& request,
          TabletSplitResponse& reply) {
  // With a key given, a failed split is a plain EINVAL. Without one the split point is left to
  // Tables, and a failure sets regiontoosmall as well.
  if (request.has_splitkey()) return t.Split(tablet, request.splitkey()) ? 0 : EINVAL;
  reply.set_regiontoosmall(!t.Split(tablet));
  return reply.regiontoosmall() ? EINVAL : 0;
}

int Merge(Tables& t, Tablet* tablet, const TabletMergeRequest&, TabletMergeResponse&) {
  return t.Merge(tablet) ? 0 : EINVAL;
}

// Succeeds without doing any work once Serve has found the tablet and checked access.
int Compact(Tables&, Tablet*, const TabletCompactRequest&, TabletCompactResponse&) { return 0; }

int Stat(Tables&, Tablet* tablet, const TabletStatRequest&, TabletStatResponse& reply) {
  TableBasicStats stats;
  Count(tablet, &stats);
  SpaceUsage* usage = reply.mutable_usage();
  usage->set_numrows(stats.numrows());
  // Rounds up to full pages: 0 bytes take 0 blocks, 1 byte takes 1, and kPageSize + 1 bytes take
  // 2.
  usage->set_numlogicalblocks((stats.size() + kPageSize - 1) / kPageSize);
  usage->set_numphysicalblocks(usage->numlogicalblocks());
  return 0;
}

int Refresh(Tables&, Tablet* tablet, const SchemaRefreshRequest& request, SchemaRefreshResponse&) {
  std::lock_guard lock(tablet->mutex);
  tablet->refreshedTo = request.vn();
  return 0;
}

int PartitionSplits(Tables& t, Tablet* tablet, const GetPartitionSplitsRequest&,
                    GetPartitionSplitsResponse& reply) {
  reply.add_startkeys(tablet->start);
  for (const std::string& key : t.lockedSettings().partitionKeys) {
    // The tablet's own start is already in the list, and keys outside the tablet are left out: a
    // tablet from "g" to "p" with the configured keys "g", "k" and "z" answers "g" and "k".
    if (key != tablet->start && tablet->Holds(key)) reply.add_startkeys(key);
  }
  return 0;
}

int ReplicationTime(Tables& t, Tablet* tablet, const TabletBucketReplTimeRequest& request,
                    TabletBucketReplTimeResponse& reply) {
  // An open-ended tablet takes any end. Otherwise the request must name one that is not past the
  // tablet's: in a tablet from "g" to "p" an end of "p" passes, and an empty one gives ERANGE.
  const bool endsInside =
      tablet->end.empty() || (!request.endkey().empty() && request.endkey() <= tablet->end);
  if (!tablet->Holds(request.startkey()) || !endsInside) return ERANGE;
  reply = t.lockedSettings().replicated;
  return 0;
}

int Gateways(Tables& t, const GatewayLookupRequest&, GatewayLookupResponse& reply, Call&) {
  // The mutex is not held here, hence settings() and not the lockedSettings() of the functions
  // that run under it.
  reply = t.settings()->gateways;
  return 0;
}

}  // namespace

void ServeTableAdmin(Tables* t) {
  t->on(kTableServers, TableCreateProc, Create);
  t->on(kFileServers, DirConnectProc, Connect);
  t->on(kTableServers, TableReplicaStatsProc, ReplicaStats);
  t->on(kTableServers, GatewayLookupProc, Gateways);
  Serve(t, TabletCraftProc, &TabletCraftRequest::table, kChanges, Craft);
  Serve(t, TabletLookupProc, &TabletLookupRequest::table, kReads, Lookup);
  Serve(t, GetTableSchemaProc, &GetTableSchemaRequest::table, kReads, GetSchema);
  Serve(t, GetTableOpenAttrsProc, &GetTableOpenAttrsRequest::table, kReads, GetOpenAttrs);
  Serve(t, AttrModifyProc, &AttrModifyRequest::table, kChanges, ModifyAttr);
  Serve(t, ColumnFamilyScanProc, &ColumnFamilyScanRequest::table, kReads, ScanFamilies);
  Serve(t, ColumnFamilyCreateProc, &ColumnFamilyCreateRequest::table, kChanges, CreateFamily);
  Serve(t, ColumnFamilyModifyProc, &ColumnFamilyModifyRequest::table, kChanges, ModifyFamily);
  Serve(t, ColumnFamilyDeleteProc, &ColumnFamilyDeleteRequest::table, kChanges, DeleteFamily);
  Serve(t, TableReplicaAddProc, &TableReplicaAddRequest::tablefid, kChanges, AddReplica);
  // Answered like a plain add; no rows are copied.
  Serve(t, TableReplicaAddWithCopyProc, &TableReplicaAddRequest::tablefid, kChanges, AddReplica);
  Serve(t, TableReplicaEditProc, &TableReplicaEditRequest::tablefid, kChanges, EditReplica);
  Serve(t, TableReplicaRemoveProc, &TableReplicaRemoveRequest::tablefid, kChanges, RemoveReplica);
  Serve(t, TableReplicaListProc, &TableReplicaListRequest::tablefid, kReads, ListReplicas);
  Serve(t, TableUpstreamAddProc, &TableUpstreamAddRequest::tablefid, kChanges, AddUpstream);
  Serve(t, TableUpstreamRemoveProc, &TableUpstreamRemoveRequest::tablefid, kChanges,
        RemoveUpstream);
  Serve(t, TableUpstreamListProc, &TableUpstreamListRequest::tablefid, kReads, ListUpstreams);
  Serve(t, TabletSplitProc, &TabletSplitRequest::tablet, kChanges, Split);
  Serve(t, TabletMergeProc, &TabletMergeRequest::tablet, kChanges, Merge);
  Serve(t, TabletCompactProc, &TabletCompactRequest::tablet, kChanges, Compact);
  Serve(t, TabletStatProc, &TabletStatRequest::tablet, kReads, Stat);
  Serve(t, SchemaRefreshProc, &SchemaRefreshRequest::tablet, kChanges, Refresh);
  Serve(t, GetPartitionSplitsProc, &GetPartitionSplitsRequest::tablet, kReads, PartitionSplits);
  Serve(t, TabletBucketReplTimeRequestProc, &TabletBucketReplTimeRequest::tabletfid, kReads,
        ReplicationTime);
}

}  // namespace kivo::fs::standin
