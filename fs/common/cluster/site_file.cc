/*
 * Parses the whole site file, then walks the children of its root element and hands over those
 * that have a name. As parsing comes first, the callback is not called at all for a malformed
 * file. The names of the root and its children are not checked.
 */
#include "fs/common/cluster/site_file.h"

#include <tinyxml2.h>

namespace kivo::fs {

std::string ReadSiteFile(const std::string& path,
                         const std::function<void(const char* name, const char* value)>& take) {
  tinyxml2::XMLDocument document(true, tinyxml2::COLLAPSE_WHITESPACE);
  switch (document.LoadFile(path.c_str())) {
    case tinyxml2::XML_SUCCESS:
      break;
    case tinyxml2::XML_ERROR_FILE_NOT_FOUND:
    case tinyxml2::XML_ERROR_EMPTY_DOCUMENT:
      return "";
    default:
      return document.ErrorName() + (" near line " + std::to_string(document.ErrorLineNum()));
  }
  const auto text = [](const tinyxml2::XMLElement* property, const char* element) {
    const tinyxml2::XMLElement* found = property->FirstChildElement(element);
    // An element without text gives null, just like a missing one.
    return found != nullptr ? found->GetText() : nullptr;
  };
  const tinyxml2::XMLElement* configuration = document.FirstChildElement();
  // A document of nothing but comments parses, yet has no root.
  if (configuration == nullptr) return "";
  for (const auto* property = configuration->FirstChildElement(); property != nullptr;
       property = property->NextSiblingElement()) {
    const char* name = text(property, "name");
    if (name != nullptr && *name != 0) take(name, text(property, "value"));
  }
  return "";
}

}  // namespace kivo::fs
