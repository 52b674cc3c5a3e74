/*
 * Draws random rows, documents, histories and paths from one seeded engine. Each draw moves the
 * engine on, so adding, dropping or reordering one changes what follows for the same seed. AnyRow
 * and AnyDoc reach for odd sizes and widths, while RowVersion and History keep to few names and
 * close times so that versions touch the same things. History replays its own earlier versions
 * through the model before it adds the next, so that a change can aim at something that exists.
 */
#include "testing/rows/random_rows.h"

#include <algorithm>
#include <map>

#include "testing/rows/reduce_model.h"

namespace kivo::fs::standin::rows {
namespace {

constexpr int64_t kNow = 1'800'000'000'000;

}  // namespace

// Mostly just below or at a power of 256, where widths change.
uint64_t RandomRows::OfAnyWidth(int maxBits) {
  // Picks a width of 0, 8, 16 and so on up to maxBits. With maxBits 16 the edge values are 0 or 1,
  // 255 or 256, and 65535: at full width the + 1 is left out, so that the result still fits.
  const int bits = 8 * Below(maxBits / 8 + 1);
  // Shifting a 64-bit number by 64 is undefined, hence the case of its own.
  const uint64_t ones = bits == 64 ? UINT64_MAX : (uint64_t{1} << bits) - 1;
  if (OneIn(2)) return random_() & ones;
  return OneIn(2) || bits == maxBits ? ones : ones + 1;
}

std::string RandomRows::Bytes(size_t size) {
  std::string bytes(size, 'x');
  // The first 16 bytes are all random, then the step grows with the position: 2 from byte 16, 3
  // from byte 32. Long strings thus cost few draws.
  for (size_t i = 0; i < size; i += 1 + i / 16) bytes[i] = static_cast<char>(random_());
  return bytes;
}

BinaryRow RandomRows::AnyRow(bool compressed) {
  // At most 2^39 - 1 away from kNow, which is more than three times that, so the time stays
  // positive.
  auto time = [&] { return kNow + (OneIn(2) ? 1 : -1) * static_cast<int64_t>(OfAnyWidth(40) / 2); };
  BinaryRow row{.base = compressed ? kNow : 0};
  for (int columns = 1 + Below(4); columns > 0; columns--) {
    Column& column = row.columns.emplace_back(Column{Bytes(OfAnyWidth(OneIn(8) ? 16 : 8)), {}});
    for (int tokens = 1 + Below(4); tokens > 0; tokens--) {
      constexpr Token::Kind kKinds[] = {Token::kDeleteAll, Token::kDeleteExact,
                                        Token::kExternalFile, Token::kValue, Token::kValue};
      Token token{.kind = kKinds[Below(5)], .time = {time()}};
      if (compressed) token.time.uniq = OfAnyWidth(32);
      // In a compressed row a quarter of the tokens keep the default entry time, a quarter enter
      // at their cell time and half draw another.
      if (compressed && !OneIn(4)) token.time.entry = OneIn(3) ? token.time.cell : time();
      if (token.kind == Token::kExternalFile) token.value = Bytes(12);
      if (token.kind == Token::kValue)
        token.value = Bytes(OfAnyWidth(OneIn(4) ? 16 : 8) + Below(2));
      column.tokens.push_back(token);
    }
  }
  return row;
}

Time RandomRows::Near(Time parent) {
  // Covers both an absent parent time and kParentTime itself, so an unstamped document passes
  // kParentTime down through its levels.
  if (parent.ms <= 1) return kParentTime;
  if (OneIn(3)) return parent;
  // Less than half of the parent's ms, so the result stays above 1 and cannot be taken for an
  // absent time or kParentTime. A parent at 4 gives 3, 4 or 5.
  const uint64_t distance = std::min(OfAnyWidth(40), parent.ms / 2 - 1);
  return {OneIn(2) ? parent.ms + distance : parent.ms - distance,
          OneIn(2) ? parent.uniq : static_cast<uint32_t>(OfAnyWidth(32))};
}

void RandomRows::AnyTimes(Field* field, Time parent) {
  for (Time* time : {&field->created, &field->updated, &field->deleted}) {
    if (!OneIn(4)) *time = Near(parent);
  }
}

Field RandomRows::AnyField(Time parent, int depth, Doc* doc) {
  // Containers stop at depth 3, which ends the recursion through AnyChildren. 1 + Below(kBinary)
  // covers the kinds before kMap.
  const auto kind = static_cast<Kind>(depth < 4 && OneIn(5) ? kMap + Below(2) : 1 + Below(kBinary));
  Field field{.kind = kind};
  AnyTimes(&field, parent);
  const uint64_t number = OfAnyWidth(64);
  if (kind == kBool) field.number = number & 1;
  // The cast keeps the sign, so a low byte of 255 is stored as -1. A float's 32 bits are kept
  // unsigned instead.
  if (kind == kInt8) field.number = static_cast<int8_t>(number);
  if (kind == kInt16) field.number = static_cast<int16_t>(number);
  if (kind == kInt32) field.number = static_cast<int32_t>(number);
  if (kind == kFloat) field.number = static_cast<uint32_t>(number);
  if (kind == kInt64 || kind == kDouble || (kind >= kDate && kind <= kInterval))
    field.number = number;
  if (kind == kText || kind == kBinary) {
    field.bytes = Bytes(OneIn(2)   ? Below(16)
                        : OneIn(4) ? 250 + Below(4)
                                   : OfAnyWidth(16) + Below(2));
  }
  if (kind == kDecimal) {
    field.bytes = Bytes(Below(20));
    field.precision = OfAnyWidth(32);
    field.scale = OfAnyWidth(32);
  }
  // The children's times are drawn around `updated`; where that is absent, theirs are kParentTime
  // or absent.
  if (field.container()) AnyChildren(&field, field.updated, depth + 1, doc);
  doc->hasDeletes |= field.marksDelete();
  return field;
}

void RandomRows::AnyChildren(Field* container, Time parent, int depth, Doc* doc) {
  std::map<std::string, Field> fields;
  for (int count = Below(8); count > 0; count--) {
    Field child = AnyField(parent, depth, doc);
    if (container->kind == kMap) {
      constexpr size_t kAroundLimits[] = {0, 10, 31, 122, 250, 254};
      child.name = Bytes(OneIn(100) ? 65535 + Below(2) : kAroundLimits[Below(6)] + Below(4));
      child.order = OneIn(3) ? 250 + Below(4) : OfAnyWidth(24);
      // The map sorts by name, and a later field replaces one of the same name, so the children
      // come out sorted and distinct.
      fields[child.name] = child;
      continue;
    }
    child.index = {.time = {OfAnyWidth(32), 0}};
    if (!OneIn(3))
      child.index = {true, doc->stamp ? Near(doc->stamp) : Time(), Bytes(1 + Below(4))};
    container->children.push_back(child);
  }
  for (auto& [name, field] : fields) container->children.push_back(std::move(field));
}

Doc RandomRows::AnyDoc(bool stamped) {
  Doc doc;
  if (stamped) doc.stamp = {kNow, static_cast<uint32_t>(OfAnyWidth(32))};
  AnyTimes(&doc.root, doc.stamp);
  AnyChildren(&doc.root, doc.stamp, 1, &doc);
  return doc;
}

BinaryRow RandomRows::RowVersion(bool withEntryTimes) {
  // Up to `most` different cell times, the newest first.
  auto times = [&](int most) {
    // Keyed by cell time: a repeat overwrites, so fewer than `count` may remain.
    std::map<int64_t, CellTime, std::greater<>> byCell;
    for (int count = Below(most + 1); count > 0; count--) {
      CellTime time{.cell = 1 + static_cast<int64_t>(Below(10))};
      if (withEntryTimes) time = {time.cell, 100 + static_cast<int64_t>(Below(3)), OneIn(2)};
      byCell[time.cell] = time;
    }
    std::vector<CellTime> result;
    for (const auto& [cell, time] : byCell) result.push_back(time);
    return result;
  };
  // A base other than 0 makes VisibleCells go by entry times instead of the order of the versions.
  BinaryRow row{.base = withEntryTimes ? 90 + static_cast<int64_t>(Below(20)) : 0};
  if (OneIn(4)) row.deletes = times(2);
  for (const char* name : {"", "a", "ab", "b"}) {
    Column column{name, {}};
    for (Token::Kind kind : {Token::kDeleteAll, Token::kDeleteExact, Token::kValue}) {
      // For a delete the limit is 2 in one of three draws and otherwise 0, which yields no times.
      for (const CellTime& time : times(kind == Token::kValue ? 4 : 2 * OneIn(3))) {
        column.tokens.push_back({kind, time, kind == Token::kValue ? Name() : ""});
      }
    }
    if (!column.tokens.empty()) row.columns.push_back(column);
  }
  return row;
}

// A value that is written whole. A map or an array that is not `deleted` too merges into the old.
Field RandomRows::Whole(Kind kind, Time now, int depth) {
  // `created` is set for kNull too, which makes it a stored null: marksDelete wants a null without
  // it.
  Field field{.kind = kind, .created = now, .updated = now, .deleted = OneIn(3) ? now : Time()};
  if (kind == kInt32) field.number = Below(1000);
  if (kind == kText) field.bytes = std::to_string(Below(1000));
  for (char place = 'a'; field.container() && place <= 'c'; place++) {
    if (OneIn(3)) continue;
    constexpr Kind kKinds[] = {kNull, kInt32, kText, kMap, kMap, kArray, kArray};
    Field& child =
        field.children.emplace_back(Whole(kKinds[Below(depth < 3 ? 7 : 3)], now, depth + 1));
    if (kind == kMap) child.name = {place};
    if (kind == kArray) child.index = {true, now, {place}};
  }
  return field;
}

// Deletes or writes one child of a map or an array, or changes something inside it.
Field RandomRows::ChangeInside(const Field& container, Time now, Doc* version) {
  // Without `created`, Apply changes the container that is there and does not make one.
  Field change{.kind = container.kind, .updated = now};
  // Below(0) would divide by zero.
  if (container.children.empty()) return change;
  const Field& old = container.children[Below(container.children.size())];
  // This deletes the child, unless a branch below replaces it.
  Field child{.kind = kNull, .updated = now, .deleted = now};
  if (old.container() && !OneIn(3)) {
    child = ChangeInside(old, now, version);
  } else if (OneIn(2)) {
    constexpr Kind kKinds[] = {kInt32, kText, kMap, kArray};
    child = Whole(kKinds[Below(4)], now, 2);
  }
  version->hasDeletes |= child.marksDelete();
  // Apply finds the old child by name and index, and neither Whole nor ChangeInside sets them on
  // what it returns.
  child.name = old.name;
  child.index = old.index;
  change.children = {child};
  return change;
}

std::vector<Doc> RandomRows::History(int length) {
  std::vector<Doc> versions;
  Time now{kNow, 0};
  while (length-- > 0) {
    // Times grow strictly, either by uniq within the same ms or by 1 to 70000 ms with uniq back at
    // 0.
    now = OneIn(2) ? Time{now.ms, now.uniq + 1} : Time{now.ms + 1 + Below(70000), 0};
    // Has to come before emplace_back, or the replay would include the new version while it is
    // still empty.
    const std::optional<Field> row = ReplayHistory(versions);
    Doc& version = versions.emplace_back(Doc{.stamp = now});
    if (OneIn(12)) {
      // Deleted without `created`: Apply drops the row and puts nothing in its place.
      version.root = {.updated = now, .deleted = now};
    } else if (!row || OneIn(3)) {
      version.root = Whole(kMap, now, 1);
    } else {
      version.root = ChangeInside(*row, now, &version);
    }
  }
  return versions;
}

std::vector<std::string> RandomRows::Paths() {
  // Drawn once for all paths, so one set does not mix "[]" with numbered steps.
  const bool everyElement = OneIn(2);
  std::vector<std::string> paths(1 + Below(4));
  for (std::string& path : paths) {
    path = Name();
    for (int more = Below(3); more > 0; more--) {
      path += OneIn(2) ? "." + Name() : everyElement ? "[]" : "[" + std::to_string(Below(3)) + "]";
    }
  }
  return paths;
}

}  // namespace kivo::fs::standin::rows
