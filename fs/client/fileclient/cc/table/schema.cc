/*
 * Keeps the cached schema of a table up to date and answers questions about it. A refresh lists
 * the column families first and fetches the attributes only when the listing is newer than the
 * cache, then builds a new TableSchema and swaps it in under the mutex of TableState. Readers take
 * a reference to the current schema under that mutex and read it without a lock, while a few flags
 * and versions are copied into TableState for reading with no lock at all. Calls that learn their
 * schema is old share one background refresh and wait for it for a limited time.
 */
#include "fs/client/fileclient/cc/table/schema.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// A table has 64 families at most, as a rule one or two.
template <class Matches>
const SchemaFamily* FindLast(const std::vector<SchemaFamily>& families, Matches matches) {
  // The search runs from the back, so with ids 3, 5, 3 it finds the second 3. The result points
  // into the vector and holds only as long as the schema does.
  const auto found = std::find_if(families.rbegin(), families.rend(), matches);
  return found == families.rend() ? nullptr : &*found;
}

// The reference may point into the schema, so the caller's SchemaRef has to outlive its use.
const TableAttr& AttrOf(const SchemaRef& schema) {
  return schema->attr ? *schema->attr : TableAttr::default_instance();
}

bool IsNewer(const ColumnFamilyScanResponse& listing, const TableSchema& cached) {
  // Without the check of loaded, a first listing of version 0 would not count as newer than an
  // empty schema, whose version is 0 too.
  return !cached.loaded || cached.version < listing.version();
}

// Returns whether the listing is of a newer schema, for which the attributes are needed.
bool TakeListing(TableState& state, const ColumnFamilyScanResponse& listing) {
  state.schemaVersionPri = listing.versionpri();
  std::lock_guard lock(state.mutex);
  // A listing without a map version drops the cached map as well. A map of version 4 survives a
  // listing that says 4 and goes with one that says 5.
  if (state.tabletMap &&
      (!listing.has_tabletmapversion() || state.tabletMap->version < listing.tabletmapversion())) {
    state.tabletMap.reset();
  }
  // Statistics are taken even when the schema is not newer; a listing without them leaves the old
  // ones.
  if (listing.has_tablebasicstats()) state.stats = listing.tablebasicstats();
  return IsNewer(listing, *state.schema);
}

void Rebuild(TableState& state, const ColumnFamilyScanResponse& listing, const TableAttr& attr) {
  std::lock_guard lock(state.mutex);
  // The mutex was free while the attributes were fetched, so another refresh may have published
  // this version or a later one meanwhile.
  if (!IsNewer(listing, *state.schema)) return;
  // Readers may still hold the old schema, so a new object is filled. The old attributes go in
  // first for SetAttr to carry fields over, and SetFamilies comes last because it reads attr.
  auto schema = std::make_shared<TableSchema>();
  schema->attr = state.schema->attr;
  schema->SetAttr(attr);
  schema->SetFamilies(listing);
  state.Publish(std::move(schema));
  state.DropIndexes();
}

}  // namespace

void TableSchema::SetAttr(const TableAttr& newer) {
  const std::optional<TableAttr> old = std::exchange(attr, newer);
  if (!old) return;
  // Presence decides, not the value: an old time of 900 stays when the newer attributes have none,
  // but gives way to one explicitly set to 0.
  if (!newer.has_preparefordeletetimestamp() && old->has_preparefordeletetimestamp()) {
    attr->set_preparefordeletetimestamp(old->preparefordeletetimestamp());
  }
  if (!newer.has_s3bucketvninfo() && old->has_s3bucketvninfo()) {
    *attr->mutable_s3bucketvninfo() = old->s3bucketvninfo();
  }
}

// Needs attr to be set and the lists to be empty, since it dereferences the one and appends to the
// others.
void TableSchema::SetFamilies(const ColumnFamilyScanResponse& listing) {
  loaded = true;
  version = listing.version();
  serialized = listing.SerializeAsString();
  for (const ColumnFamilyAttr& family : listing.cfattrlist()) {
    families.push_back(family.schfamily());
    if (!attr->json()) continue;
    // If an id comes twice, the later path replaces the earlier one here, while jsonPathToId leads
    // from both paths to the id.
    cfIdToJsonPath[family.schfamily().id()] = family.jsonfamilypath();
    jsonPathToId[family.jsonfamilypath()] = family.schfamily().id();
  }
  for (const auto& [id, path] : cfIdToJsonPath) sortedCFIds.push_back(id);
  if (!attr->clientcompression()) return;
  // FindFamily cannot return null here, as these ids were all taken from families. The types line
  // up with sortedCFIds by index.
  for (const int id : sortedCFIds) clientCompressionTypes.push_back(FindFamily(id)->compression());
}

const SchemaFamily* TableSchema::FindFamily(StringRef name) const {
  return FindLast(families, [&](const SchemaFamily& family) { return family.name() == name; });
}

const SchemaFamily* TableSchema::FindFamily(int id) const {
  return FindLast(families, [&](const SchemaFamily& family) { return family.id() == id; });
}

// Rebuild and setTableAttr call this with the mutex held. The schema is moved in first because
// attr then refers into it.
void TableState::Publish(SchemaRef newer) {
  schema = std::move(newer);
  const TableAttr& attr = AttrOf(schema);
  json = attr.json();
  skarel = attr.isskareltable();
  wireEncryptionFromPolicies = attr.wiresecurityenabledfrompolicies();
  schemaVersion = schema->version;
}

// ---- Refreshing

Task<int> ops::UpdateSchema(Op& op, Inode& table) {
  TableState& state = table.tableState();
  const Fid fid = table.primaryFid_;
  ColumnFamilyScanResponse listing;
  if (int err = co_await ListColumnFamily(op, fid, false, true, &listing)) {
    KTRACE(Client, Err,
           "Failed to get recent schema for table %s, fid = %s, schemaVersion = %lu, error = %d",
           table.name().c_str(), fid.Text().c_str(), table.schemaVersion(), err);
    // Other errors leave the cached schema as it is.
    if (err == ESTALE) state.ExpireSchema();
    co_return err;
  }
  // An unchanged schema thus costs one request. If the second one fails, the cached version stays
  // old, so the next listing still counts as newer.
  if (TakeListing(state, listing)) {
    GetTableSchemaResponse told;
    if (int err = co_await GetTableAttr(op, fid, false, false, &told)) {
      KTRACE(Client, Err, "Failed to fetch table attributes for table %s, error = %d",
             fid.Text().c_str(), err);
      co_return err;
    }
    Rebuild(state, listing, told.attr());
  }
  // Also set when nothing was newer, which restarts the age that needsSchemaRefresh checks. A
  // failed refresh leaves the old time, so the next check asks again.
  state.lastSchemaUpdateTime = NowMillis();
  co_return 0;
}

int TableInode::UpdateSchema() {
  Op op(inode().client());
  return op.Wait(ops::UpdateSchema(op, inode()));
}

// What the calls wait for whose replies have said that the schema is old.
struct SchemaWait {
  // Both the timer and the finished refresh call this, in either order; the second call changes
  // nothing.
  void End() {
    std::lock_guard lock(mutex);
    isOver = true;
    over.NotifyAll();
  }

  std::mutex mutex;  // guards the next two
  Condition over;
  bool isOver = false;

  // For the first second, which ends the wait in any case.
  std::shared_ptr<SchemaWait> self;
  // Part of the object itself, so self has to keep the object alive until the timed call has run,
  // even if the refresh and its waiters are long done.
  GlobalDispatchWA timer;
};

static void LimitSchemaWait(void* wait, int) {
  const auto end = [](void* wait, int) {
    // Moving self out breaks the cycle of the object owning itself, and the local reference keeps
    // it alive until End() has returned.
    const std::shared_ptr<SchemaWait> self = std::move(static_cast<SchemaWait*>(wait)->self);
    self->End();
  };
  GlobalDispatch::AddTimed(1000, end, wait, 0, &static_cast<SchemaWait*>(wait)->timer);
}

static Task<int> UpdateAwaited(Op& op, InodeRef table) {
  const int err = co_await ops::UpdateSchema(op, *table);
  TableState& state = table->tableState();
  std::unique_lock lock(state.mutex);
  // Leaves schemaWait null, so a later reply about an old schema starts a new refresh. A failed
  // refresh gets here as well and releases its waiters.
  const std::shared_ptr<SchemaWait> wait = std::move(state.schemaWait);
  lock.unlock();
  wait->End();
  co_return err;
}

// Starts the refresh, unless one is under way.
static std::shared_ptr<SchemaWait> StartUpdate(const Op& asker, Inode& table) {
  TableState& state = table.tableState();
  std::unique_lock lock(state.mutex);
  // The timer does not clear schemaWait. If a refresh takes three seconds, a call coming in the
  // third gets a wait that is already over and goes on at once.
  if (state.schemaWait) return state.schemaWait;
  const auto wait = std::make_shared<SchemaWait>();
  state.schemaWait = wait;
  lock.unlock();
  const uint32_t queue = QueueOf(table.primaryFid_);
  // Has to precede the dispatch, which passes a bare pointer and may run at once on another
  // thread.
  wait->self = wait;
  GlobalDispatch::ExecuteAt(0, queue, &LimitSchemaWait, wait.get(), 0, &wait->timer);
  // The refresh may outlast the call that asked for it, so it has an Op of its own, which
  // Op::Delete frees at the end.
  Op* op = new Op;
  op->Enter(asker);
  op->Start(queue, UpdateAwaited(*op, InodeRef::Of(table)), &Op::Delete, op,
            {.asIfWaiting = true, .stop = &asker.client().closeInProgress});
  return wait;
}

// Returns 0 whether the refresh succeeded, failed, ran out of time or the wait was stopped, so the
// caller cannot count on a newer schema.
Task<int> ops::RefreshOldSchema(Op& op, Inode& table) {
  const std::shared_ptr<SchemaWait> wait = StartUpdate(op, table);
  std::unique_lock lock(wait->mutex);
  int stopped = 0;
  while (!wait->isOver && stopped == 0) {
    stopped = co_await WaitUnlessStopped(op, wait->over, lock);
  }
  co_return 0;
}

bool TableInode::needsSchemaRefresh() const {
  // Read before the clock: a refresh finishing in between could otherwise store a time later than
  // now, and the difference would wrap.
  const uint64_t updated = lastSchemaUpdateTime();
  // Also when the clock has gone back: the difference is then a huge one.
  return !schemaLoaded() || skarel() || NowMillis() - updated > TABLE_SCHEMA_TTL_MILLIS();
}

int TableInode::UseCachedOrGetSchema(bool forceRefresh) {
  return forceRefresh || needsSchemaRefresh() ? UpdateSchema() : 0;
}

void TableInode::setTableAttr(const TableAttr& attr) {
  TableState& state = tableState();
  std::lock_guard lock(state.mutex);
  const std::optional<TableAttr>& known = state.schema->attr;
  // Equal attributes keep the current object, which spares a copy of the whole schema.
  if (known && known->SerializePartialAsString() == attr.SerializePartialAsString()) return;
  // Families, version and loaded are copied unchanged, so attributes that arrive before any
  // listing do not make the schema count as loaded.
  auto schema = std::make_shared<TableSchema>(*state.schema);
  schema->SetAttr(attr);
  state.Publish(std::move(schema));
}

void TableInode::UpdateTableStats(const TableBasicStats& stats) {
  std::lock_guard lock(tableState().mutex);
  tableState().stats = stats;
}

// ---- Reading

SchemaRef TableInode::schema() const {
  std::lock_guard lock(tableState().mutex);
  return tableState().schema;
}

bool TableInode::json() const { return tableState().json; }
bool TableInode::skarel() const { return tableState().skarel; }
bool TableInode::getWireEncryptionFromPolicies() const {
  return tableState().wireEncryptionFromPolicies;
}
uint64_t TableInode::schemaVersion() const { return tableState().schemaVersion; }
uint64_t TableInode::schemaVersionPri() const { return tableState().schemaVersionPri; }
uint64_t TableInode::lastSchemaUpdateTime() const { return tableState().lastSchemaUpdateTime; }

bool TableInode::schemaLoaded() const { return schema()->loaded; }
// The temporary SchemaRef lives to the end of the full expression, which keeps the reference from
// AttrOf valid.
bool TableInode::isOLT() const { return AttrOf(schema()).isolt(); }
bool TableInode::hasSecondaryIndex() const { return AttrOf(schema()).hassecondaryindex(); }
bool TableInode::clientCompression() const { return AttrOf(schema()).clientcompression(); }
uint32_t TableInode::getNumCF() const { return schema()->families.size(); }
bool TableInode::isIndexTable() const {
  return inode().fattr(&KivClntFileAttr::filesubType) == FSTKvIndexTable;
}

bool TableInode::getTableBasicAttrs(OpenBasicAttrs* attrs) const {
  // One reference for all four values, so they come from the same schema even if another is
  // published meanwhile.
  const SchemaRef known = schema();
  if (!known->attr) return false;
  attrs->set_isjson(known->attr->json());
  attrs->set_hassecondaryindex(known->attr->hassecondaryindex());
  attrs->set_isskarel(known->attr->isskareltable());
  attrs->set_isolt(known->attr->isolt());
  return true;
}

void TableInode::FillObjectStoreTableAttrs(ObjectStoreTableAttrs* attrs) const {
  const SchemaRef known = schema();
  const TableAttr& attr = AttrOf(known);
  attrs->set_schemavn(known->version);
  attrs->set_isolt(attr.isolt());
  if (attr.has_s3bucketvninfo()) *attrs->mutable_s3bucketvninfo() = attr.s3bucketvninfo();
  // A time of 0 counts as not set and is left out.
  if (const int64_t time = attr.preparefordeletetimestamp()) {
    attrs->set_preparefordeletetimestamp(time);
  }
}

void TableInode::getStats(TableBasicStats* stats) const {
  std::lock_guard lock(tableState().mutex);
  *stats = tableState().stats;
}

int TableInode::GetFamilyId(StringRef name, int* id) {
  *id = 0;
  SchemaRef known = schema();
  // The family may be newer than the cache, so a miss costs one refresh and a second look. If the
  // refresh fails, the result is still ENOENT, not its error.
  if (!known->FindFamily(name) && UpdateSchema() == 0) known = schema();
  const SchemaFamily* family = known->FindFamily(name);
  if (!family) return ENOENT;
  *id = family->id();
  return 0;
}

std::optional<std::string> TableInode::GetFamilyName(int id) {
  SchemaRef known = schema();
  if (!known->FindFamily(id) && UpdateSchema() == 0) known = schema();
  const SchemaFamily* family = known->FindFamily(id);
  if (!family) return std::nullopt;
  return family->name();
}

// Unlike GetFamilyName, looks only in the cache and does not refresh on a miss.
int TableInode::GetSchemaFamily(uint32_t id, SchemaFamily* family) const {
  const SchemaRef known = schema();
  const SchemaFamily* found = known->FindFamily(static_cast<int>(id));
  if (!found) return ENOENT;
  *family = *found;
  return 0;
}

std::vector<uint32_t> TableInode::GetSchemaFamilyIds() const {
  const SchemaRef known = schema();
  std::vector<uint32_t> ids;
  for (const SchemaFamily& family : known->families) ids.push_back(family.id());
  return ids;
}

std::string TableInode::GetSerializedSchemaBytesIfNewer(uint64_t version) const {
  const SchemaRef known = schema();
  // With version 9 cached, a caller that has 7 gets the bytes and one that has 9 gets an empty
  // string.
  return version < known->version ? known->serialized : "";
}

std::string TableInode::GetSerializedSchemaBytes(bool useCached) {
  (void)UseCachedOrGetSchema(!useCached);  // an old schema serves better than none
  return schema()->serialized;
}

}  // namespace kivo::fs
