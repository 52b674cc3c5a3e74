/*
 * Computes what reads should give, in three independent parts that keep no state between calls.
 * VisibleCells gathers tokens by column and lets VisibleVersions choose among them, ReplayHistory
 * folds documents into one tree with Apply, and KeepPaths cuts a tree down with Keep.
 */
#include "testing/rows/reduce_model.h"

#include <algorithm>
#include <map>
#include <tuple>

namespace kivo::fs::standin::rows {
namespace {

struct Entered {
  auto When() const { return std::tuple(token.time.entry, token.time.uniq, sequence); }

  bool Hides(const Entered& value) const {
    const int64_t mine = token.time.cell, its = value.token.time.cell;
    // Strictly later: a delete entered at the same moment as a value leaves it visible. A later
    // delete at cell 7 hides a value at cell 5 if it is kDeleteAll, but not if it is kDeleteExact.
    return When() > value.When() && ((token.kind == Token::kDeleteAll && its <= mine) ||
                                     (token.kind == Token::kDeleteExact && its == mine));
  }

  Token token;
  int sequence;
};

std::vector<Token> VisibleVersions(const std::vector<Entered>& all, const CellLimits& limits) {
  std::map<int64_t, Entered, std::greater<>> byCell;
  for (const Entered& value : all) {
    if (value.token.kind != Token::kValue) continue;
    if (std::ranges::any_of(all, [&](const Entered& other) { return other.Hides(value); }))
      continue;
    Entered& best = byCell.emplace(value.token.time.cell, value).first->second;
    // At one cell time the last entered wins, and a tie goes to the greater bytes, so the order of
    // the tokens does not matter.
    if (std::pair(value.When(), value.token.value) > std::pair(best.When(), best.token.value)) {
      best = value;
    }
  }
  std::vector<Token> shown;
  int counted = 0;
  for (const auto& [cell, value] : byCell) {
    // Goes from the newest down. With `expired` 5 and `minVersions` 2, cells 8, 4 and 3 leave 8
    // and 4: one is counted before 4, two before 3.
    const bool expired = cell < limits.expired && counted >= limits.minVersions;
    if (cell >= limits.until || counted >= limits.maxVersions || expired) continue;
    counted++;
    if (cell >= limits.from) shown.push_back(value.token);
  }
  return shown;
}

void Apply(const Field& change, std::optional<Field>* field) {
  // Must precede the test of `created`: with both times set the old content goes first, while with
  // `created` alone a container of the same kind keeps its children.
  if (change.deleted) field->reset();
  // Takes the change without its children. The loop below applies them one by one, so nested
  // deletes do not end up in the tree as fields.
  if (change.created && (!*field || !change.container() || (*field)->kind != change.kind)) {
    *field = change;
    (*field)->children.clear();
  }
  // A change inside something that is not there has no effect.
  if (!*field) return;
  std::vector<Field>& children = (*field)->children;
  auto key = [](const Field& child) { return std::pair(child.name, child.index); };
  for (const Field& inner : change.children) {
    std::optional<Field> child;
    if (auto old = std::ranges::find(children, key(inner), key); old != children.end()) {
      child = *old;
      children.erase(old);
    }
    Apply(inner, &child);
    if (child) children.push_back(*child);
  }
  std::ranges::sort(children, {}, key);
}

// Each rest of a path begins with "." or "[", or is empty.
std::optional<Field> Keep(const Field& field, std::vector<std::string> rests) {
  for (size_t i = 0; i < rests.size(); i++) {
    if (rests[i].empty()) return field;
    // The shortened rest is examined by this same loop. "[].b" adds ".b", which finds b in a map;
    // "[]" alone adds an empty rest, which keeps the whole field.
    if (rests[i].starts_with("[]")) rests.push_back(rests[i].substr(2));
  }
  Field kept{.kind = field.kind, .name = field.name};
  for (size_t i = 0; i < field.children.size(); i++) {
    const Field& child = field.children[i];
    const std::string step = field.kind == kMap ? "." + child.name : "[" + std::to_string(i) + "]";
    std::vector<std::string> below;
    for (const std::string& rest : rests) {
      // Searching from 1 skips the sign that opens the step: ".a[0].b" splits into ".a" and
      // "[0].b".
      const size_t end = std::min(rest.find_first_of(".[", 1), rest.size());
      const std::string first = rest.substr(0, end);
      if (first == step || (first == "[]" && field.kind == kArray))
        below.push_back(rest.substr(end));
    }
    if (below.empty()) continue;
    if (auto part = Keep(child, below)) kept.children.push_back(*part);
  }
  return kept.children.empty() ? std::nullopt : std::optional(kept);
}

}  // namespace

std::vector<Column> VisibleCells(const std::vector<BinaryRow>& versions, const CellLimits& limits) {
  std::map<std::string, std::vector<Entered>> columns;
  std::vector<Entered> rowDeletes;
  for (size_t i = 0; i < versions.size(); i++) {
    // With a base all versions get 0 and entry times decide. Without one they get 0, -1, -2, so
    // the first counts as entered last.
    const int sequence = versions[i].base ? 0 : -static_cast<int>(i);
    for (const CellTime& time : versions[i].deletes) {
      rowDeletes.push_back({{Token::kDeleteAll, time}, sequence});
    }
    for (const Column& column : versions[i].columns) {
      for (const Token& token : column.tokens) columns[column.name].push_back({token, sequence});
    }
  }
  std::vector<Column> visible;
  for (auto& [name, tokens] : columns) {
    // A delete of the row acts on each column like a kDeleteAll of its own.
    tokens.insert(tokens.end(), rowDeletes.begin(), rowDeletes.end());
    if (auto shown = VisibleVersions(tokens, limits); !shown.empty())
      visible.push_back({name, shown});
  }
  return visible;
}

std::optional<Field> ReplayHistory(const std::vector<Doc>& versions) {
  std::optional<Field> row;
  for (const Doc& version : versions) Apply(version.root, &row);
  return row;
}

std::optional<Field> KeepPaths(const Field& root, const std::vector<std::string>& paths) {
  std::vector<std::string> rests;
  for (const std::string& path : paths) rests.push_back("." + path);
  return Keep(root, rests);
}

}  // namespace kivo::fs::standin::rows
