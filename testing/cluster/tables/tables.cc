#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {
namespace {

constexpr size_t kMaxFamilies = 64;

template <class Map>
auto& Pick(Map& map, std::mt19937& random) {
  // The map must not be empty, as the remainder needs a divisor; Stir checks that first.
  return std::next(map.begin(), random() % map.size())->second;
}

}  // namespace

int64_t TableSettings::Now() const {
  using namespace std::chrono;
  return clock ? clock()
               : duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

// 0 means that no family has the name, which is how AddFamily tells a new name from a taken one.
int Schema::FamilyId(std::string_view name) const {
  for (const auto& [id, family] : families) {
    if (family.schfamily().name() == name) return id;
  }
  return 0;
}

// Works on a copy, so a change that fails half way leaves the table's schema and version as they
// were. Visits that share the old schema keep it alive.
int Revise(Table* table, const std::function<int(Schema&)>& change) {
  auto schema = std::make_shared<Schema>(*table->schema);
  if (const int err = change(*schema)) return err;
  ++schema->version;
  table->schema = std::move(schema);
  return 0;
}

// Refusals come before the counter moves, so they use up no id. Ids come from lastFamily and not
// from the size of the map: the id of a deleted family is not given out again, and cells still
// stored under it stay hidden from reads.
int AddFamily(Schema* schema, ColumnFamilyAttr family) {
  SchemaFamily* settings = family.mutable_schfamily();
  if (settings->name().empty()) return EINVAL;
  if (schema->FamilyId(settings->name()) != 0) return EEXIST;
  if (schema->families.size() >= kMaxFamilies) return E2BIG;
  settings->set_id(++schema->lastFamily);
  if (!settings->has_maxversions()) settings->set_maxversions(1);
  schema->families[schema->lastFamily] = std::move(family);
  return 0;
}

// 16 raw bytes, not text. Each call seeds a generator of its own with the next number, so
// concurrent calls share only the atomic.
std::string NewUuid() {
  static std::atomic<uint32_t> next = std::random_device()();
  std::mt19937 random(next++);
  std::string uuid(16, '\0');
  for (char& byte : uuid) byte = static_cast<char>(random());
  return uuid;
}

Tables::Tables(StandInCluster* cluster) : cluster(*cluster) {
  ServeRows(this);
  ServeImports(this);
  ServeTableAdmin(this);
}

// The parent directory must exist. A table already at the path is replaced.
Fid Tables::AddTable(const std::string& path, const Options& options) {
  std::lock_guard lock(cluster.mutex);
  const size_t slash = path.rfind('/');
  Node* parent = cluster.Walk(path.substr(0, slash));
  const std::string name = path.substr(slash + 1);
  if (cluster.tree.Child(*parent, name)) cluster.tree.Remove(cluster.tree.Unlink(parent, name));
  Table* table = NewTable(*parent, options.attr, {});
  Node* node = cluster.tree.Find(table->fid);
  node->attr->set_wiresecurityenabled(options.wireSecure);
  cluster.tree.Link(parent, name, node);
  std::string start;
  // Each tablet starts where the one before ended, so the splits must ascend: g and p give the
  // ranges up to g, g to p, and p onwards. An empty end means no bound.
  for (const std::string& split : options.splits) start = NewTablet(table, start, split)->end;
  NewTablet(table, start, "");
  for (const std::string& text : options.families) {
    // "cf=a.b" makes a family cf with the JSON path a.b. Without the sign, the whole text is the
    // name.
    const size_t equals = text.find('=');
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_name(text.substr(0, equals));
    family.mutable_schfamily()->set_maxversions(options.maxVersions);
    if (equals != text.npos) family.set_jsonfamilypath(text.substr(equals + 1));
    if (Revise(table, [&](Schema& schema) { return AddFamily(&schema, family); })) abort();
  }
  return table->fid;
}

Fid Tables::Find(const std::string& path) {
  std::lock_guard lock(cluster.mutex);
  const Node* node = cluster.Walk(path);
  return node && tables_.contains(node->fid) ? node->fid : Fid();
}

void Tables::Configure(const std::function<void(TableSettings&)>& change) {
  std::lock_guard lock(cluster.mutex);
  auto settings = std::make_shared<TableSettings>(*settings_);
  change(*settings);
  settings_ = std::move(settings);
}

std::shared_ptr<const TableSettings> Tables::settings() {
  std::lock_guard lock(cluster.mutex);
  return settings_;
}

void Tables::ChangeSchema(const Fid& table, const std::function<void(Schema&)>& change) {
  std::lock_guard lock(cluster.mutex);
  (void)Revise(&At(table), [&](Schema& schema) {  // fails only when the change does
    change(schema);
    return 0;
  });
}

void Tables::SetWireSecure(const Fid& table, bool secure) {
  std::lock_guard lock(cluster.mutex);
  cluster.tree.Find(table)->attr->set_wiresecurityenabled(secure);
}

// False when a tablet already starts at the key, or when the maySplit hook declines.
bool Tables::Split(const Fid& table, const std::string& key) {
  std::lock_guard lock(cluster.mutex);
  return Split(At(table, key), key);
}

// Joins the tablet that holds the key with the one above it, so it is false for the table's last
// tablet.
bool Tables::Merge(const Fid& table, const std::string& key) {
  std::lock_guard lock(cluster.mutex);
  return Merge(At(table, key));
}

bool Tables::MoveTablet(const Fid& table, const std::string& key) {
  std::lock_guard lock(cluster.mutex);
  Move(At(table, key));
  return true;
}

// Of five choices, two begin with a split, two with a merge and one with a move. What cannot be
// done falls through to the next: a split that fails tries a merge, and a merge that fails becomes
// a move.
void Tables::Stir(std::mt19937& random) {
  std::lock_guard lock(cluster.mutex);
  ForgetDropped();
  if (tablets_.empty()) return;
  Tablet* tablet = Pick(tablets_, random).get();
  if (cluster.tree.Find(tablet->table->fid)->attr->nlink() == 0) return;  // still being made
  const uint32_t choice = random() % 5;
  if (choice < 2 && Split(tablet)) return;
  if (choice < 4 && Merge(tablet)) return;
  Move(tablet);
}

std::shared_ptr<const Schema> Tables::SchemaOf(const Fid& table) {
  std::lock_guard lock(cluster.mutex);
  return At(table).schema;
}

std::vector<Tables::Range> Tables::TabletsOf(const Fid& table) {
  std::lock_guard lock(cluster.mutex);
  std::vector<Range> ranges;
  for (const auto& [start, tablet] : At(table).tablets) {
    ranges.push_back({tablet->fid, start, tablet->end});
  }
  return ranges;
}

// Tablets are locked one after another, so a write can still reach a later one while the first are
// copied. The cluster's mutex keeps rows from changing tablets meanwhile, so none is missed or met
// twice.
StoredRows Tables::Rows(const Fid& table) {
  std::lock_guard lock(cluster.mutex);
  StoredRows all;
  for (const auto& [start, tablet] : At(table).tablets) {
    std::lock_guard rowsLock(tablet->mutex);
    all.insert(tablet->rows.begin(), tablet->rows.end());
  }
  return all;
}

std::optional<std::string> Tables::Cell(const Fid& table, std::string_view key, int family,
                                        std::string_view column) {
  std::lock_guard lock(cluster.mutex);
  Tablet* tablet = At(table, key);
  std::lock_guard rowsLock(tablet->mutex);
  const auto row = tablet->rows.find(key);
  if (row == tablet->rows.end() || !row->second.contains(family)) return {};
  // Gives the newest version as it is stored, even one whose age hides it from Newest.
  const auto& columns = row->second[family].columns;
  const auto found = columns.find(column);
  if (found == columns.end()) return {};
  return found->second.begin()->second;
}

std::set<std::pair<int, uint32_t>> Tables::Users(const Fid& table) {
  std::lock_guard lock(cluster.mutex);
  return At(table).users;
}

// Needs the cluster's mutex held. The user is recorded only once the table was reached.
int Tables::Reach(const Call& call, const FidMsg& fid, const CredentialsMsg& creds, Access access,
                  Table** table) {
  Node* node;
  if (const int err = cluster.Reach(call, fid, access, &node)) return err;
  const auto found = tables_.find(node->fid);
  if (found == tables_.end()) return EINVAL;
  *table = found->second.get();
  (*table)->users.emplace(call.request.header.procedure, creds.uid());
  return 0;
}

int Tables::Reach(const Call& call, const FidMsg& fid, const CredentialsMsg& creds, Access access,
                  Tablet** tablet) {
  if (const int err = cluster.Reach(call, fid.cid(), access)) return err;
  const auto found = tablets_.find(fid);
  // Tablets of a dropped table stay in the map until ForgetDropped runs, hence the look at the
  // tree. One that was merged away or moved is no longer in the map.
  if (found == tablets_.end() || !cluster.tree.Find(found->second->table->fid)) return ESTALE;
  *tablet = found->second.get();
  (*tablet)->table->users.emplace(call.request.header.procedure, creds.uid());
  return 0;
}

// Collects all it needs under the cluster's mutex and lets go of it before waiting for the tablet,
// so a long visit does not hold up the rest. The holder of a visit must not wait for the cluster's
// mutex in turn: Split, Merge and Move wait for a tablet's with that one held.
int Tables::Enter(const Call& call, const FidMsg& fid, const CredentialsMsg& creds, Access access,
                  Visit* visit) {
  {
    std::lock_guard lock(cluster.mutex);
    Tablet* tablet;
    if (const int err = Reach(call, fid, creds, access, &tablet)) return err;
    visit->settings = settings_;
    visit->table = tablet->table->shared_from_this();
    visit->schema = tablet->table->schema;
    visit->tablet = tablets_.at(tablet->fid);
    visit->wireSecure = !cluster.options().serverKey.empty() &&
                        (cluster.tree.Find(visit->table->fid)->attr->wiresecurityenabled() ||
                         visit->schema->attr.wiresecurityenabledfrompolicies());
  }
  visit->uid = creds.uid();
  visit->lock = std::unique_lock(visit->tablet->mutex);
  // Read after the wait, so that it is the time of the visit's turn.
  visit->now = visit->settings->Now();
  // Between the two locks the tablet may have been merged away or moved, and its rows with it. A
  // split does not retire it, but may have shortened its range.
  return visit->tablet->retired ? ESTALE : 0;
}

int Tables::EnterRows(const Call& call, const FidMsg& fid, const CredentialsMsg& creds,
                      Access access, Visit* visit) {
  if (const int err = Enter(call, fid, creds, access, visit)) return err;
  // The visit already holds the tablet's lock here, and keeps it after a refusal until it is
  // released or destroyed.
  if (visit->wireSecure && (call.request.header.flags & kPlainMessage)) return EILSEQ;
  return visit->schema->attr.bulkload() ? EOPNOTSUPP : 0;
}

// The node is not linked yet; Stir leaves the table alone until it is. There are no tablets
// either, and looking up a key needs them to cover every key from the empty one on.
Table* Tables::NewTable(const Node& parent, const TableAttr& attr, const TableAces& aces) {
  ForgetDropped();
  Node* node = cluster.tree.Create(parent, FTKvstore, parent.fid.cid);
  node->attr->set_subtype(FSTKvTable);
  auto schema = std::make_shared<Schema>();
  schema->uuid = NewUuid();
  schema->attr = attr;
  schema->aces = aces;
  const auto& table = tables_[node->fid] = std::make_shared<Table>();
  table->fid = node->fid;
  table->schema = std::move(schema);
  return table.get();
}

// Takes the volume's containers in turn: with three, turns 0 to 3 give the first, second, third
// and first again.
Fid Tables::NextFid(Table* table) {
  const auto& cids = cluster.volumes.at(cluster.containers.at(table->fid.cid).volume).cids;
  return cluster.tree.Allocate(cids[table->turn++ % cids.size()]);
}

Tablet* Tables::NewTablet(Table* table, const std::string& start, const std::string& end) {
  const auto tablet = std::make_shared<Tablet>();
  tablet->fid = NextFid(table);
  tablet->table = table;
  tablet->start = start;
  tablet->end = end;
  // A tablet with the same start is pushed out of the table's map, which Move makes use of.
  tablets_[tablet->fid] = table->tablets[start] = tablet;
  return tablet.get();
}

// A new tablet needs no lock: nobody finds it before the cluster's mutex is free.
bool Tables::Split(Tablet* tablet, std::optional<std::string> key) {
  {
    std::lock_guard lock(tablet->mutex);
    StoredRows& rows = tablet->rows;
    // Without a key, the middle row begins the upper half: of 5 rows, the third. Fewer than 2 rows
    // cannot be divided.
    if (!key && rows.size() > 1) key = std::next(rows.begin(), rows.size() / 2)->first;
    if (!key || *key == tablet->start || !tablet->Holds(*key)) return false;
    if (hooks.maySplit && !hooks.maySplit(*tablet->table, *key)) return false;
    Tablet* upper = NewTablet(tablet->table, *key, tablet->end);
    // extract takes the node out of the map, so the iterator has to move on first. Keys come in
    // ascending order, which makes end() the right hint.
    for (auto row = rows.lower_bound(*key); row != rows.end();) {
      upper->rows.insert(upper->rows.end(), rows.extract(row++));
    }
    // Both halves count on from the same number, so a moved row's next stamp does not fall behind
    // within a millisecond.
    upper->changes = tablet->changes;
    tablet->end = *key;
    tablet->written = 0;
  }
  Reshaped(tablet->table);
  return true;
}

bool Tables::Merge(Tablet* tablet) {
  Table* table = tablet->table;
  if (tablet->end.empty() || !table->tablets.contains(tablet->end)) return false;
  // Keeps `upper` alive past its removal from both maps, along with the mutex that visits may
  // still be waiting for.
  const std::shared_ptr<Tablet> upper = table->tablets.extract(tablet->end).mapped();
  tablets_.erase(upper->fid);
  {
    std::scoped_lock lock(tablet->mutex, upper->mutex);
    tablet->rows.merge(upper->rows);
    // The higher count goes on, so that no stamp of either half is given out again.
    tablet->changes = std::max(tablet->changes, upper->changes);
    tablet->end = upper->end;
    upper->retired = true;
  }
  Reshaped(table);
  return true;
}

void Tables::Move(Tablet* tablet) {
  const std::shared_ptr<Tablet> old = tablets_.extract(tablet->fid).mapped();
  Table* table = old->table;
  // Uses up fids until the old container had its turn. With containers A, B and C, the old tablet
  // in A and C next, C and A are passed over and the new tablet lands in B. A volume with one
  // container gives the same one again.
  while (NextFid(table).cid != old->fid.cid) {  // then it is the turn of another container
  }
  // Takes over the old tablet's place in the table's map; `old` keeps that one alive until its
  // visitors can see it retired.
  Tablet* moved = NewTablet(table, old->start, old->end);
  {
    std::lock_guard lock(old->mutex);
    moved->rows.swap(old->rows);
    moved->changes = old->changes;
    old->retired = true;
  }
  Reshaped(table);
}

// Split, Merge and Move call this after releasing the tablets' locks, but with the cluster's mutex
// still held, so the hook runs under it.
void Tables::Reshaped(Table* table) {
  ++table->mapVersion;
  if (hooks.reshaped) hooks.reshaped(*table);
}

void Tables::ForgetDropped() {
  const auto gone = [&](const Table& table) { return !cluster.tree.Find(table.fid); };
  // Tablets go first: they point to their table without owning it, and `gone` follows that
  // pointer.
  std::erase_if(tablets_, [&](const auto& entry) { return gone(*entry.second->table); });
  std::erase_if(tables_, [&](const auto& entry) { return gone(*entry.second); });
}

// The table must be known: at() throws otherwise.
Table& Tables::At(const Fid& table) { return *tables_.at(table); }

Tablet* Tables::At(const Fid& table, std::string_view key) {
  // Finds the first tablet that starts above the key and steps back one. With starts "", g and p,
  // both g and h lead to p and back to g. The end needs no check, as the ranges leave no gaps.
  return std::prev(At(table).tablets.upper_bound(key))->second.get();
}

}  // namespace kivo::fs::standin
