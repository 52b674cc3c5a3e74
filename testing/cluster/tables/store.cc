/*
 * Applies mutations to a tablet's rows and reads them back through constraints. Both work on the
 * tablet of a Visit and rely on the lock it holds. Store picks StoreDocuments or StoreCells by the
 * schema; either leaves the stored values alone when a block cannot be read. Store then prunes
 * whatever is empty, which Newest needs, since it takes a column's first version without looking.
 * Versions that are too old or too many stay stored, and Lives hides them from reads.
 */
#include "testing/cluster/tables/store.h"

#include "testing/cluster/tables/documents.h"
#include "testing/rows/binary_row.h"

namespace kivo::fs::standin {
namespace {

// kNoTime stands for a time the writer left open. It becomes the visit's time, which is the same
// for the whole mutation.
int64_t TimeOf(const Visit& visit, int64_t given) {
  return given == rows::kNoTime ? visit.now : given;
}

// Versions are sorted newest first, so the tail from lower_bound on is as old as `time` or older:
// of 30, 20 and 10, deleting up to 20 leaves 30.
void DeleteUpTo(StoredFamily::Versions* versions, int64_t time) {
  versions->erase(versions->lower_bound(time), versions->end());
}

void DeleteUpTo(StoredFamily* family, int64_t time) {
  for (auto& [name, versions] : family->columns) DeleteUpTo(&versions, time);
}

// Deletes for the whole family come first, so a value of the same change survives them even at the
// same time. Token values are moved out of `change`. A column that only saw deletes may stay
// behind empty until Store prunes it.
void Apply(const Visit& visit, rows::BinaryRow* change, StoredFamily* family) {
  for (const rows::CellTime& time : change->deletes) DeleteUpTo(family, TimeOf(visit, time.cell));
  for (rows::Column& column : change->columns) {
    StoredFamily::Versions& versions = family->columns[column.name];
    for (rows::Token& token : column.tokens) {
      const int64_t time = TimeOf(visit, token.time.cell);
      if (token.kind == rows::Token::kDeleteAll) {
        DeleteUpTo(&versions, time);
      } else if (token.kind == rows::Token::kDeleteExact) {
        versions.erase(time);
      } else {
        versions[time] = std::move(token.value);
      }
    }
  }
}

// Servers merge rows column by column, and take what deletes a column's versions before its values.
bool IsInOrder(const rows::BinaryRow& row) {
  constexpr auto rank = [](const rows::Token& token) {
    return token.kind == rows::Token::kDeleteAll     ? 0
           : token.kind == rows::Token::kDeleteExact ? 1
                                                     : 2;
  };
  // With less_equal as the order, equal neighbours count as unsorted, so a column that comes twice
  // is refused. Tokens of equal rank may follow each other.
  return std::ranges::is_sorted(row.columns, std::ranges::less_equal(), &rows::Column::name) &&
         std::ranges::all_of(row.columns, [&](const rows::Column& column) {
           return std::ranges::is_sorted(column.tokens, {}, rank);
         });
}

// Calls function(family id, block) until it returns false.
template <class Function>
bool ForEachBlock(const Mutation& mutation, Function function) {
  // Blocks lie end to end in the order of the families: with lengths 10 and 20, the second starts
  // at 10.
  size_t at = 0;
  for (const FamilyValueIndex& family : mutation.row->families()) {
    if (!function(family.id(), mutation.blocks.substr(at, family.length()))) return false;
    at += family.length();
  }
  return true;
}

// Decodes every block before it touches the row, so a refused mutation changes nothing. A row
// delete goes before the changes, so that values sent along with it stay.
bool StoreCells(const Visit& visit, const Mutation& mutation, StoredRow* row) {
  std::vector<std::pair<int, rows::BinaryRow>> changes;
  const auto decode = [&](int id, std::string_view block) {
    rows::BinaryRow& row = changes.emplace_back(id, rows::BinaryRow()).second;
    return rows::DecodeRow(block, &row) && IsInOrder(row);
  };
  if (!ForEachBlock(mutation, decode)) return false;
  const CompressedRow& head = *mutation.row;
  if (head.isdelete()) {
    const int64_t time = head.has_timestamp() ? TimeOf(visit, head.timestamp()) : visit.now;
    for (auto& [id, family] : *row) DeleteUpTo(&family, time);
  }
  for (auto& [id, change] : changes) Apply(visit, &change, &(*row)[id]);
  return true;
}

// Merges into a copy and swaps it in only if every block merged. A delete starts from an empty
// row, whatever the times of the stored documents.
bool StoreDocuments(const Visit& visit, const Mutation& mutation, StoredRow* row) {
  const CompressedRow& head = *mutation.row;
  // The counter tells apart writes of the same millisecond. A time in the head replaces both parts
  // of the stamp.
  rows::Time stamp = {static_cast<uint64_t>(visit.now), ++visit.tablet->changes};
  if (head.timestamp() > 0 && head.timestamp() != rows::kNoTime) {
    stamp = {static_cast<uint64_t>(head.timestamp()), head.msuniq()};
  }
  StoredRow changed = head.isdelete() ? StoredRow() : *row;
  const bool stored = ForEachBlock(mutation, [&](int id, std::string_view block) {
    if (visit.schema->attr.isskareltable()) changed[id].block.clear();
    return MergeDocument(block, stamp, &changed[id].block);
  });
  if (stored) row->swap(changed);
  return stored;
}

// Whether the family keeps the version that has `newer` ones before it.
bool Lives(const Visit& visit, const SchemaFamily& family, int newer, int64_t time) {
  // `newer` counts from 0, and a maxversions of 0 still keeps one. With maxversions 3, minversions
  // 1, ttl 1000 and now 5000, the newest version lives at any age, while the second needs a time
  // above 4000.
  if (newer >= std::max(1, family.maxversions())) return false;
  return newer < family.minversions() || family.ttl() <= 0 || time > visit.now - family.ttl();
}

// An empty `wanted` means all columns. When no version is left the result is empty, and ReadRow
// lists no block for the family.
std::string ReadCells(const Visit& visit, const SchemaFamily& family, const StoredFamily& stored,
                      const RowConstraint& constraint, const std::set<std::string>& wanted) {
  rows::BinaryRow out{.base = visit.settings->compressedTimes ? visit.now : 0};
  for (const auto& [name, versions] : stored.columns) {
    if (!wanted.empty() && !wanted.contains(name)) continue;
    std::vector<rows::Token> tokens;
    int newer = 0;
    for (const auto& [time, value] : versions) {
      // Later versions are older and have more before them, so the first that does not live ends
      // the column. `newer` also counts versions that the time range skips, but the constraint's
      // limit counts only those taken: of 50, 40 and 30, with maxtimestamp 50 and a limit of 1, 40
      // is read if the family keeps two.
      if (!Lives(visit, family, newer++, time) || std::ssize(tokens) >= constraint.maxversions()) {
        break;
      }
      if (constraint.has_maxtimestamp() && time >= constraint.maxtimestamp()) continue;
      if (constraint.has_mintimestamp() && time < constraint.mintimestamp()) break;
      tokens.push_back({.time = {.cell = time}, .value = value});
    }
    if (!tokens.empty()) out.columns.push_back({name, std::move(tokens)});
  }
  return out.columns.empty() ? "" : rows::EncodeRow(out);
}

}  // namespace

int Store(Visit& visit, const Mutation& mutation) {
  // Checked before the row is made, so an unknown family leaves no trace.
  for (const FamilyValueIndex& family : mutation.row->families()) {
    if (!visit.schema->families.contains(family.id())) return EINVAL;
  }
  StoredRows& rows = visit.tablet->rows;
  // A row made here may come to nothing, through a failure or through deletes alone. The pruning
  // below then takes it out again, which is why it runs in either case.
  const auto row = rows.try_emplace(std::string(mutation.key)).first;
  const bool stored =
      (visit.schema->attr.json() ? StoreDocuments : StoreCells)(visit, mutation, &row->second);
  // Works from the inside out: columns without versions, then families without columns or block,
  // then the row itself.
  for (auto& [id, family] : row->second) {
    std::erase_if(family.columns, [](const auto& column) { return column.second.empty(); });
  }
  std::erase_if(row->second, [](const auto& family) {
    return family.second.columns.empty() && family.second.block.empty();
  });
  if (row->second.empty()) rows.erase(row);
  visit.tablet->written += mutation.key.size() + mutation.blocks.size();
  return stored ? 0 : EINVAL;
}

// The pointer leads into the tablet's map, so it is good only while the visit holds its lock and
// no Store has removed the row.
const StoredRow* FindRow(const Visit& visit, std::string_view key) {
  const auto row = visit.tablet->rows.find(key);
  return row == visit.tablet->rows.end() ? nullptr : &row->second;
}

const StoredFamily::Versions::value_type* Newest(const Visit& visit, const StoredRow* row,
                                                 int family, std::string_view column) {
  if (!row || !row->contains(family) || !visit.schema->families.contains(family)) return nullptr;
  const auto& columns = row->at(family).columns;
  const auto found = columns.find(column);
  if (found == columns.end()) return nullptr;
  const auto& newest = *found->second.begin();
  // With nothing newer, only the ttl can hide this version, and not even that if minversions is 1
  // or more.
  const SchemaFamily& settings = visit.schema->families.at(family).schfamily();
  return Lives(visit, settings, 0, newest.first) ? &newest : nullptr;
}

void ReadRow(const Visit& visit, const StoredRow& row, const RowConstraint& constraint,
             Blocks* blocks, std::string* data) {
  for (const auto& [id, stored] : row) {
    const auto family = visit.schema->families.find(id);
    if (family == visit.schema->families.end()) continue;  // deleted since
    if (visit.schema->attr.isskareltable() && !stored.block.empty() &&
        static_cast<int64_t>(rows::StampOf(stored.block).ms) < constraint.mintimestamp()) {
      continue;
    }
    bool named = false;
    bool whole = constraint.qualifiers().empty();
    std::set<std::string> wanted;
    // Several qualifiers may name the same family. Their columns add up, and one without columns
    // asks for the whole family.
    for (const Qualifier& qualifier : constraint.qualifiers()) {
      if (qualifier.family() != id) continue;
      named = true;
      whole = whole || qualifier.qualifiers().empty();
      wanted.insert(qualifier.qualifiers().begin(), qualifier.qualifiers().end());
    }
    // ReadCells takes an empty set for all columns. That is also why a family nobody named is kept
    // from it below: with only family 1 asked for, family 2 would be sent whole.
    if (whole) wanted.clear();
    const size_t before = data->size();
    if (visit.schema->attr.json()) {
      *data += ReadDocument(stored.block, constraint, whole, wanted);
    } else if (whole || named) {
      *data += ReadCells(visit, family->second.schfamily(), stored, constraint, wanted);
    }
    // A family that gave no bytes gets no entry; the others get the length of just what they
    // appended.
    if (data->size() == before) continue;
    FamilyValueIndex* block = blocks->Add();
    block->set_id(id);
    block->set_length(data->size() - before);
  }
}

}  // namespace kivo::fs::standin
