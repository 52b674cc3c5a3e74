// Filling and reading the descriptors of replicas, and walking listings of them.
#include "fs/client/fileclient/cc/tableapi/repl.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "include/kivo/hb.h"

namespace kivo::fs {
namespace {

// Gives C callers two kinds of replica descriptor behind one opaque handle: one they fill in
// themselves and one copied out of a listing, told apart by gFlag. Setters pass through Change,
// which refuses a descriptor that is queued for an operation. Getters pass through Read, then pick
// either the caller's parameters or the listed entry. Text, columns and statistics handed out
// point into the descriptor, so they last no longer than it does. A listing is walked one copied
// entry at a time until a null descriptor comes back.
constexpr char kNoRepl[] = "hb_repl_t pointer is NULL";
constexpr char kNoOutput[] = "output pointer is NULL";

KivoDBReplHandle& ReplHandle(pelq_repl_desc_t desc) {
  return *static_cast<KivoDBReplHandle*>(desc);
}

// Gate for changes to param. All conditions are evaluated while the list is built, before Checked
// can act on the first one, so the isInq test has to repeat the null test on desc. A queued
// descriptor is refused because the operation reads param by reference on a pool thread. `work`
// may return nothing or an error code.
template <class Work>
int32_t Change(pelq_repl_desc_t desc, Refusal argument, Work work) {
  return Checked({{!desc, kNoRepl}, argument, {desc && ReplHandle(desc).isInq, kInProgress}},
                 [&] { return work(ReplHandle(desc).param); });
}

// Assigns through a member pointer. Where the field is an optional, assigning also marks it as
// given, so an explicit false stays distinct from an option that was left alone.
template <class Field, class Value>
int32_t Set(pelq_repl_desc_t desc, Field KivoDBReplParam::* field, Value value,
            Refusal argument = {}) {
  return Change(desc, argument, [&](KivoDBReplParam& param) { param.*field = value; });
}

// Splits at the first colon and reads at most `most` bytes, so a text of that length needs no
// terminator. "cf:a:b" gives family cf and qualifier a:b, "cf:" gives an empty qualifier, and "cf"
// gives none.
FamQual SplitColumn(const char* text, size_t most) {
  const StringRef column(text, strnlen(text, most));
  const size_t colon = column.find(':');
  if (colon == column.npos) return {std::string(column), std::nullopt};
  return {std::string(column.substr(0, colon)), std::string(column.substr(colon + 1))};
}

// `notOfUpstreams` is the refusal for what these lack.
template <class Work>
int32_t Read(pelq_repl_desc_t desc, const void* output, const char* notOfUpstreams, Work work) {
  // The third condition tests desc again because it is evaluated even when the first one holds. A
  // null notOfUpstreams switches it off, and `work` then also runs for upstream entries.
  return Checked({{!desc, "table descriptor is NULL"},
                  {!output, kNoOutput},
                  {desc && notOfUpstreams && ReplHandle(desc).tdc.uflag, notOfUpstreams}},
                 [&] { return work(ReplHandle(desc)); });
}

// The two member pointers name the same option in its two homes: `own` in the caller's parameters,
// `listed` in the message of a listed replica. An option the caller did not set reads as false.
int32_t ReadFlag(pelq_repl_desc_t desc, bool* flag, std::optional<bool> KivoDBReplParam::* own,
                 bool (TableReplicaDesc::*listed)() const, const char* notOfUpstreams) {
  return Read(desc, flag, notOfUpstreams, [&](KivoDBReplHandle& repl) {
    *flag = repl.gFlag ? (repl.tdc.desc.*listed)() : (repl.param.*own).value_or(false);
  });
}

// An empty qualifier set stands for the whole family and becomes one entry without a qualifier. So
// cf with {} gives (cf, none), while cf with {a, b} gives (cf, a) and (cf, b).
template <class Qualifiers>
void AddColumns(const std::string& family, const Qualifiers& qualifiers,
                std::vector<FamQual>* columns) {
  if (qualifiers.empty()) columns->push_back({family, std::nullopt});
  for (const std::string& qualifier : qualifiers) columns->push_back({family, qualifier});
}

// A listed replica carries family ids, not names, so the table that was listed is opened again, as
// the user of the listing, to translate them. An id without a name fails the call.
int NameListedColumns(const TableDesc& entry, std::vector<FamQual>* columns) {
  // Without columns there is nothing to translate, and the table need not be opened. Upstream
  // entries end here too, as NextEntry leaves their `desc` unfilled.
  if (entry.desc.qualifiers().empty()) return 0;
  ClientLease client;
  InodeRef table;
  if (int err = pelq_set_client_inode(entry.cluster, entry.tbl, entry.user, &client, &table)) {
    return err;
  }
  return AsUser(entry.user, *client, [&] {
    for (const Qualifier& listed : entry.desc.qualifiers()) {
      const std::optional<std::string> family = apiCommonGetFamilyName(*table, listed.family());
      if (!family) return PELQ_ERR_NO_SUCH_COLUMN;
      AddColumns(*family, listed.qualifiers(), columns);
    }
    return 0;
  });
}

// Collects into a local list first, so a failure halfway leaves the descriptor as it was and a
// later call can try again.
int MakeColumnList(KivoDBReplHandle& repl) {
  std::vector<FamQual> columns;
  if (!repl.gFlag) {
    for (const auto& [family, names] : repl.param.cfmap) AddColumns(family, names, &columns);
  } else if (int err = NameListedColumns(repl.tdc, &columns)) {
    return err;
  }
  // The size is read before the move below empties `columns`; the extra place is for the closing
  // null.
  repl.tdc.cfhList.reserve(columns.size() + 1);
  repl.tdc.cfList = std::move(columns);
  // The handles are addresses of elements of cfList, so they are taken only after the move, and
  // cfList must not grow or shrink afterwards.
  for (FamQual& column : repl.tdc.cfList) repl.tdc.cfhList.push_back(&column);
  // Two columns give three entries here. With no columns the null alone still makes cfhList
  // non-empty, which is how pelq_repl_get_columns knows the list has been built.
  repl.tdc.cfhList.push_back(nullptr);
  return 0;
}

// `part` picks a string inside the column, or null if the column lacks it; null comes out as a
// null text of length 0, unlike an empty string. The text belongs to the descriptor.
template <class Part>
int32_t ReadColumn(pelq_repl_column_t col, char** text, size_t* length, Part part) {
  return Checked({{!col, "column pointer is NULL"}, {!text || !length, kNoOutput}}, [&] {
    std::string* name = part(*static_cast<FamQual*>(col));
    *text = name ? name->data() : nullptr;
    *length = name ? name->size() : 0;
  });
}

// std::invoke lets `get` be either a plain getter of the message or a lambda that derives the
// value. The handle must be one from pelq_repl_get_stats, since it is cast back without a check.
template <class Value, class Get>
int32_t ReadStatistic(hb_repl_stats_t stats, Value* value, Get get) {
  return Checked({{!stats, "stats handle is NULL"}, {!value, kNoOutput}}, [&] {
    *value = static_cast<Value>(std::invoke(get, *static_cast<const TableReplicaStatus*>(stats)));
  });
}

// Null after the last.
std::unique_ptr<KivoDBReplHandle> NextEntry(TableListResponse& list) {
  const int size = list.uflag ? list.ulistResp.upstreams_size() : list.rlistResp.replicas_size();
  if (list.iter == size) return nullptr;
  auto repl = std::make_unique<KivoDBReplHandle>();
  repl->gFlag = true;
  TableDesc& entry = repl->tdc;
  // Copies only the part that tells which table was listed, by whom and in which direction.
  // NameListedColumns needs it later, when the listing itself may be gone.
  static_cast<ListedTable&>(entry) = list;
  if (list.uflag) {
    entry.udesc = list.ulistResp.upstreams(list.iter);
  } else {
    entry.desc = list.rlistResp.replicas(list.iter);
    for (const TableReplicaStatus& status : list.rlistResp.replicastatus()) {
      // Statuses are matched by replica index and not by their position in the response. If none
      // matches, the status keeps its default values.
      if (status.replicaidx() == entry.desc.idx()) entry.status = status;
    }
  }
  // Advances only after the entry is copied, so an exception while copying does not skip it.
  ++list.iter;
  return repl;
}

}  // namespace
}  // namespace kivo::fs

int32_t kivo::db::pelq_repl_set_refreshnow(void* desc, bool refresh) {
  return fs::Set(desc, &fs::KivoDBReplParam::refreshnow, refresh);
}

using namespace kivo::fs;

extern "C" {

// The caller owns the new descriptor and gives it back through pelq_repl_destory_config.
KIVO_EXPORT int32_t pelq_create_repl(pelq_repl_desc_t* desc) {
  return Checked({{!desc, kNoRepl}}, [&] { *desc = new KivoDBReplHandle; });
}

// Refused while an operation is queued or running, as the pool thread still uses the handle.
// Afterwards the strings, column handles and statistics lent from it are gone too.
KIVO_EXPORT int32_t pelq_repl_destory_config(pelq_repl_desc_t desc) {
  return Checked({{!desc, "repl handle is NULL"}, {desc && ReplHandle(desc).isInq, kInProgress}},
                 [&] { delete &ReplHandle(desc); });
}

// Only the pointer is stored, here and in the two setters below, so the caller's string must stay
// alive for as long as the descriptor is used with it.
KIVO_EXPORT int32_t pelq_repl_set_src(pelq_repl_desc_t desc, const char* path) {
  return Set(desc, &KivoDBReplParam::table, path, {!path, "src pointer is NULL"});
}

KIVO_EXPORT int32_t pelq_repl_set_dst(pelq_repl_desc_t desc, const char* path) {
  return Set(desc, &KivoDBReplParam::replica, path, {!path, "replica pointer is NULL"});
}

KIVO_EXPORT int32_t pelq_repl_set_new_replica(pelq_repl_desc_t desc, const char* path) {
  return Set(desc, &KivoDBReplParam::newreplica, path, {!path, "new replica pointer is NULL"});
}

KIVO_EXPORT int32_t pelq_repl_set_sync(pelq_repl_desc_t desc, bool on) {
  return Set(desc, &KivoDBReplParam::sync, on);
}

KIVO_EXPORT int32_t pelq_repl_set_pause(pelq_repl_desc_t desc, bool on) {
  return Set(desc, &KivoDBReplParam::pause, on);
}

KIVO_EXPORT int32_t pelq_repl_set_throttle(pelq_repl_desc_t desc, bool on) {
  return Set(desc, &KivoDBReplParam::throttle, on);
}

KIVO_EXPORT int32_t pelq_repl_set_encrypt(pelq_repl_desc_t desc, bool on) {
  return Set(desc, &KivoDBReplParam::encrpt, on);
}

KIVO_EXPORT int32_t pelq_repl_set_mmaster(pelq_repl_desc_t desc, bool on) {
  return Set(desc, &KivoDBReplParam::multimaster, on);
}

KIVO_EXPORT int32_t pelq_repl_desc_set_use_existing_replica(pelq_repl_desc_t desc, bool on) {
  return Set(desc, &KivoDBReplParam::ereplica, on);
}

// Keeps the bits of the enum as a 32-bit number, so a value outside the named ones survives until
// pelq_repl_get_compress copies it back. std::bit_cast does not compile if the sizes differ.
KIVO_EXPORT int32_t pelq_repl_set_cmprs(pelq_repl_desc_t desc, hb_compression_type_t type) {
  return Set(desc, &KivoDBReplParam::compress, std::bit_cast<int32_t>(type));
}

KIVO_EXPORT int32_t pelq_repl_add_col(pelq_repl_desc_t desc, const char* col, size_t size) {
  return Change(desc, {!col, "column pointer is NULL"}, [&](KivoDBReplParam& param) {
    const FamQual column = SplitColumn(col, size);
    // An empty text asks for all column families and leaves cfmap alone.
    if (column.family.empty() && !column.qualifier) {
      param.allowAllCf = true;
    } else if (column.qualifier.value_or("").empty()) {
      // "cf" and "cf:" both mean the whole family. Clearing creates the family if needed and drops
      // qualifiers added before, because an empty set is what stands for the whole family.
      param.cfmap[column.family].clear();
    } else {
      param.cfmap[column.family].insert(*column.qualifier);
    }
  });
}

KIVO_EXPORT int32_t pelq_repl_remove_col(pelq_repl_desc_t desc, const char* col, size_t size) {
  return Change(desc, {!col, "column pointer is NULL"}, [&](KivoDBReplParam& param) {
    const FamQual column = SplitColumn(col, size);
    const auto family = param.cfmap.find(column.family);
    // The erase is part of the test: it removes the qualifier, and a count of 0 means it was not
    // there. Without a qualifier in the text only the family has to exist.
    if (family == param.cfmap.end() ||
        (column.qualifier && family->second.erase(*column.qualifier) == 0)) {
      return PELQ_ERR_NO_SUCH_COLUMN;
    }
    // With cf holding just {a}, removing "cf:a" leaves an empty set. That would now mean the whole
    // family, so the family has to go as well.
    if (!column.qualifier || family->second.empty()) param.cfmap.erase(family);
    return 0;
  });
}

KIVO_EXPORT int32_t pelq_repl_clear_col(pelq_repl_desc_t desc) {
  return Change(desc, {}, [](KivoDBReplParam& param) { param.cfmap.clear(); });
}

// The end is reported as a null descriptor, not as an error. Each descriptor handed out is a copy
// owned by the caller, who destroys it separately.
KIVO_EXPORT int32_t pelq_repl_list_next_desc(pelq_repl_desc_iter_t iter, pelq_repl_desc_t* desc) {
  return Checked({{!iter, "iterator is NULL"}, {!desc, kNoOutput}},
                 [&] { *desc = NextEntry(*static_cast<TableListResponse*>(iter)).release(); });
}

// For a caller's descriptor this is the source path as it was set. For a listed entry it is the
// table named in that entry: the replica in a listing of replicas, the upstream in a listing of
// upstreams.
KIVO_EXPORT int32_t pelq_repl_get_table(pelq_repl_desc_t desc, char** table) {
  return Read(desc, table, nullptr, [&](KivoDBReplHandle& repl) {
    if (int err = Refuse({{!repl.gFlag && !repl.param.table, "src table is NULL"}})) return err;
    TableDesc& entry = repl.tdc;
    // The table path brings its own leading slash: cluster c1 and path /t give /kivo/c1/t.
    const auto pathOf = [](const auto& told) {
      return "/kivo/" + told.clustername() + told.tablepath();
    };
    const std::string path = !repl.gFlag   ? repl.param.table
                             : entry.uflag ? pathOf(entry.udesc)
                                           : pathOf(entry.desc);
    if (entry.table != path) entry.table = path;  // else what was lent before stays good
    *table = entry.table.data();
    return 0;
  });
}

// Writes into a buffer inside the descriptor, which a repeated call fills again. 32 hex digits, 4
// dashes and the final null take 37 bytes.
KIVO_EXPORT int32_t pelq_repl_stats_get_uuid(pelq_repl_desc_t desc, char** uuid) {
  return Read(desc, uuid, nullptr, [&](KivoDBReplHandle& repl) {
    TableDesc& entry = repl.tdc;
    const std::string& raw = entry.uflag ? entry.udesc.tableuuid() : entry.desc.tableuuid();
    return Checked({{raw.size() < 16, "table descriptor has no uuid"}}, [&] {
      char* end = *uuid = entry.uuid;
      for (int i = 0; i < 16; ++i) {
        // Dashes before bytes 4, 6, 8 and 10 give groups of 8, 4, 4, 4 and 12 digits.
        if (i == 4 || i == 6 || i == 8 || i == 10) *end++ = '-';
        // Without the cast a byte such as 0xab could be sign-extended and count as eight digits,
        // moving `end` too far. Size 3 holds two digits and a null, which the next round
        // overwrites.
        end += snprintf(end, 3, "%02x", static_cast<uint8_t>(raw[i]));
      }
    });
  });
}

KIVO_EXPORT int32_t pelq_repl_get_pause(pelq_repl_desc_t desc, bool* on) {
  // Upstream entries have a pause flag in their own message, so they are read from udesc here. A
  // null desc falls through to ReadFlag, which refuses it.
  if (desc && ReplHandle(desc).tdc.uflag) {
    return Read(desc, on, nullptr, [&](auto& repl) { *on = repl.tdc.udesc.ispaused(); });
  }
  return ReadFlag(desc, on, &KivoDBReplParam::pause, &TableReplicaDesc::ispaused, nullptr);
}

KIVO_EXPORT int32_t pelq_repl_get_throttle(pelq_repl_desc_t desc, bool* on) {
  return ReadFlag(desc, on, &KivoDBReplParam::throttle, &TableReplicaDesc::throttle,
                  "upstream list has no throttle field");
}

KIVO_EXPORT int32_t pelq_repl_desc_get_issynchronous(pelq_repl_desc_t desc, bool* on) {
  return ReadFlag(desc, on, &KivoDBReplParam::sync, &TableReplicaDesc::synchronous,
                  "upstream list has no synchronous field");
}

KIVO_EXPORT int32_t pelq_repl_desc_get_isencrpted(pelq_repl_desc_t desc, bool* on) {
  return ReadFlag(desc, on, &KivoDBReplParam::encrpt, &TableReplicaDesc::encryptonwire,
                  "upstream list has no encryption field");
}

KIVO_EXPORT int32_t pelq_repl_get_compress(pelq_repl_desc_t desc, hb_compression_type_t* type) {
  return Read(desc, type, nullptr, [&](KivoDBReplHandle& repl) {
    if (const int32_t own = repl.param.compress.value_or(off); !repl.gFlag) {
      memcpy(type, &own, sizeof own);
      return;
    }
    // The same table that Describe uses to send the type, searched here in the other direction.
    for (const auto& [named, sent] : kReplCompressions) {
      if (repl.tdc.desc.compressonwire() == sent) *type = named;
    }
  });
}

// Only two answers exist for callers: any state other than replicating, such as waiting for a bulk
// load, is reported as a copy in progress.
KIVO_EXPORT int32_t pelq_repl_desc_get_replication_state(pelq_repl_desc_t desc,
                                                         hb_replication_state_t* state) {
  return Read(desc, state, nullptr, [&](KivoDBReplHandle& repl) {
    *state = repl.tdc.desc.rstate() == REPLICA_STATE_REPLICATING ? REPLICATING : COPY_IN_PROGRESS;
  });
}

KIVO_EXPORT int32_t pelq_repl_get_stats(pelq_repl_desc_t desc, hb_repl_stats_t* stats) {
  return Read(desc, stats, "upstream list has no stats",
              [&](KivoDBReplHandle& repl) { *stats = &repl.tdc.status; });
}

KIVO_EXPORT int32_t pelq_repl_get_columns(pelq_repl_desc_t desc, hb_repl_column_t** list,
                                          size_t* length) {
  // Folds both output pointers into the single null test of Read: if either is null, a null is
  // passed.
  return Read(desc, length ? list : nullptr, nullptr, [&](KivoDBReplHandle& repl) {
    // Built on the first successful call and lent again by later ones. The length does not count
    // the closing null.
    if (int err = repl.tdc.cfhList.empty() ? MakeColumnList(repl) : 0) return err;
    *list = repl.tdc.cfhList.data();
    *length = repl.tdc.cfList.size();
    return 0;
  });
}

KIVO_EXPORT int32_t pelq_repl_desc_get_family(pelq_repl_column_t col, char** text, size_t* length) {
  return ReadColumn(col, text, length, [](FamQual& column) { return &column.family; });
}

KIVO_EXPORT int32_t pelq_repl_desc_get_qualifier(pelq_repl_column_t col, char** text,
                                                 size_t* length) {
  return ReadColumn(col, text, length, [](FamQual& column) {
    return column.qualifier ? &*column.qualifier : nullptr;
  });
}

// Derived from pending puts alone; pending bytes and buckets are not looked at.
KIVO_EXPORT int32_t pelq_repl_stats_get_isuptodate(hb_repl_stats_t stats, bool* value) {
  return ReadStatistic(stats, value, [](const auto& status) { return status.putspending() == 0; });
}

KIVO_EXPORT int32_t pelq_repl_stats_get_minpendingts(hb_repl_stats_t stats, uint64_t* value) {
  return ReadStatistic(stats, value, &TableReplicaStatus::minpendingts);
}

KIVO_EXPORT int32_t pelq_repl_stats_get_maxpendingts(hb_repl_stats_t stats, uint64_t* value) {
  return ReadStatistic(stats, value, &TableReplicaStatus::maxpendingts);
}

KIVO_EXPORT int32_t pelq_repl_stats_get_bucketspending(hb_repl_stats_t stats, uint64_t* value) {
  return ReadStatistic(stats, value, &TableReplicaStatus::bucketspending);
}

KIVO_EXPORT int32_t pelq_repl_stats_get_bytespending(hb_repl_stats_t stats, uint64_t* value) {
  return ReadStatistic(stats, value, &TableReplicaStatus::bytespending);
}

KIVO_EXPORT int32_t pelq_repl_stats_get_putspending(hb_repl_stats_t stats, uint64_t* value) {
  return ReadStatistic(stats, value, &TableReplicaStatus::putspending);
}

KIVO_EXPORT int32_t pelq_repl_stats_get_copy_percentage(hb_repl_stats_t stats, uint8_t* value) {
  return ReadStatistic(stats, value, &TableReplicaStatus::copytablecompletionpct);
}

// Reports the first error of the status only, and 0 if there is none.
KIVO_EXPORT int32_t pelq_repl_stats_get_error_code(hb_repl_stats_t stats, int32_t* value) {
  return ReadStatistic(stats, value, [](const TableReplicaStatus& status) {
    return status.eerrors().empty() ? 0 : status.eerrors(0).ecode();
  });
}

// The pairs are matched by hand, and the two names do not always agree: set_replica stands for
// set_dst, for example.
KIVO_ALIAS(hb_create_repl_desc, pelq_create_repl);
KIVO_ALIAS(hb_repl_desc_set_src, pelq_repl_set_src);
KIVO_ALIAS(hb_repl_desc_set_replica, pelq_repl_set_dst);
KIVO_ALIAS(hb_repl_desc_add_column, pelq_repl_add_col);
KIVO_ALIAS(hb_repl_desc_remove_column, pelq_repl_remove_col);
KIVO_ALIAS(hb_repl_desc_clear_columns, pelq_repl_clear_col);
KIVO_ALIAS(hb_repl_desc_set_synchronous, pelq_repl_set_sync);
KIVO_ALIAS(hb_repl_desc_set_pause, pelq_repl_set_pause);
KIVO_ALIAS(hb_repl_desc_set_throttle, pelq_repl_set_throttle);
KIVO_ALIAS(hb_repl_desc_set_encryption, pelq_repl_set_encrypt);
KIVO_ALIAS(hb_repl_desc_set_compression, pelq_repl_set_cmprs);
KIVO_ALIAS(hb_repl_desc_set_multimaster, pelq_repl_set_mmaster);
KIVO_ALIAS(hb_repl_desc_set_use_existing_replica, pelq_repl_desc_set_use_existing_replica);
KIVO_ALIAS(hb_repl_desc_set_newreplica, pelq_repl_set_new_replica);
KIVO_ALIAS(hb_repl_desc_destroy, pelq_repl_destory_config);
KIVO_ALIAS(hb_repl_desc_get_table, pelq_repl_get_table);
KIVO_ALIAS(hb_repl_desc_get_replication_state, pelq_repl_desc_get_replication_state);
KIVO_ALIAS(hb_repl_desc_get_ispaused, pelq_repl_get_pause);
KIVO_ALIAS(hb_repl_desc_get_compression, pelq_repl_get_compress);
KIVO_ALIAS(hb_repl_desc_get_isthrottled, pelq_repl_get_throttle);
KIVO_ALIAS(hb_repl_get_column_list, pelq_repl_get_columns);
KIVO_ALIAS(hb_repl_get_stats, pelq_repl_get_stats);
KIVO_ALIAS(hb_repl_desc_get_isencrpted, pelq_repl_desc_get_isencrpted);
KIVO_ALIAS(hb_repl_desc_get_issynchronous, pelq_repl_desc_get_issynchronous);
KIVO_ALIAS(hb_repl_next_desc, pelq_repl_list_next_desc);
KIVO_ALIAS(hb_repl_desc_get_family, pelq_repl_desc_get_family);
KIVO_ALIAS(hb_repl_desc_get_qualifier, pelq_repl_desc_get_qualifier);
KIVO_ALIAS(hb_repl_stats_get_isuptodate, pelq_repl_stats_get_isuptodate);
// Takes a descriptor and not a statistics handle, despite the name on the right.
KIVO_ALIAS(hb_repl_desc_get_uuid, pelq_repl_stats_get_uuid);
KIVO_ALIAS(hb_repl_stats_get_minpendingts, pelq_repl_stats_get_minpendingts);
KIVO_ALIAS(hb_repl_stats_get_maxpendingts, pelq_repl_stats_get_maxpendingts);
KIVO_ALIAS(hb_repl_stats_get_bucketspending, pelq_repl_stats_get_bucketspending);
KIVO_ALIAS(hb_repl_stats_get_bytespending, pelq_repl_stats_get_bytespending);
KIVO_ALIAS(hb_repl_stats_get_putspending, pelq_repl_stats_get_putspending);
KIVO_ALIAS(hb_repl_stats_get_copy_table_percentage, pelq_repl_stats_get_copy_percentage);
KIVO_ALIAS(hb_repl_stats_get_error_code, pelq_repl_stats_get_error_code);

}  // extern "C"
