/*
 * Works out who may do what with a stream's table and with each column family, and appends the
 * result to the message that the caller passes in. Both Add functions first build a Permissions;
 * the table's entries then take its admin expression, while RightsOn picks most of a family's by
 * name. MergeAces joins two groups into one expression. No state outlasts a call.
 */
#include "fs/client/skarel/cc/admin/stream_aces.h"

#include <algorithm>

#include "fs/common/skarel/layout.h"

namespace kivo::fs {
namespace {

constexpr char kEverybody[] = "p";

struct Permissions {
  Permissions(const SkarelStreamDescriptor& desc, uint32_t creator) {
    const std::string own = "u:" + std::to_string(creator);
    // Presence decides, so a permission that was set to an empty string stays empty instead of
    // falling back to the creator.
    produce = desc.has_produceperms() ? desc.produceperms() : own;
    consume = desc.has_consumeperms() ? desc.consumeperms() : own;
    topic = desc.has_topicperms() ? desc.topicperms() : own;
    copy = desc.has_copyperms() ? desc.copyperms() : own;
    admin = desc.has_adminperms() ? desc.adminperms() : own;
  }

  std::string produce, consume, topic, copy, admin;
};

// Those who may copy write every family, too.
struct FamilyRights {
  std::string read, write, traverse;
};

FamilyRights RightsOn(StringRef family, const Permissions& p) {
  const SkarelInternalDefaults& layout = skarelInternalDefaults();
  if (family == layout.cfmessages()) return {MergeAces(p.consume, p.copy), p.produce, p.produce};
  // With no permission set and creator 1000, every merge meets equal sides, and this stays u:1000.
  const std::string all =
      MergeAces(p.produce, MergeAces(p.consume, MergeAces(p.topic, MergeAces(p.copy, p.admin))));
  if (family == layout.cftopicmeta()) return {all, p.topic, p.topic};
  return {all, p.consume, family == layout.cfcursors() ? p.consume : p.copy};
}

void Set(AccessControlExpression* ace, DBAccessType type, const std::string& expression) {
  ace->set_accesstype(type);
  ace->set_booleanexpression(expression);
}

}  // namespace

// u:1 and u:2 give u:1 u:2 |, which can itself be a side of the next merge. Equality is tested on
// whole expressions only, without regard to case.
std::string MergeAces(const std::string& ace1, const std::string& ace2) {
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
  if (ace1.empty()) return ace2;
  if (ace2.empty() || std::ranges::equal(ace1, ace2, {}, lower, lower)) return ace1;
  if (ace1 == kEverybody || ace2 == kEverybody) return kEverybody;
  return ace1 + ' ' + ace2 + " |";
}

void AddTableAces(TableAces* aces, const SkarelStreamDescriptor& streamDesc, uint32_t creator) {
  const Permissions permissions(streamDesc, creator);
  for (const DBAccessType type : {ForcePack, SplitMerge, SchemaAddRenameFamily, SchemaRemoveFamily,
                                  TableSchemaAceAdmin, BulkLoad, Repl, Index}) {
    Set(aces->add_aces(), type, permissions.admin);
  }
}

void AddCfAces(StringRef cfName, ColumnFamilyAttr* cfAttr, const SkarelStreamDescriptor& streamDesc,
               uint32_t creator) {
  const Permissions permissions(streamDesc, creator);
  const FamilyRights rights = RightsOn(cfName, permissions);
  // With u:1 for produce and u:2 for copy, the messages get u:1 u:2 | here; traverse stays u:1.
  const std::string write = MergeAces(rights.write, permissions.copy);
  Set(cfAttr->add_aces(), FamilySetCompressions, permissions.admin);
  Set(cfAttr->add_aces(), FamilyPinCFInMemory, permissions.admin);
  Set(cfAttr->add_aces(), FamilyWriteData, write);
  Set(cfAttr->add_aces(), FamilyReadData, rights.read);
  Set(cfAttr->add_aces(), FamilyEncryptData, write);
  Set(cfAttr->add_aces(), FamilyTraverseData, rights.traverse);
}

}  // namespace kivo::fs
