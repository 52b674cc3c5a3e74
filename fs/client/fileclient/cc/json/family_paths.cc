/*
 * Finds where the fields of a JSON table are stored. A field belongs to the family with the
 * longest path that leads to it, or to the default family when none does. A read of several fields
 * also takes the families beneath them; the places are gathered without repeats, sorted by id, and
 * turned into one qualifier for each family. The map from ids to paths either borrows a table,
 * which it reads without a lock, or guards one of its own.
 */
#include "fs/client/fileclient/cc/json/family_paths.h"

#include <algorithm>
#include <mutex>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Whether the field is the one at `path`, or lies within that.
bool LeadsTo(StringRef path, StringRef field) {
  // The character after the path decides: "a.b" leads to "a.b.c" and "a.b[1]", but not to "a.bc".
  // An empty path leads nowhere, though each field starts with it.
  return !path.empty() && field.starts_with(path) &&
         (field.size() == path.size() || field[path.size()] == '.' || field[path.size()] == '[');
}

}  // namespace

std::shared_lock<std::shared_mutex> CfIdPathMap::Reading() const {
  return isShared() ? std::shared_lock(lock_) : std::shared_lock<std::shared_mutex>();
}

const std::string* CfIdPathMap::Lookup(int id) const {
  const auto lock = Reading();
  const auto found = cfIdToPath_->find(id);
  return found == cfIdToPath_->end() ? nullptr : &found->second;
}

uint32_t CfIdPathMap::size() const {
  const auto lock = Reading();
  return cfIdToPath_->size();
}

std::string CfIdPathMap::ToString() const {
  using std::to_string;
  const auto lock = Reading();
  std::string text =
      "isShare(" + to_string(isShared()) + ", size(" + to_string(cfIdToPath_->size()) + ")\n";
  for (const auto& [id, path] : *cfIdToPath_) {
    text += "cfid(" + to_string(id) + "), cfPath(" + path + "), lookup(" + to_string(path.size()) +
            ":" + path + ")\n";
  }
  return text;
}

bool CfIdPathMap::InsertOrReplace(int id, StringRef path) {
  std::lock_guard lock(lock_);
  if (const auto old = own_.find(id); old != own_.end()) {
    if (old->second == path) return false;
    // The old node moves out whole, so a text that Lookup returned keeps its address and its bytes
    // after the lock is gone. Assigning to it in place would change it under a reader.
    replaced_.push_back(own_.extract(old));
  }
  own_.emplace(id, path);
  return true;
}

void CfIdPathMap::Clear() {
  std::lock_guard lock(lock_);
  own_.clear();
  replaced_.clear();
}

int GetFamilyNameAndId(Inode& table, StringRef inPath, ColFam* place) {
  const SchemaRef schema = table.schema();
  // Of the paths that lead to one field, the longest sorts last.
  for (auto family = schema->jsonPathToId.rbegin(); family != schema->jsonPathToId.rend();
       ++family) {
    // The family's path is cut off and "v" put in its place: under "a.b" the field "a.b.c" becomes
    // "v.c", and "a.b" itself just "v".
    const auto& [path, id] = *family;
    if (!LeadsTo(path, inPath)) continue;
    *place = {id, kdummyKeyName + std::string(inPath.substr(path.size())), path};
    return 0;
  }
  int id;
  if (int err = table.GetFamilyId(kJsonDefaultCF, &id)) {
    KTRACE(ApiCommon, Err, "ERROR: %d - cannot get default family id\n", err);
    return err;
  }
  *place = {static_cast<uint32_t>(id), std::string(inPath), kJsonDefaultCF};
  return 0;
}

int GetFamiliesOfFields(Inode& table, std::span<const StringRef> fields,
                        std::vector<ColFam>* places) {
  const SchemaRef schema = table.schema();
  const auto add = [&](ColFam place) {
    const auto isSame = [&](const ColFam& other) {
      return other.cfId == place.cfId && other.cfField == place.cfField;
    };
    if (std::ranges::none_of(*places, isSame)) places->push_back(std::move(place));
  };
  for (const StringRef field : fields) {
    ColFam place;
    if (int err = GetFamilyNameAndId(table, field, &place)) return err;
    add(std::move(place));
    // A read of "a" also needs the family at "a.b", which holds that part of it. The family at "a"
    // itself turns up here a second time, and `add` drops it.
    for (const auto& [path, id] : schema->jsonPathToId) {
      if (LeadsTo(field, path)) add({id, kdummyKeyName, path});
    }
  }
  // Stable, so that the fields of one family stay in the caller's order.
  std::ranges::stable_sort(*places, {}, &ColFam::cfId);
  return 0;
}

int getJsonRowConstraint(RowConstraint* constraint, Inode& table,
                         std::span<const StringRef> fields) {
  std::vector<ColFam> places;
  if (int err = GetFamiliesOfFields(table, fields, &places)) return err;
  constraint->set_maxversions(1);
  Qualifier* family = nullptr;
  for (const ColFam& place : places) {
    // Needs the order by id: places of one family are neighbours, so a new id starts the next
    // qualifier.
    if (!family || family->family() != static_cast<int>(place.cfId)) {
      family = constraint->add_qualifiers();
      family->set_family(place.cfId);
    }
    family->add_qualifiers(place.cfField);
  }
  return 0;
}

}  // namespace kivo::fs
