// Who may do what with a stream. Its five permissions become access control expressions, in their
// stored postfix form, of the table and its families. One that is absent names the creator alone.
#pragma once

#include <cstdint>
#include <string>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ColumnFamilyAttr;
class SkarelStreamDescriptor;
class TableAces;

// Grants what either grants.
std::string MergeAces(const std::string& ace1, const std::string& ace2);

void AddTableAces(TableAces* aces, const SkarelStreamDescriptor& streamDesc, uint32_t creator);
void AddCfAces(StringRef cfName, ColumnFamilyAttr* cfAttr, const SkarelStreamDescriptor& streamDesc,
               uint32_t creator);

}  // namespace kivo::fs
