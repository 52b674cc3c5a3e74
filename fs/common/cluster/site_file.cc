#include "fs/common/cluster/site_file.h"

#include <tinyxml2.h>

namespace kivo::fs {

void ReadSiteFile(const std::string& path,
                  const std::function<void(const char* name, const char* value)>& take) {
  tinyxml2::XMLDocument document(true, tinyxml2::COLLAPSE_WHITESPACE);
  if (document.LoadFile(path.c_str()) != tinyxml2::XML_SUCCESS) return;
  const auto text = [](const tinyxml2::XMLElement* property, const char* element) {
    const tinyxml2::XMLElement* found = property->FirstChildElement(element);
    return found != nullptr ? found->GetText() : nullptr;
  };
  const tinyxml2::XMLElement* configuration = document.FirstChildElement();
  if (configuration == nullptr) return;
  for (const auto* property = configuration->FirstChildElement(); property != nullptr;
       property = property->NextSiblingElement()) {
    const char* name = text(property, "name");
    if (name != nullptr && *name != 0) take(name, text(property, "value"));
  }
}

}  // namespace kivo::fs
