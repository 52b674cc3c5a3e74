// A plain model of a cluster's tree, for tests that do the same to both and compare.
#pragma once

#include <cerrno>
#include <map>
#include <string>
#include <vector>

#include "fs/proto/common.pb.h"

namespace kivo::fs::standin {

inline constexpr char kVolume[] = "/v";  // where a volume is mounted

inline std::string ParentOf(const std::string& path) { return path.substr(0, path.rfind('/')); }
inline std::string NameOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// A tree, by the paths that go through no link. The root's is empty.
class TreeModel {
 public:
  // What has a path; FTInval when nothing has.
  FileType TypeOf(const std::string& path) const {
    if (path.empty()) return FTDirectory;
    const auto found = nodes_.find(path);
    return found == nodes_.end() ? FTInval : found->second.type;
  }

  // Finds where a path leads: an error, or a path in a directory that exists.
  int Find(const std::string& path, bool resolveLast, std::string* found) const {
    int links = 0;
    return Find(path, resolveLast, &links, found);
  }

  int Make(const std::string& path, FileType type, const std::string& target = {}) {
    return nodes_.try_emplace(path, Node{type, target}).second ? 0 : EEXIST;
  }
  int Remove(const std::string& path, bool isDirectory) {
    const FileType type = TypeOf(path);
    if (type == FTInval) return ENOENT;
    if (isDirectory && type != FTDirectory) return ENOTDIR;
    if (!isDirectory && type == FTDirectory) return EISDIR;
    if (!Below(path).empty()) return ENOTEMPTY;
    nodes_.erase(path);
    return 0;
  }
  int RemoveTree(const std::string& path) {
    if (TypeOf(path) == FTDirectory) {
      for (const std::string& below : Below(path)) nodes_.erase(below);
    }
    return Remove(path, true);
  }
  int Rename(const std::string& from, const std::string& to) {
    const FileType moved = TypeOf(from), replaced = TypeOf(to);
    if (IsInVolume(from) != IsInVolume(to)) return EXDEV;
    if (moved == FTInval) return ENOENT;
    if (moved == FTDirectory && to.starts_with(from + '/')) return EINVAL;
    if (from == to) return 0;
    if (replaced != FTInval) {
      if ((moved == FTDirectory) != (replaced == FTDirectory)) {
        return replaced == FTDirectory ? EISDIR : ENOTDIR;
      }
      if (!Below(to).empty()) return ENOTEMPTY;
    }
    for (const std::string& below : Below(from)) {
      nodes_[to + below.substr(from.size())] = nodes_[below];
      nodes_.erase(below);
    }
    nodes_[to] = nodes_[from];
    nodes_.erase(from);
    return 0;
  }

  // Of a file that exists.
  std::string& ContentsOf(const std::string& path) { return nodes_.at(path).contents; }

  std::vector<std::string> Below(const std::string& directory) const {
    std::vector<std::string> below;
    for (auto i = nodes_.lower_bound(directory + '/');
         i != nodes_.end() && i->first.starts_with(directory + '/'); ++i) {
      below.push_back(i->first);
    }
    return below;
  }

 private:
  struct Node {
    FileType type;
    std::string target;  // of a link: from the root, or from where the link is
    std::string contents = {};
  };

  static bool IsInVolume(const std::string& path) {
    return path.starts_with(std::string(kVolume) + '/');
  }

  int Find(const std::string& path, bool resolveLast, int* links, std::string* found) const {
    if (path.empty()) {
      found->clear();
      return 0;
    }
    std::string parent;
    if (int err = Find(ParentOf(path), true, links, &parent)) return err;
    const FileType type = TypeOf(parent);
    if (type != FTDirectory) return type == FTInval ? ENOENT : ENOTDIR;
    const std::string name = NameOf(path);
    *found = name == ".." ? parent.empty() ? parent : ParentOf(parent) : parent + '/' + name;
    if (TypeOf(*found) != FTSymlink || !resolveLast) return 0;
    if (++*links > 31) return ELOOP;
    const std::string& target = nodes_.at(*found).target;
    return Find(target.starts_with('/') ? target : parent + '/' + target, true, links, found);
  }

  std::map<std::string, Node> nodes_;
};

}  // namespace kivo::fs::standin
