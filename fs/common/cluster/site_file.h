// The Hadoop site file (core-site.xml), from which users set the client's options.
#pragma once

#include <functional>
#include <string>

namespace kivo::fs {

// Hands every property of the file over, in order: its name, and its value or null without one.
// A file that is not there or not well-formed has no properties: returns what is wrong with one
// that is there and not empty, and the line, or nothing.
std::string ReadSiteFile(const std::string& path,
                         const std::function<void(const char* name, const char* value)>& take);

}  // namespace kivo::fs
