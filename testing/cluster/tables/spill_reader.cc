/*
 * Takes a spill file apart from front to back and stops at the first thing that does not add up.
 * Read walks the header, the key index, the map entry and the filter, then has ReadKeyIndex list
 * the keys and ReadValues fetch the values of each. Take cuts from the front of a view and moves
 * it on, so the order of calls is the order of the bytes. A failed Demand throws a string, which
 * ReadSpill turns into its result.
 */
#include "testing/cluster/tables/spill_reader.h"

#include <algorithm>
#include <set>

#include "fs/common/compress/checksum.h"

namespace kivo::fs::standin {
namespace {

using Bytes = std::string_view;
using Entries = std::vector<std::pair<std::string, Bytes>>;

// Ends the reading; ReadSpill catches it.
void Demand(bool holds, const char* fault) {
  if (!holds) throw std::string(fault);
}

// Compares the length with what is left after the offset, since offset + length could wrap around.
Bytes Slice(Bytes bytes, uint64_t offset, uint64_t length) {
  Demand(offset <= bytes.size() && length <= bytes.size() - offset, "a range lies outside");
  return bytes.substr(offset, length);
}

Bytes Take(Bytes* bytes, uint64_t length) {
  const Bytes front = Slice(*bytes, 0, length);
  bytes->remove_prefix(length);
  return front;
}

// Lowest byte first: 02 14 00 00 gives 0x1402, which is 5122.
uint32_t Word(Bytes* bytes) {
  uint32_t word = 0;
  const Bytes four = Take(bytes, 4);
  for (int i = 3; i >= 0; --i) word = word << 8 | static_cast<uint8_t>(four[i]);
  return word;
}

// Seven bits a byte, lowest first; a set top bit says that more follow. The recursion reads the
// higher bits: AC 02 gives 2 << 7 | 44, which is 300.
uint32_t Varint(Bytes* bytes) {
  const uint8_t byte = Take(bytes, 1)[0];
  return byte < 128 ? byte : Varint(bytes) << 7 | (byte & 127);
}

Entries ReadBlock(Bytes block) {
  // The last word counts the restarts, which lie just before it. With a block under 4 bytes, or a
  // count too large for the block, the subtraction wraps to a huge offset, and Slice refuses it.
  Bytes last = Slice(block, block.size() - 4, 4);
  const uint64_t trailer = 4 * (uint64_t{Word(&last)} + 1);
  Bytes restarts = Slice(block, block.size() - trailer, trailer - 4);
  Entries entries;
  for (Bytes rest = block.substr(0, block.size() - trailer); !rest.empty();) {
    const bool restart = entries.size() % 5 == 0;
    // Every fifth entry, from the first on, is a restart. Its offset must be the next in the list,
    // and it can share no prefix, since the Slice below then cuts from an empty view.
    Demand(!restart || Word(&restarts) == rest.data() - block.data(), "a restart is misplaced");
    const uint32_t shared = Varint(&rest), own = Varint(&rest), value = Varint(&rest);
    std::string key(Slice(restart ? Bytes() : entries.back().first, 0, shared));
    key += Take(&rest, own);
    entries.emplace_back(std::move(key), Take(&rest, value));
  }
  // An empty block still lists one restart, which the loop has not consumed.
  Demand(restarts.size() == (entries.empty() ? 4 : 0), "restarts are left over");
  return entries;
}

// All entries of the key index, each found where its index block says.
Entries ReadKeyIndex(Bytes table, uint32_t indexLength) {
  // Offsets in the index count from its end, which is where this Take leaves `table`.
  const Entries index = ReadBlock(Take(&table, indexLength));
  Entries all;
  uint64_t end = 0;
  const std::string* before = nullptr;
  for (const auto& [separator, stored] : index) {
    Bytes handle = stored;
    Demand(Word(&handle) == end, "blocks are not back to back");
    const Bytes block = Slice(table, end, Word(&handle));
    end += block.size();
    for (auto& entry : ReadBlock(block)) {
      Demand(all.empty() || all.back().first < entry.first, "keys do not ascend");
      // A key must lie above the separator before and not above its own, or a search by separators
      // would end up in another block.
      Demand((!before || *before < entry.first) && entry.first <= separator,
             "the index misses a key");
      all.push_back(std::move(entry));
    }
    before = &separator;
  }
  Demand(table.substr(end) == Bytes("\0\0\0\0\1\0\0\0", 8), "no empty block at the end");
  return all;
}

bool MayHave(Bytes bloom, uint32_t bitsPerKey, const std::string& key) {
  uint64_t hash = MurmurHash64A(key.data(), key.size(), 0xdeadf00d);
  const uint64_t step = MurmurHash64A(&hash, 8, 0xdeadf00d);
  // 10 bits a key give 6.9, cut to 6 probes. Each probe steps on by a second hash, taken of the
  // first, so two hashes serve for all of them.
  for (int probes = std::clamp<int>(bitsPerKey * 0.69, 1, 30); probes > 0; --probes, hash += step) {
    const uint64_t bit = hash % (bloom.size() * 8);
    if (!(bloom[bit / 8] >> bit % 8 & 1)) return false;
  }
  return true;
}

// An entry is a head word, records of 12 bytes, the inlined values, then row indexes and row
// times, each group with its lengths in front. The head has the number of records in its low 10
// bits: 5122 means 2 records and 5 inlined bytes.
std::vector<SpillFile::Value> ReadValues(Bytes file, const SpillMapEntry& map, Bytes entry) {
  const uint32_t head = Word(&entry);
  Bytes records = Take(&entry, 12 * (head & 1023));
  const Bytes inlined = Take(&entry, head >> 10);
  std::vector<SpillFile::Value> values;
  std::vector<size_t> indexed;
  while (!records.empty()) {
    const uint32_t word = Word(&records), offset = Word(&records), length = Word(&records);
    const int id = word & 0x3fffffff;
    const auto family = std::ranges::find(map.families(), id, &SpillMapEntry_FamilyEntry::id);
    Demand(family != map.families().end(), "a family is not in the map entry");
    // Bit 31 says what the offset counts from: the entry's inlined bytes or the family's section
    // of the file. Bit 30 says that the value has a row index further on.
    const Bytes area = word >> 31 ? inlined : Slice(file, family->offset(), family->length());
    if (word >> 30 & 1) indexed.push_back(values.size());
    values.push_back({id, std::string(Slice(area, offset, length))});
  }
  Bytes lengths = Take(&entry, 4 * indexed.size());
  for (const size_t i : indexed) values[i].rowIndex = Take(&entry, Word(&lengths));
  if (entry.empty()) return values;
  Demand(map.hasrowmetainfo() && map.has_basetime(), "row times without a base");
  lengths = Take(&entry, 4 * values.size());
  for (auto& value : values) value.rowMeta = Take(&entry, Word(&lengths));
  Demand(entry.empty(), "a key entry goes on");
  return values;
}

void Read(Bytes file, const SpillMapEntry* sent, SpillFile* spill) {
  Bytes keyArea = file;
  Demand(Take(&keyArea, 4) == "SPIL", "no magic");
  const uint32_t indexLength = Word(&keyArea);
  spill->entrySize = Word(&keyArea) >> 8;
  const Bytes table = Take(&keyArea, indexLength);
  SpillMapEntry& map = spill->entry;
  Demand(map.ParseFromString(std::string(Take(&keyArea, spill->entrySize))), "no map entry");
  Demand(
      map.keyidxoffset() == 12 && map.keyidxlength() == indexLength && map.keyidxfmtversion() == 2,
      "header and map entry disagree");
  // A bucket's filter follows the map entry directly. With `sent`, the key area ends here already.
  Demand(sent || map.bloomoffset() == keyArea.data() - file.data(), "the filter is misplaced");
  const Bytes bloom = sent ? Bytes(sent->bloom()) : Take(&keyArea, map.bloomlength());
  Demand(bloom.size() >= 1000, "no filter");

  std::set<uint64_t> blocks;
  const auto cover = [&](uint64_t from, uint64_t to) {
    // `to` is exclusive: 8190 to 8200 touches blocks 0 and 1. The set counts a block once even if
    // two ranges share it.
    for (uint64_t block = from / 8192; block * 8192 < to; ++block) blocks.insert(block);
  };
  const uint64_t keysEnd = keyArea.data() - file.data();
  cover(0, keysEnd);
  for (const auto& family : map.families()) {
    Demand(family.has_timerange() && family.timerange().mints() <= family.timerange().maxts(),
           "a family has no times");
    // An empty range must not reach cover: at 600000 it would count block 73, though the family
    // has no byte there.
    if (family.length() == 0) continue;
    Demand(family.offset() >= std::max<uint64_t>(keysEnd, 512 << 10), "data lies in the key area");
    cover(family.offset(), uint64_t{family.offset()} + family.length());
  }
  spill->blocks = blocks.size();

  for (auto& [key, entry] : ReadKeyIndex(table, map.ldbidxlength())) {
    Demand(MayHave(bloom, map.bloombitsperkey(), key), "the filter misses a key");
    spill->rows.push_back({std::move(key), ReadValues(file, map, entry)});
  }
}

}  // namespace

// `spill` is filled along the way, so after a fault it holds what was read until then.
std::string ReadSpill(std::string_view file, const SpillMapEntry* sent, SpillFile* spill) {
  try {
    Read(file, sent, spill);
  } catch (const std::string& fault) {
    return fault;
  }
  return "";
}

}  // namespace kivo::fs::standin
