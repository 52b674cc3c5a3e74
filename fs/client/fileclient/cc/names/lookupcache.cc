/*
 * Walks paths through a table keyed by directory and name, where the file found for one name is
 * the directory for the next. Removals leave an entry without a file, and also raise a counter and
 * two marks that other caches read without the lock. Each entry carries the moment its question
 * was asked, which decides both its age and whether a removal came later.
 */
#include "fs/client/fileclient/cc/names/lookupcache.h"

#include <algorithm>
#include <mutex>

#include "fs/client/fileclient/cc/base/backoff.h"

namespace kivo::fs {
namespace {

// Also true for one that another thread learnt after `now`.
bool IsStale(const LookupCache::Moment& asked, uint64_t now) {
  // The unsigned difference wraps if `asked` is the later one: 1000 - 1001 is huge, so the entry
  // counts as stale.
  return now - asked.millis >= LookupCache::kLifetimeMillis;
}

bool LeadsUp(std::string_view path) { return path == ".." || path.starts_with("../"); }

}  // namespace

// Gives views into the caller's text: "//a//b" yields "a" and leaves "b". The min() turns npos,
// for a path of slashes only, into its size.
std::string_view NextName(std::string_view* path) {
  path->remove_prefix(std::min(path->find_first_not_of('/'), path->size()));
  const std::string_view name = path->substr(0, path->find('/'));
  path->remove_prefix(name.size());
  path->remove_prefix(std::min(path->find_first_not_of('/'), path->size()));
  return name;
}

LookupCache::Moment LookupCache::Now() const { return {NowMillis(), removals_}; }

void LookupCache::Insert(const Fid& parent, std::string_view name, const Fid& child, LinkType link,
                         uint32_t uid, const Moment& asked) {
  if (!enabled_ || name == "." || name == ".." || IsStale(asked, NowMillis())) return;
  std::lock_guard lock(mutex_);
  // Two may go for one that comes, so a backlog shrinks. This has to precede Find(), as it may
  // erase the entry found.
  DropStale(2);  // so that it grows no larger than what is still of use
  const auto known = entries_.Find({parent, name});
  // After removal 1, an answer asked for at count 0 is refused, and one asked for at count 1
  // replaces the entry.
  if (known != entries_.end() && known->value.asked.removals > asked.removals) return;
  entries_.PutLast({parent, name})->value = {child, link, uid, asked};
}

void LookupCache::Remove(const Fid& parent, std::string_view name) {
  std::lock_guard lock(mutex_);
  DropStale(2);
  const uint64_t removals = removals_ + 1;
  lastRemoval_[MarkOf(parent, name)] = removals;
  // The mark without a directory serves the check of paths whose directories are unknown.
  lastRemoval_[MarkOf({}, name)] = removals;
  // Set after the marks: a reader that sees the new count must find them raised, or it would miss
  // the removal.
  removals_ = removals;
  entries_.PutLast({parent, name})->value = {.child = {}, .asked = {NowMillis(), removals}};
}

LookupCache::Mark LookupCache::MarkOf(const Fid& parent, std::string_view name) {
  return std::hash<NameView>()({parent, name}) % kMarks;
}

bool LookupCache::IsRemovedSince(uint64_t removals, std::span<const Mark> names) const {
  return removals_ != removals &&
         std::ranges::any_of(names, [&](Mark name) { return lastRemoval_[name] > removals; });
}

bool LookupCache::IsRemovedSince(uint64_t removals, std::string_view path) const {
  while (removals_ != removals && !path.empty()) {
    if (lastRemoval_[MarkOf({}, NextName(&path))] > removals) return true;
  }
  return false;
}

void LookupCache::RemovePath(Fid start, std::string_view path) {
  std::lock_guard lock(mutex_);
  while (true) {
    const auto entry = entries_.Find({start, NextName(&path)});
    // An entry for a removal stays, since it holds back older answers. At the end of the path
    // NextName() gives an empty name, which is looked up like any other.
    if (entry == entries_.end() || entry->value.child == Fid()) return;
    // Copied before Erase() destroys the entry.
    start = entry->value.child;
    entries_.Erase(entry);
  }
}

void LookupCache::LookupPath(std::string_view* path, uint32_t uid, std::vector<Fid>* way,
                             int* volumeLinks, uint64_t* learnt) {
  const uint64_t now = NowMillis();
  std::shared_lock lock(mutex_);
  // `path` moves on only after a name is accepted, so on return it still starts with the name that
  // stopped the walk. `way` must not be empty.
  for (std::string_view rest = *path; !rest.empty(); *path = rest) {
    const auto entry = entries_.Find({way->back(), NextName(&rest)});
    if (entry == entries_.end() || LeadsUp(rest)) return;
    const Target& known = entry->value;
    if (known.child == Fid() || known.link == SYM_LNK || known.uid != uid ||
        IsStale(known.asked, now)) {
      return;
    }
    if (known.link == VOL_LNK) ++*volumeLinks;
    *learnt = std::min(*learnt, known.asked.millis);
    way->push_back(known.child);
  }
}

void LookupCache::ScanStaleEntries() {
  std::lock_guard lock(mutex_);
  DropStale(entries_.size());
}

// The caller holds the lock exclusively. It stops at the first fresh entry, so a stale one behind
// that waits: asked at 1000 but put in after one asked at 1200, it stays until 6200.
void LookupCache::DropStale(size_t max) {
  const uint64_t now = NowMillis();
  for (auto entry = entries_.begin();
       max > 0 && entry != entries_.end() && IsStale(entry->value.asked, now); --max) {
    entry = entries_.Erase(entry);
  }
}

}  // namespace kivo::fs
