/*
 * Merges changes into encoded documents and reads selected parts of them back. MergeDocument
 * decodes the change and the stored block, lets one Merger walk both trees and encodes the
 * outcome, unless the change can be stored as it is. ReadDocument and FieldAt turn text paths into
 * steps and follow them down the tree, the first to cut away what no path leads to, the second to
 * find one field. The merge relies on children being sorted by name and index.
 */
#include "testing/cluster/tables/documents.h"

#include <algorithm>

#include "fs/proto/dbserver.pb.h"

namespace kivo::fs::standin {
namespace {

using rows::Field;

// One step of a path: the name of a field, or the position of an element ("" for all of them).
struct Step {
  bool element;
  std::string text;

  bool Leads(const Field& container, size_t position) const {
    if (container.kind == rows::kMap) return !element && container.children[position].name == text;
    return element && (text.empty() || text == std::to_string(position));
  }
};
using Path = std::vector<Step>;

Path ParsePath(std::string_view text) {
  // The first step names a field of the root. The text a.b[2].c gives the steps a, b, element 2
  // and c. Within quotes, dots and brackets are plain text, so "a.b".c gives just a.b and c.
  Path path = {{false, ""}};
  char quote = 0;
  for (const char c : text) {
    if (c == quote || (!quote && (c == '`' || c == '"'))) {
      quote = quote ? 0 : c;
    } else if (!quote && (c == '.' || c == '[')) {
      path.push_back({c == '[', ""});
    } else if (quote || c != ']') {
      path.back().text += c;
    }
  }
  return path;
}

// Drops what none of the paths leads to from `depth` on. Returns whether anything is left.
bool Project(Field* field, const std::vector<const Path*>& paths, size_t depth) {
  for (const Path* path : paths) {
    if (path->size() == depth) return true;
  }
  std::vector<Field> kept;
  for (size_t i = 0; i < field->children.size(); ++i) {
    std::vector<const Path*> further;
    for (const Path* path : paths) {
      if ((*path)[depth].Leads(*field, i)) further.push_back(path);
    }
    Field& child = field->children[i];
    if (further.empty() || !Project(&child, further, depth + 1)) continue;
    // A kept element notes its old position, so a[3] alone still reads as element 3 and not 0.
    if (field->kind == rows::kArray) child.index = {.time = {i, 0}};
    kept.push_back(std::move(child));
  }
  field->children = std::move(kept);
  return !field->children.empty();
}

// Whether a field is data as it stands: no marker, operation or partial update is in it.
bool IsWhole(const Field& field) {
  return field.op == rows::kNoOp && !field.marksDelete() && (field.created || !field.updated) &&
         std::all_of(field.children.begin(), field.children.end(), IsWhole);
}

class Merger {
 public:
  explicit Merger(rows::Time stamp) : stamp_(stamp) {}

  bool ok() const { return ok_; }

  // What becomes of a field; nothing when it is gone.
  std::optional<Field> Merged(std::optional<Field> old, const Field& change) {
    if (change.op == rows::kDelete || change.marksDelete()) return {};
    // What was never created is no value: a family that is deleted gets such a null.
    if (change.updated && !change.created && !change.op && !change.container()) return old;
    const bool combines = change.op == rows::kAppend || change.op == rows::kIncrement;
    const bool replaces = change.op == rows::kSet || change.op == rows::kSetOrReplace;
    // Without an old value an append or increment falls through and its operand becomes the value:
    // adding 5 to nothing stores 5.
    if (old && combines && !change.container()) return Combined(*std::move(old), change);
    if (change.deleted || replaces) old.reset();
    const bool partial = change.container() && change.updated && !change.created && !change.op;
    const bool continues = old && change.container() && old->kind == change.kind;
    Field merged = continues ? *old : change;
    if (!continues) {
      merged.children.clear();
      merged.op = rows::kNoOp;
      merged.created = stamp_;
      merged.deleted = {};
      if (old) merged.index = old->index;
    }
    merged.updated = stamp_;
    for (const Field& child : change.children) MergeChild(&merged, child);
    // A partial update with nothing to add must not create its container: deleting a.b where a is
    // missing or a text leaves a as it was.
    if (partial && !continues && merged.children.empty()) return old;
    return merged;
  }

 private:
  Field Combined(Field old, const Field& change) {
    const auto real = [](const Field& f) {
      return f.kind == rows::kFloat || f.kind == rows::kDouble;
    };
    const auto whole = [](const Field& f) {
      return f.kind >= rows::kInt8 && f.kind <= rows::kInt64;
    };
    if (change.op == rows::kAppend) {
      ok_ =
          ok_ && old.kind == change.kind && (old.kind == rows::kText || old.kind == rows::kBinary);
      old.bytes += change.bytes;
    } else if (real(old) && (real(change) || whole(change))) {
      const double step = real(change) ? change.real() : static_cast<double>(change.number);
      old.number = rows::Real(old.kind, old.real() + step).number;
    } else {
      ok_ = ok_ && whole(old) && whole(change);
      // Added as unsigned, so an overflow wraps around instead of being undefined.
      old.number = static_cast<uint64_t>(old.number) + change.number;
    }
    old.updated = stamp_;
    return old;
  }

  void MergeChild(Field* container, const Field& change) {
    std::vector<Field>& children = container->children;
    const auto before = [](const Field& a, const Field& b) {
      return std::tie(a.name, a.index) < std::tie(b.name, b.index);
    };
    auto place = std::lower_bound(children.begin(), children.end(), change, before);
    bool found = place != children.end() && !before(change, *place);
    Field placed;
    const Field* next = &change;
    // An absolute index counts the elements that have identities; beyond them it appends.
    if (container->kind == rows::kArray && !change.index.associative && !children.empty() &&
        children[0].index.associative) {
      found = change.index.time.ms < children.size();
      place = found ? children.begin() + change.index.time.ms : children.end();
      placed = change;
      // Elements added by one change share its stamp, so the counter tells them apart. In an array
      // of three, index 7 becomes the fourth element.
      placed.index =
          found ? place->index : rows::Index{true, stamp_, {static_cast<char>(added_++)}};
      next = &placed;
    }
    // Worked out from a copy before the old child is erased. erase returns the place it leaves, so
    // the result goes back there and the order holds; without a result the child is gone.
    std::optional<Field> merged = Merged(found ? std::optional(*place) : std::nullopt, *next);
    if (found) place = children.erase(place);
    if (merged) children.insert(place, *std::move(merged));
  }

  const rows::Time stamp_;
  uint8_t added_ = 0;
  bool ok_ = true;
};

}  // namespace

bool MergeDocument(std::string_view change, rows::Time stamp, std::string* block) {
  rows::Doc incoming;
  if (!rows::DecodeDoc(change, &incoming, stamp)) return false;
  // A complete document that replaces everything needs no merge: its own bytes are stored with the
  // new stamp.
  if ((block->empty() || incoming.root.deleted) && incoming.root.created &&
      IsWhole(incoming.root)) {
    *block = rows::Stamped(change, stamp);
    return true;
  }
  rows::Doc stored;
  std::optional<Field> old;
  if (rows::DecodeDoc(*block, &stored)) old = std::move(stored.root);
  Merger merger(incoming.stamp);
  std::optional<Field> root = merger.Merged(std::move(old), incoming.root);
  *block = root ? rows::EncodeDoc({.stamp = incoming.stamp, .root = *std::move(root)}).value() : "";
  // False here means that an append or increment did not fit the kind of its field; block has been
  // rewritten by then.
  return merger.ok();
}

std::string ReadDocument(const std::string& block, const RowConstraint& constraint, bool whole,
                         const std::set<std::string>& paths) {
  if (whole && !constraint.idonlyprojection()) return block;
  // These constraints ask for a document even if no field is left in it.
  const bool evenEmpty = constraint.readallcfs() || constraint.idonlyprojection();
  rows::Doc doc;
  if ((paths.empty() && !evenEmpty) || !rows::DecodeDoc(block, &doc)) return "";
  std::vector<Path> parsed;
  std::vector<const Path*> all;
  // The pointers in all refer to elements of parsed, so it must not reallocate while it grows.
  parsed.reserve(paths.size());
  for (const std::string& path : paths) all.push_back(&parsed.emplace_back(ParsePath(path)));
  return Project(&doc.root, all, 0) || evenEmpty ? rows::EncodeDoc(doc).value() : "";
}

const Field* FieldAt(const Field& root, std::string_view path) {
  const Field* field = &root;
  // The first child that matches is taken, so an element step with empty text leads to the first
  // element only.
  for (const Step& step : ParsePath(path)) {
    size_t i = 0;
    while (i < field->children.size() && !step.Leads(*field, i)) ++i;
    if (i == field->children.size()) return nullptr;
    field = &field->children[i];
  }
  return field;
}

}  // namespace kivo::fs::standin
