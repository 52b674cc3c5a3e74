// What the table server answers about rows.
#include "testing/cluster/tables/row_calls.h"

#include <endian.h>

#include <cstring>

#include "fs/common/compress/checksum.h"
#include "testing/cluster/tables/filters.h"
#include "testing/cluster/tables/store.h"
#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

constexpr int kMaxGets = 100;  // rows in one request

template <class Request, class Reply>
int Begin(Tables& tables, const Call& call, const Request& request, Reply& reply, Access access,
          Visit* visit) {
  const int err = tables.EnterRows(call, request.tablet(), request.creds(), access, visit);
  // An old schema version does not fail the request; the reply only tells the client of it. The
  // schema is looked at only after the tablet was entered without error.
  if (!err && request.schemaversion() < visit->schema->version) reply.set_schemaversionold(true);
  return err;
}

template <class Reply>
int MayUse(const Visit& visit, int family, AccessResponse::Action action, Reply& reply) {
  // Refusals are pairs of user and family. The reply names the action and the family that caused
  // the EACCES.
  if (!visit.settings->refused.contains({visit.uid, family})) return 0;
  reply.mutable_accessresp()->set_action(action);
  reply.mutable_accessresp()->set_family(family);
  return EACCES;
}

template <class Reply>
int MayRead(const Visit& visit, const RowConstraint& constraint, Reply& reply) {
  if (visit.settings->refused.empty()) return 0;
  for (const auto& [id, family] : visit.schema->families) {
    // A constraint without qualifiers asks for every family. With family 2 refused, a read that
    // names only family 1 goes through, while one that names none fails.
    bool asked = constraint.qualifiers().empty();
    for (const Qualifier& qualifier : constraint.qualifiers()) asked |= qualifier.family() == id;
    if (asked && MayUse(visit, id, AccessResponse::READ, reply)) return EACCES;
  }
  return 0;
}

template <class Reply>
int MayWrite(const Visit& visit, const CompressedRow& row, Reply& reply) {
  for (const FamilyValueIndex& family : row.families()) {
    if (MayUse(visit, family.id(), AccessResponse::WRITE, reply)) return EACCES;
  }
  return 0;
}

// The plain bytes of a request's data section. `key` is null when it has none.
int Open(const Visit& visit, const Call& call, const Key* key, uint32_t sealedSize,
         std::string* data) {
  if (!key) {
    *data = call.request.data.text();
    // Unsealed bytes are turned down with EILSEQ when the visit asks for wire security. A request
    // with a key is opened either way.
    return visit.wireSecure ? EILSEQ : 0;
  }
  const bool opened = sealedSize == call.request.data.size() && key->key().size() == kKeySize &&
                      Unseal(key->key(), call.request.data.text(), data);
  return opened ? 0 : EINVAL;
}

// Takes a row from the front of `data`, which holds at least its payload. The payload's last
// `trailer` bytes belong to no block.
Mutation TakeRow(const Visit& visit, const CompressedRow& row, std::string_view* data,
                 uint64_t trailer = 0) {
  // A payload is the key, then the families' blocks in order, then the trailer. With a key of 4
  // bytes and families of 10 and 16, the blocks start at 4 and the payload must be 30 bytes long.
  const std::string_view bytes = data->substr(0, row.payloadlength());
  // The row is taken off even if it turns out to be bad, so that the next one starts at the right
  // place.
  data->remove_prefix(bytes.size());
  // The mutation only points into the request's bytes and at `row`, so both must outlive it.
  Mutation mutation{.key = bytes.substr(0, row.compressedkeylength()), .row = &row, .blocks = {}};
  uint64_t blocks = 0;
  for (const FamilyValueIndex& family : row.families()) blocks += family.length();
  // Starts at the size of the key as cut, not at the stated length, which may exceed the payload;
  // substr would throw for a start beyond the end.
  mutation.blocks = bytes.substr(mutation.key.size(), blocks);
  const uint64_t used = row.compressedkeylength() + blocks + trailer;
  // The delete of a document may come with the bytes of records, which mean nothing.
  const bool fits = used == bytes.size() || (used < bytes.size() && row.isdelete() &&
                                             row.families().empty() && visit.schema->attr.json());
  // The checksum covers the whole payload, trailer included. Faults go into the mutation's status,
  // and it is left to the caller whether they fail one row or the request.
  if (!fits || mutation.key.empty() || row.crc() != XorCrc32::Compute(bytes.data(), bytes.size())) {
    mutation.status = EINVAL;
  } else if (!visit.tablet->Holds(mutation.key)) {
    mutation.status = ERANGE;
  }
  return mutation;
}

// Callers compare this sum with the bytes that arrived before they take rows off; this is what
// gives TakeRow the payload it counts on.
template <class Rows>
uint64_t PayloadOf(const Rows& rows) {
  uint64_t size = 0;
  for (const CompressedRow& row : rows) size += row.payloadlength();
  return size;
}

// Asks the script once for each key. When one row of a key is refused, all of them are.
void Judge(const Visit& visit, std::vector<Mutation>* mutations) {
  const auto& script = visit.settings->rowStatus;
  std::map<std::string_view, int> statuses;
  // Faults found by TakeRow are gathered first, so that they reach earlier rows of the same key,
  // too. If the second of two rows for "a" has EINVAL, both end with EINVAL and the script is not
  // asked about "a".
  for (const Mutation& mutation : *mutations) {
    if (mutation.status) statuses[mutation.key] = mutation.status;
  }
  for (Mutation& mutation : *mutations) {
    if (script && !statuses.contains(mutation.key)) statuses[mutation.key] = script(mutation.key);
    const auto found = statuses.find(mutation.key);
    if (found != statuses.end()) mutation.status = found->second;
  }
}

void SplitIfLarge(Tables& tables, Visit& visit) {
  const uint64_t limit = visit.settings->splitBytes;
  if (limit == 0 || visit.tablet->written < limit) return;
  // The tablet's lock is given up before the cluster's is taken, so the two are not held together
  // here. Meanwhile the tablet may have been retired or the table removed, hence the checks below.
  // Callers must be done with the tablet's rows by now.
  visit.lock.unlock();
  std::lock_guard lock(tables.cluster.mutex);
  if (!visit.tablet->retired && tables.cluster.tree.Find(visit.table->fid)) {
    tables.Split(visit.tablet.get());
  }
}

// `used` bytes of the reply are taken by other tablets. `outer` is null for a get of one tablet.
int GetRows(const Visit& visit, const GetRequest& request, const MultiTabletGetRequest* outer,
            size_t used, GetResponse* reply, std::string* data) {
  for (const GetRequest::Row& asked : request.keys()) {
    // A get of many tablets has one constraint and one filter for all its keys; a get of one
    // tablet has them with each key.
    const RowConstraint& constraint = outer ? outer->constraint() : asked.constraint();
    RowJudge filter;
    int err = filter.Parse(visit, outer ? outer->filter() : asked.filter());
    if (!err) err = MayRead(visit, constraint, *reply);
    // A filter or access error on any key fails the whole get, so the rows gathered before it are
    // dropped.
    if (err) {
      reply->clear_rows();
      data->clear();
      return err;
    }
    GetResponse::Row* row = reply->add_rows();
    row->set_row_status(visit.tablet->Holds(asked.key()) ? 0 : ERANGE);
    if (row->row_status()) continue;
    row->set_offset(data->size());
    const StoredRow* stored = FindRow(visit, asked.key());
    // A row that is missing or filtered out keeps status 0 and has no values.
    if (!stored || !filter.Passes(asked.key(), stored)) continue;
    ReadRow(visit, *stored, constraint, row->mutable_values(), data);
    // The row that goes over the limit is taken back alone, and later ones may still fit. With a
    // limit of 100, 60 bytes used and 30 gathered, a row of 20 gets EFBIG, but a following one of
    // 10 is sent. The data must be cut before Clear, which wipes the offset.
    if (used + data->size() > visit.settings->getReplyBytes) {
      data->resize(row->offset());
      row->Clear();
      row->set_row_status(EFBIG);
    }
  }
  return 0;
}

int Get(Tables& tables, const GetRequest& request, GetResponse& reply, Call& call) {
  Visit visit;
  std::string data;
  if (const int err = Begin(tables, call, request, reply, kReads, &visit)) return err;
  if (request.keys_size() > kMaxGets) return EINVAL;
  if (const int err = GetRows(visit, request, nullptr, 0, &reply, &data)) return err;
  SendRows(call, std::move(data), visit.wireSecure ? reply.mutable_getkey() : nullptr);
  return 0;
}

int MultiGet(Tables& tables, const MultiTabletGetRequest& request, MultiTabletGetResponse& reply,
             Call& call) {
  int keys = 0;
  for (const GetRequest& inner : request.requests()) keys += inner.keys_size();
  // The limit holds for the keys of all tablets together, and is checked before any tablet is
  // entered.
  if (keys > kMaxGets) return EINVAL;
  std::string data;
  bool secure = false;
  for (const GetRequest& inner : request.requests()) {
    GetResponse* response = reply.add_responses();
    // Declared inside the loop, so that one tablet is left before the next is entered.
    Visit visit;
    std::string part;
    int status = tables.EnterRows(call, inner.tablet(), request.creds(), kReads, &visit);
    if (status == 0) {
      if (request.schemaversion() < visit.schema->version) reply.set_schemaversionold(true);
      // Each tablet fills its own `part`, because GetRows clears its data on an error and must not
      // wipe what others gave. Row offsets therefore count from the start of the tablet's part.
      // The size passed in makes the reply limit cover all parts.
      status = GetRows(visit, inner, &request, data.size(), response, &part);
    }
    response->set_status(status);
    data += part;
    // All parts are sealed together under one key, so a single secure tablet is enough to seal the
    // whole reply.
    secure |= visit.wireSecure;
  }
  SendRows(call, std::move(data), secure ? reply.mutable_multitabletgetkey() : nullptr);
  return 0;
}

int Scan(Tables& tables, const ScanRequest& request, ScanResponse& reply, Call& call) {
  Visit visit;
  std::string data;
  if (const int err = tables.cluster.habits.ScanStatus()) return err;
  // Begin is not used here, since ScanRows itself reports an old schema version.
  if (const int err = tables.EnterRows(call, request.tablet(), request.creds(), kReads, &visit)) {
    return err;
  }
  if (const int err = ScanRows(visit, request, &reply, &data)) return err;
  SendRows(call, std::move(data), visit.wireSecure ? reply.mutable_scankey() : nullptr);
  return 0;
}

// Calls change(i, old value or null) for the `count` cells that the request names, and stores what
// it returns, if anything, as the newest version.
template <class Request, class Reply, class Change>
int ChangeCells(Tables& tables, const Request& request, Reply& reply, const Call& call, int count,
                AccessResponse::Action action, Change change) {
  Visit visit;
  if (const int err = Begin(tables, call, request, reply, kChanges, &visit)) return err;
  if (!visit.tablet->Holds(request.key())) return ERANGE;
  for (const Qualifier& family : request.constraint().qualifiers()) {
    if (!visit.schema->families.contains(family.family())) return EINVAL;
    if (const int err = MayUse(visit, family.family(), action, reply)) return err;
    // The count must come down to exactly zero, which means one amount or value for each column.
    // Three amounts for families with two columns and one give 3 - 2 - 1 = 0, and the loop below
    // then reuses `count` as the index 0, 1, 2. All checks end before the first cell is changed.
    count -= family.qualifiers_size();
  }
  if (count != 0 || request.key().empty() || visit.schema->attr.json()) return EINVAL;
  reply.set_timestamp(visit.now);
  for (const Qualifier& family : request.constraint().qualifiers()) {
    for (const std::string& column : family.qualifiers()) {
      const auto* old = Newest(visit, FindRow(visit, request.key()), family.family(), column);
      // The new version must not be older than the one it replaces as the newest. If the old one
      // is at 120 and now is 100, the value is stored at 120, over the old one.
      const int64_t time = old ? std::max(old->first, visit.now) : visit.now;
      // When nothing is returned, neither a cell nor an empty row is made.
      if (std::optional<std::string> value = change(count++, old ? &old->second : nullptr)) {
        visit.tablet->rows[request.key()][family.family()].columns[column][time] = *value;
      }
    }
  }
  return 0;
}

// A counter is stored as 8 bytes, big-endian.
int Increment(Tables& tables, const IncrementRequest& request, IncrementResponse& reply,
              Call& call) {
  return ChangeCells(tables, request, reply, call, request.amount_size(), AccessResponse::WRITE,
                     [&](int i, const std::string* old) -> std::optional<std::string> {
                       uint64_t counter = 0;
                       IncrementResponse::Cell* cell = reply.add_cells();
                       // An old value of another size fails this cell alone; it stays as it was
                       // and the other cells are still changed.
                       cell->set_status(old && old->size() != sizeof counter ? EINVAL : 0);
                       if (cell->status()) return {};
                       if (old) memcpy(&counter, old->data(), sizeof counter);
                       // A missing cell counts from zero. The stored bytes are turned into the
                       // host's order for the sum and back for storing.
                       cell->set_newvalue(be64toh(counter) + request.amount(i));
                       counter = htobe64(cell->newvalue());
                       return std::string(reinterpret_cast<char*>(&counter), sizeof counter);
                     });
}

int Append(Tables& tables, const AppendRequest& request, AppendResponse& reply, Call& call) {
  return ChangeCells(tables, request, reply, call, request.values_size(), AccessResponse::APPEND,
                     [&](int i, const std::string* old) {
                       // A missing cell counts as empty, so the first append simply stores the
                       // value.
                       std::string value = (old ? *old : "") + request.values(i);
                       if (request.needresults()) reply.add_newvalues(value);
                       return value;
                     });
}

// An empty value is met by a cell that is not there, too.
int CheckAndPut(Tables& tables, const CheckAndPutRequest& request, CheckAndPutResponse& reply,
                Call& call) {
  Visit visit;
  if (const int err = Begin(tables, call, request, reply, kChanges, &visit)) return err;
  // The key and the put arrive in separate fields. They are joined and described as a row of a
  // put, so that TakeRow applies the same checks of lengths, checksum and key range.
  const std::string bytes = request.key() + request.putdata();
  CompressedRow row;
  row.set_crc(request.putcrc());
  row.set_payloadlength(bytes.size());
  row.set_compressedkeylength(request.key().size());
  row.set_isdelete(request.putisdelete());
  *row.mutable_families() = request.putfamilies();
  std::string_view data = bytes;
  const Mutation mutation = TakeRow(visit, row, &data);
  if (mutation.status) return mutation.status;
  if (!visit.schema->families.contains(request.family())) return EINVAL;
  // The checked column's family must be readable, since the outcome tells something of its value,
  // and the families of the put must be writable.
  if (const int err = MayUse(visit, request.family(), AccessResponse::READ, reply)) return err;
  if (const int err = MayWrite(visit, row, reply)) return err;
  const auto* cell =
      Newest(visit, FindRow(visit, mutation.key), request.family(), request.qualifier());
  const bool met = (cell ? cell->second : "") == request.value();
  // An unmet condition is no error: the call returns 0 and executedput is false.
  const int err = met ? Store(visit, mutation) : 0;
  reply.set_executedput(met && !err);
  return err;
}

// Of a binary row, the cells that are to be checked must all be missing, or else one must be there.
bool CellsAreAsAsked(const Visit& visit, const UpdateAndGetRequest::RowWithCondition& asked,
                     const StoredRow* row) {
  if (!asked.checkfornonexist() && asked.checkconstraint().qualifiers().empty()) return true;
  Blocks blocks;
  std::string data;
  // Without a row the blocks stay empty, which meets a check for missing cells and fails a check
  // for present ones.
  if (row) ReadRow(visit, *row, asked.checkconstraint(), &blocks, &data);
  return blocks.empty() == asked.checkfornonexist();
}

// Of the two procedures, that for documents counts the condition into the row's payload.
int Update(Tables& tables, const UpdateAndGetRequest& request, UpdateAndGetResponse& reply,
           Call& call) {
  Visit visit;
  std::string bytes;
  if (const int err = Begin(tables, call, request, reply, kChanges, &visit)) return err;
  const Key* key = request.has_putencryptkey() ? &request.putencryptkey() : nullptr;
  if (const int err = Open(visit, call, key, request.encryptedlength(), &bytes)) return err;
  const bool json = call.request.header.procedure == JsonUpdateAndGetProc;
  // Each procedure serves only its own kind of table.
  if (json != visit.schema->attr.json() || request.rows_size() != 1) return EINVAL;
  const UpdateAndGetRequest::RowWithCondition& asked = request.rows(0);
  const uint64_t conditionSize = asked.filtermsglength();
  FilterMsg condition;
  RowJudge filter;
  // The condition is the last part of the data. Its size is checked first, since the subtraction
  // below would wrap around otherwise. For 40 bytes of mutation and 10 of condition, a binary row
  // states a payload of 40 and a document one of 50; both make 50 bytes of data.
  if (asked.mutations().empty() || conditionSize > bytes.size() ||
      PayloadOf(asked.mutations()) + (json ? 0 : conditionSize) != bytes.size() ||
      !condition.ParseFromString(bytes.substr(bytes.size() - conditionSize)) ||
      filter.Parse(visit, condition)) {
    return EINVAL;
  }
  std::string_view data = bytes;
  std::vector<Mutation> mutations;
  for (const CompressedRow& row : asked.mutations()) {
    mutations.push_back(TakeRow(visit, row, &data, json ? conditionSize : 0));
    // All mutations are checked before the first is stored, and they must share one key. That is
    // why the status of the first speaks for all after Judge.
    if (mutations.back().status) return mutations.back().status;
    if (mutations.back().key != mutations[0].key) return EINVAL;
    if (const int err = MayWrite(visit, row, reply)) return err;
  }
  Judge(visit, &mutations);
  int status = mutations[0].status;
  const StoredRow* row = FindRow(visit, mutations[0].key);
  // The condition is judged once, on the row as it was before any of these mutations is stored.
  const bool failed =
      !status && !(CellsAreAsAsked(visit, asked, row) && filter.Passes(mutations[0].key, row));
  for (const Mutation& mutation : mutations) {
    // The first error keeps the remaining mutations from being stored, but those before it stay.
    if (!status && !failed) status = Store(visit, mutation);
  }
  if (!status && !failed && tables.hooks.updated) tables.hooks.updated(visit, mutations[0].key);
  UpdateAndGetResponse::Row* outcome = reply.add_rows();
  // A condition that is not met gives 1 here and leaves the update status 0, while the call itself
  // succeeds.
  outcome->set_condition_status(failed);
  outcome->set_update_status(status);
  return 0;
}

// Serves a read, and its repetitions from memory when the settings ask for that. `forget` clears
// what tells a repetition from its first request.
template <class Request, class Reply, class Forget>
void ServeRead(Tables* tables, int procedure,
               int (*function)(Tables&, const Request&, Reply&, Call&), Forget forget) {
  struct Memory {
    std::mutex mutex;
    std::unordered_map<std::string, std::pair<std::string, Payload>> replies;
  };
  // Shared, because the handler lives on after this function returns. Each call of ServeRead makes
  // its own memory, so replies of different procedures cannot mix.
  const auto memory = std::make_shared<Memory>();
  tables->cluster.Serve(kTableServers, procedure, [=](Call& call) {
    Request request;
    Reply reply;
    if (!request.ParseFromString(call.request.message)) call.status = EINVAL;
    std::string name;
    if (call.status == 0 && tables->settings()->replayReads) {
      // This changes the request itself, so the function below does not see the cleared fields
      // either.
      forget(request);
      name = request.SerializeAsString();
      std::lock_guard lock(memory->mutex);
      if (const auto found = memory->replies.find(name); found != memory->replies.end()) {
        // The stored reply is sent as it was, without entering the tablet, so changes made since
        // then do not show.
        std::tie(call.reply.message, call.reply.data) = found->second;
        return;
      }
    }
    if (call.status == 0) call.status = function(*tables, request, reply, call);
    reply.set_status(call.status);
    call.reply.message = reply.SerializeAsString();
    // Failures are not remembered, so a repetition of a failed read is served anew. The lock is
    // not held while the function runs; of two equal requests at once, both may be served, and the
    // later reply is kept.
    if (name.empty() || call.status != 0) return;
    std::lock_guard lock(memory->mutex);
    memory->replies[name] = {call.reply.message, call.reply.data};
  });
}

}  // namespace

int PutRows(Tables& tables, const PutRequest& request, PutResponse& reply, Call& call) {
  Visit visit;
  if (const int err = Begin(tables, call, request, reply, kChanges, &visit)) return err;
  reply.set_putts(visit.now);
  reply.set_dbstreamsv6supportenabled(visit.settings->newStreamLayout);
  visit.call = &call;
  // Reports success for each row without opening the data, but not for a table with isskareltable
  // set.
  if (visit.settings->discardPuts && !visit.schema->attr.isskareltable()) {
    reply.mutable_row_status()->Resize(request.compressedrows_size(), 0);
    return 0;
  }
  std::string bytes;
  const Key* key = request.has_putkey() ? &request.putkey() : nullptr;
  if (const int err = Open(visit, call, key, request.encryptedlength(), &bytes)) return err;
  // Must come before the rows are taken off, as TakeRow trusts the stated payload lengths to fit.
  if (PayloadOf(request.compressedrows()) != bytes.size()) return EINVAL;
  std::string_view data = bytes;
  std::vector<Mutation> mutations;
  for (const CompressedRow& row : request.compressedrows()) {
    // A refused family fails the whole put before anything is stored, while faults found by
    // TakeRow fail only the rows of that key.
    if (const int err = MayWrite(visit, row, reply)) return err;
    mutations.push_back(TakeRow(visit, row, &data));
  }
  Judge(visit, &mutations);
  for (const Mutation& mutation : mutations) {
    // A hook, when set, replaces the storing altogether, and also gets the mutations that already
    // carry an error.
    reply.add_row_status(tables.hooks.putRow ? tables.hooks.putRow(visit, request, mutation, reply)
                         : mutation.status   ? mutation.status
                                             : Store(visit, mutation));
  }
  // Must stay last, because it may give up the tablet's lock.
  SplitIfLarge(tables, visit);
  return 0;
}

int ScanRows(const Visit& visit, const ScanRequest& request, ScanResponse* reply,
             std::string* data) {
  const Tablet& tablet = *visit.tablet;
  if (request.schemaversion() < visit.schema->version) reply->set_schemaversionold(true);
  if (!tablet.Holds(request.startkey())) return ERANGE;
  RowJudge filter;
  if (const int err = filter.Parse(visit, request.filter())) return err;
  if (const int err = MayRead(visit, request.constraint(), *reply)) return err;
  // The end key itself is left out, and an empty one sets no end. As a full page makes this false
  // as well, such a scan gets no next key.
  const auto wanted = [&](const std::string& key) {
    return !filter.full() && (request.endkey().empty() || key < request.endkey());
  };
  // `data` may already hold bytes; only those added by this scan count towards the buffer size.
  const size_t first = data->size();
  uint64_t seen = 0;
  Blocks blocks;
  auto row = tablet.rows.lower_bound(request.startkey());
  for (; row != tablet.rows.end() && wanted(row->first); ++row, ++seen) {
    // Stops before looking at the row, so that it becomes the next key. A maximum of 0 sets no
    // limit.
    if (request.maxrows() > 0 && reply->rows_size() >= request.maxrows()) break;
    if (!filter.Passes(row->first, &row->second)) continue;
    const size_t before = data->size();
    *data += row->first;
    ReadRow(visit, row->second, request.constraint(), &blocks, data);
    // The first row is sent however large it is, or the scan could not get past it. With a buffer
    // of 100, a first row of 150 bytes goes out; a second of 20 is cut off again and becomes the
    // next key.
    const bool full = reply->rows_size() > 0 && data->size() - first > request.bufsz();
    if (blocks.empty() || full) {
      data->resize(before);
      // A row with none of the cells asked for is dropped along with its key, and the scan goes
      // on. It still counts as processed, as do rows that the filter rejects.
      if (blocks.empty()) continue;
      break;
    }
    ScanRow* sent = reply->add_rows();
    sent->set_keylength(row->first.size());
    // The swap also leaves `blocks` empty for the next row.
    sent->mutable_values()->Swap(&blocks);
    filter.Count();
  }
  // The scan resumes at the row where it stopped, or else at the tablet's end, which is where the
  // next tablet begins. An empty end means that there is no further tablet, so no next key is set.
  const std::string& next = row != tablet.rows.end() ? row->first : tablet.end;
  if (!next.empty() && wanted(next)) reply->set_nextkey(next);
  reply->set_numrowsprocessed(seen);
  filter.TellState(reply);
  return 0;
}

void SendRows(Call& call, std::string data, Key* key) {
  // A key is passed when the reply must be sealed. It points into the reply message, which has to
  // be serialized after this call for the client to learn the key.
  if (key) {
    key->set_key(RandomBytes(kKeySize));
    data = Seal(key->key(), data);
  }
  if (!data.empty()) call.reply.data = Payload(std::move(data));
}

void ServeRows(Tables* tables) {
  ServeRead(tables, GetProc, Get, [](GetRequest&) {});
  // The client id is cleared so that equal scans from different clients count as repetitions.
  ServeRead(tables, ScanProc, Scan, [](ScanRequest& request) { request.clear_clientid(); });
  tables->on(kTableServers, PutProc, PutRows);
  tables->on(kTableServers, MultiTabletGetProc, MultiGet);
  tables->on(kTableServers, IncrementProc, Increment);
  tables->on(kTableServers, AppendProc, Append);
  tables->on(kTableServers, CheckAndPutProc, CheckAndPut);
  tables->on(kTableServers, UpdateAndGetProc, Update);
  // Both procedures share one function, which tells them apart by the procedure in the call's
  // header.
  tables->on(kTableServers, JsonUpdateAndGetProc, Update);
}

}  // namespace kivo::fs::standin
