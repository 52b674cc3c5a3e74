// Paths as callers give them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kivo::fs {

// The path within a URI: "kivofs://cluster/a", "kivofs:/a" and "/a" all give "/a", "a" stays. Null
// for a URI of another scheme, or without a path.
const char* parsePath(const char* uri);

// The cluster that a path names, "c1" of "/kivo/c1/a"; the first of the clusters file when it names
// none. Empty for "/kivo/".
std::string parseClusterName(std::string_view path, bool* uriHasCluster = nullptr);

// The path of a table that is named in the style of the HBase interface, by the rules of the site
// file. Nothing when none applies.
std::optional<std::string> getTablePath(std::string_view tableName);

// Drops doubled slashes, and one at the end. EINVAL for an empty path.
[[nodiscard]] int normalize(std::string* path);

// The directory in which relative paths begin, at first /user/$USERNAME. $USERNAME stands for
// the process's user.
std::string getWorkingDirectory();
[[nodiscard]] int setWorkingDirectory(const std::string& path);

// A relative path from there on, an absolute one as it is.
std::string AbsolutePath(std::string_view path);

// The whole path that a caller means. EINVAL for what parsePath refuses, ENAMETOOLONG for more than
// kMaxPath characters.
inline constexpr size_t kMaxPath = 4095;
[[nodiscard]] int FullPath(const char* path, std::string* full);

// Takes the last name off a path. EINVAL when there is none: for the root, "." and "..".
[[nodiscard]] int SplitPath(std::string_view path, std::string* parent, std::string* leaf);

// The rights of what is made with a mode, less those that the site file's umask takes away.
int getModeBits(int mode);

}  // namespace kivo::fs
