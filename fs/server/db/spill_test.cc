/*
 * Builds small spills in memory, lets a SpillWriter lay them out, and checks the bytes and what
 * readers make of them. AddRow fills a spill, WriteOut gathers the writer's regions into one
 * string, and standin::ReadSpill takes that string apart again, with an empty answer for success.
 * Formats are also held against literal bytes, so a change made alike in writer and reader still
 * shows. The later tests turn to the read side: map records, time windows and damaged key entries.
 */
#include "fs/server/db/spill.h"

#include <gtest/gtest.h>

#include <random>

#include "fs/common/rowfmt/row_index.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/bloomfilter.h"
#include "fs/server/db/spill_map_entry.h"
#include "fs/server/db/spillwriter.h"
#include "testing/cluster/tables/spill_reader.h"

namespace kivo::fs {
namespace {

using namespace std::string_literals;

std::string BytesOf(const FixedIOVWriter& writer) {
  std::string bytes(writer.CurrentOffset(), 0);
  writer.CopyOut(bytes.data(), bytes.size());
  return bytes;
}

// Family 2 is compressed, 3 lives in memory.
struct Schema : TableSchemaBase {
  // Families are looked up by id, so slot 0 goes unused and ids run from 1 to count. The count
  // must be at least 3, because slots 2 and 3 are set up whatever it is.
  explicit Schema(uint32_t count = 8) : families(count + 1) {
    for (uint32_t id = 1; id <= count; ++id) ids.push_back(id);
    for (SchemaFamily& family : families) family.set_compression(FCT_OFF);
    families[2].set_compression(FCT_LZ4);
    families[3].set_inmemory(true);
  }
  const SchemaFamily* FindFamily(int id) const override { return &families[id]; }
  bool ClientCompression() const override { return false; }

  std::vector<SchemaFamily> families;
  std::vector<uint32_t> ids;
};

void AddRow(Spill* spill, const std::string& key, std::vector<std::pair<int, size_t>> sizes) {
  spill->StartRow(key);
  for (const auto& [id, size] : sizes)
    ASSERT_EQ(spill->AddData(id, std::string(size, 'a' + id)), 0);
  spill->FinishRow({});
}

FidMsg FidOf(uint32_t cid) {
  FidMsg fid;
  fid.set_cid(cid);
  fid.set_cinum(40);
  fid.set_uniq(7);
  return fid;
}

// The file, and where its regions begin.
std::string WriteOut(SpillWriter* writer, std::vector<uint64_t>* offsets = nullptr) {
  // Regions do not come in file order, family data being handed out before the key area, so the
  // string grows to the furthest end seen and holes stay zero. The region lives in the loop head
  // because its writeDone from the previous round ends the loop.
  std::string file;
  for (SpillWriteRegion r; !r.writeDone;) {
    writer->GetNextWriteRegion(&r);
    if (r.len == 0) continue;
    if (offsets) offsets->push_back(r.offset);
    file.resize(std::max<size_t>(file.size(), r.offset + r.len));
    for (size_t at = r.offset; const iovec& vector : r.iovs) {
      memcpy(&file[at], vector.iov_base, vector.iov_len);
      at += vector.iov_len;
    }
  }
  return file;
}

TEST(Spill, IntegersKeysAndTablesHaveTheirBytes) {
  const std::pair<uint32_t, std::string> varints[] = {{0, "\0"s},
                                                      {127, "\x7f"},
                                                      {300, "\xac\x02"},
                                                      {16384, "\x80\x80\x01"},
                                                      {~0u, "\xff\xff\xff\xff\x0f"}};
  for (const auto& [number, bytes] : varints) {
    FixedIOVWriter writer(2);
    PutVarint32(&writer, number);
    EXPECT_EQ(BytesOf(writer), bytes);
    uint32_t read;
    const char* end = bytes.data() + bytes.size();
    EXPECT_EQ(GetVarint32Ptr(bytes.data(), end, &read), end);
    EXPECT_EQ(read, number);
    EXPECT_EQ(GetVarint32Ptr(bytes.data(), end - 1, &read), nullptr);
  }

  for (auto [start, limit, separator] :
       {std::tuple{"abcd"s, "abzz", "abd"}, {"abc", "abcd", "abc"}, {"abc", "abd", "abc"}}) {
    // Between "abcd" and "abzz" the first differing byte can go up from c to d and the rest be
    // dropped. The other starts stay: one is a prefix of its limit, and in the last pair c + 1 is
    // already the limit's d.
    FindShortestSeparator(&start, limit);
    EXPECT_EQ(start, separator);
  }
  for (auto [key, successor] : {std::pair{"\xff\xff"
                                          "ax"s,
                                          "\xff\xff"
                                          "b"},
                                {"\xff\xff", "\xff\xff"}}) {
    FindShortSuccessor(&key);
    EXPECT_EQ(key, successor);
  }

  EXPECT_EQ(LDBTableBuilder(8192).Finish(), 16u);
  LDBTableBuilder table(8192);
  table.Add("apple", "1");
  table.Add("apricot", "2");
  // The index takes 20 bytes and the data 34. The one index entry has the key "b", the short
  // successor of "apricot", and points at offset 0, length 0x1a = 26. Those 26 bytes are two
  // entries of 9, the second sharing "ap" with the first, and 8 of restarts; an empty block of 8
  // follows.
  EXPECT_EQ(table.Finish(), 54u);
  EXPECT_EQ(BytesOf(*table.idxFiov()), "\0\1\10b\0\0\0\0\x1a\0\0\0\0\0\0\0\1\0\0\0"s);
  EXPECT_EQ(BytesOf(*table.dataFiov()),
            "\0\5\1apple1\2\5\1ricot2\0\0\0\0\1\0\0\0\0\0\0\0\1\0\0\0"s);
}

TEST(Spill, BloomFilterSetsTheBitsThatServersTest) {
  EXPECT_EQ(BloomFilter::BloomHash(""), 0x7babbdfa84557bc6u);
  std::string bits(1000, 0), expected = bits;
  BloomFilter bloom;
  bloom.Init(bits, 7);
  bloom.Add("abc");
  expected[15] = 0x04, expected[330] = 0x20, expected[598] = 0x01, expected[913] = 0x08;
  EXPECT_EQ(bits, expected);
  EXPECT_TRUE(bloom.Query("abc"));
  EXPECT_FALSE(bloom.Query("abd"));
}

TEST(Spill, SmallValuesAndThoseOfMemoryFamiliesGoInline) {
  // A value of up to 32 bytes goes inline, in a memory family up to 160, and a row has 160 for
  // all: five values of 32 fill it and the sixth stays out. Memory families are served first, so
  // 150 bytes of family 3 leave 10, too few for the 20 of family 1.
  const struct {
    std::vector<std::pair<int, size_t>> sizes;
    std::string inlined;
  } cases[] = {{{{1, 32}, {2, 33}}, "10"},
               {{{3, 160}}, "1"},
               {{{3, 161}}, "0"},
               {{{1, 32}, {2, 32}, {4, 32}, {5, 32}, {6, 32}, {7, 32}}, "111110"},
               {{{1, 20}, {3, 150}}, "01"}};
  const Schema schema;
  for (const bool v2 : {false, true}) {
    Spill spill(schema.ids, &schema, v2, nullptr, false);
    for (std::string key; const auto& [sizes, expected] : cases) {
      AddRow(&spill, key += "k", sizes);
      SpillKeyEntryDesc entry;
      ASSERT_TRUE(
          Spill::ParseKeyEntry(v2 ? 2 : 0, spill.GetLastEntry()->data(), &entry, nullptr, true));
      SpillKeyFamilyDataIterator values;
      values.SetSpillIdxEntry(&spill, spill.GetLastEntry());
      std::string inlined;
      uint32_t id;
      for (StringRef value; values.GetNext(&id, &value);) {
        EXPECT_EQ(value, std::string(sizes[inlined.size()].second, 'a' + id));
        inlined += '0' + entry.values[inlined.size()].inlined;
      }
      EXPECT_EQ(inlined, expected);
    }
    AddRow(&spill, "z", {{1, 0}});
    EXPECT_EQ(spill.NumKeys(), 5);
    EXPECT_EQ(spill.AddData(9, "unknown"), EINVAL);
    EXPECT_EQ(spill.AddData(1, "once"), 0);
    EXPECT_EQ(spill.AddData(1, "twice"), EINVAL);
  }
}

TEST(Spill, FilesAreLaidOutAsServersReadThem) {
  const Schema schema;
  Spill spill(schema.ids, &schema, true, nullptr, false);
  AddRow(&spill, "a", {{1, 100}, {2, 100}, {4, 50}, {5, 50}, {6, 1}});
  const FidMsg fid = FidOf(2049);
  SpillWriter writer;
  std::vector<uint64_t> offsets;
  ASSERT_EQ(writer.Init(&spill, {}), 0);
  ASSERT_EQ(writer.UpdateSpillFid(fid), 0);
  standin::SpillFile read;
  std::string file = WriteOut(&writer, &offsets);
  // The map entry is complete only after WriteOut, since the writer adds the usage and the filter
  // when its regions run out.
  EXPECT_EQ(standin::ReadSpill(file, &writer.GetSpillMapEntry(), &read), "");
  // The offsets after the first six depend on the lengths of index and map entry. Family 1 starts
  // at 512 KiB; family 2 is compressed and takes the whole cluster from 589824 to 655360; 4 and 5
  // are packed 50 bytes apart. The single byte of family 6 is inline and needs no region. Header
  // and key index follow, at 0 and 12.
  offsets.resize(6);
  EXPECT_EQ(offsets, (std::vector<uint64_t>{524288, 589824, 655360, 655410, 0, 12}));

  // Behind an earlier spill of the same file, if that has room.
  for (const uint32_t oldEnd : {700'000, 4 << 20}) {
    bool isNew;
    ASSERT_EQ(writer.Init(&spill,
                          {.segFid = &fid,
                           .spillId = 2,
                           .oldSpillFid = &fid,
                           .oldKeyIdxEnd = 10'000,
                           .oldCFEnd = oldEnd},
                          &isNew),
              0);
    EXPECT_EQ(isNew, oldEnd != 700'000);
    if (isNew) continue;
    // The old key end, 10,000, goes up to 16,384, and 12 bytes of header precede the index. The
    // old data end, 700,000, goes up to 11 clusters of 65,536.
    EXPECT_EQ(writer.GetSpillMapEntry().keyidxoffset(), 16396u);
    EXPECT_EQ(writer.GetSpillMapEntry().families(0).offset(), 720896u);
  }

  // A bucket whose keys need more than the usual room.
  for (int i = 0; i < 12'000; ++i) AddRow(&spill, "k" + std::to_string(100'000 + i), {{1, 30}});
  ASSERT_EQ(writer.Init(&spill, {.isSortedBucket = true, .uuid = "id"}), 0);
  ASSERT_EQ(writer.UpdateSpillFid(fid), 0);
  file = WriteOut(&writer);
  read = {};
  EXPECT_EQ(standin::ReadSpill(file, nullptr, &read), "");
  EXPECT_EQ(read.rows.size(), 12'001u);
  // 7 bits for each of 12,001 keys are 84,007, or 10,500 whole bytes. The bucket's own container
  // is replaced by UINT32_MAX, and a key area beyond 512 KiB pushes the data to a later cluster.
  EXPECT_EQ(read.entry.bloomlength(), 10'500u);
  EXPECT_EQ(read.entry.fid().cid(), UINT32_MAX);
  EXPECT_GT(read.entry.families(0).offset(), 524288u);
}

TEST(Spill, ALongMapEntryIsSplitOrRefused) {
  const Schema schema(100);
  for (const int families : {40, 100}) {
    Spill spill(schema.ids, &schema, true, nullptr, false);
    for (int id = 1; id <= families; ++id) AddRow(&spill, std::to_string(1000 + id), {{id, 200}});
    SpillWriter writer;
    ASSERT_EQ(writer.Init(&spill, {.canSplitSpillMapEntry = true}), 0);
    // With 40 families the entry fits in the file, but not together with the 1,000 bytes of
    // filter; with 100 it is too long even without them.
    ASSERT_EQ(writer.UpdateSpillFid(FidOf(2049)), families == 100 ? E2BIG : 0);
    if (families == 100) continue;
    WriteOut(&writer);
    ASSERT_TRUE(writer.GetSpillMapEntryExtn() && !writer.GetSpillMapEntry().has_bloom());

    KvMsg main, extension;
    main.mutable_key()->set_intkey(7);
    main.set_value(writer.GetSpillMapEntry().SerializeAsString());
    extension.mutable_key()->set_intkey(7 | 1u << 31);
    extension.set_value(writer.GetSpillMapEntryExtn()->SerializeAsString());
    SpillMapEntry entry;
    EXPECT_FALSE(FillSpillMapEntry(extension, 7, &entry));
    EXPECT_FALSE(FillSpillMapEntry(main, 8, &entry));
    // The main record has to be applied first, which the order of the && ensures; the extension
    // was refused above while the entry was still empty.
    EXPECT_TRUE(FillSpillMapEntry(main, 7, &entry) && FillSpillMapEntry(extension, 7, &entry));
    EXPECT_EQ(entry.bloom().size(), 1000u);
    entry.mutable_fid()->set_uniq(8);
    EXPECT_FALSE(FillSpillMapEntry(extension, 7, &entry));
    for (size_t length = 0; length < 12; ++length) {
      KvMsg cut = main;
      cut.mutable_value()->resize(length % 6);
      EXPECT_FALSE(FillSpillMapEntry(cut, 7, &entry));
    }
  }
}

TEST(Spill, ReadsSkipSpillsOutsideTheirTimes) {
  SpillMapEntry entry;
  auto* family = entry.add_families();
  family->set_id(1);
  family->mutable_timerange()->set_mints(200);
  family->mutable_timerange()->set_maxts(300);
  const FamilyConstraint wanted{.familyId = 1};
  const ReadConstraint read{{&wanted, 1}};
  for (const auto& [window, overlaps, expired] : {std::tuple{DBTimeRange{100, 200}, true, false},
                                                  {{100, 199}, false, false},
                                                  {{300, 400}, true, false},
                                                  {{301, 400}, false, true}}) {
    // Both ends of a window count: 100 to 200 meets the spill's 200 to 300 in one point, as 300 to
    // 400 does. A window ending at 199 misses a spill that is newer, and only the one starting at
    // 301 finds it expired. The range of family 2, which the read does not ask for, must not
    // matter.
    TimeConstraint times{{{1, window}, {2, {0, 1000}}}};
    EXPECT_EQ(Spill::CheckExpired(read, entry, times), expired);
    EXPECT_EQ(Spill::CheckOverlapAndUpdateTimeConstraint(read, entry, &times), overlaps);
    EXPECT_EQ(times.families_[0].timeRange.maxts_, overlaps ? INT64_MAX : window.maxts_);
  }
  DBTimeRange all;
  Spill::ComputeTimeRangeForSpillEntries({&entry, 1}, &all);
  EXPECT_EQ(all, (DBTimeRange{200, 300}));
}

TEST(Spill, KeyEntriesCarryIndexAndTimesAndDamagedOnesAreRefused) {
  RowIndexInfo index;
  index.rowIdxHeader.mutable_baserowtime()->set_time(900);
  index.rowIdxHeader.mutable_baserowtime()->set_uniq(3);
  index.rowIdxHeader.mutable_rootinfo()->mutable_createtime()->set_time(860);
  index.rowIdxKeys_ = {"f"};
  index.rowIdx_.emplace_back().set_offset(5);
  const Schema schema;
  Spill spill(schema.ids, &schema, true, nullptr, true);
  spill.StartRow("k");
  ASSERT_EQ(spill.AddData(1, "no document"), 0);
  ASSERT_EQ(spill.AddData(2, "indexed", &index), 0);
  spill.FinishRow({});
  SpillWriter writer;
  ASSERT_EQ(writer.Init(&spill, {}), 0);
  ASSERT_EQ(writer.UpdateSpillFid(FidOf(2049)), 0);

  const std::string stored(spill.GetFirstEntry()->data());
  SpillKeyEntryDesc entry;
  ASSERT_TRUE(Spill::ParseKeyEntry(1, stored, &entry, nullptr, true));
  EXPECT_TRUE(entry.values[1].rowIndex.ends_with("\0\1\2f\10\5\0\0\0\0\1\0\0\0"s));
  RowMetaInfo times;
  ASSERT_TRUE(Spill::RowMetaInfoRead(entry, 1, writer.GetSpillMapEntry().basetime(), &times));
  EXPECT_EQ(times.rih().baserowtime().time(), 900u);
  // Stored as the distance 900 - 860 = 40 and turned back on reading. The root's uniq was never
  // set, so its distance from the row's 3 is stored as 3, and 3 - 3 gives the 0 expected below.
  EXPECT_EQ(times.rih().rootinfo().createtime().time(), 860u);
  EXPECT_EQ(times.rih().rootinfo().createtime().uniq(), 0u);
  EXPECT_FALSE(Spill::RowMetaInfoRead(entry, 2, 0, &times));
  EXPECT_FALSE(Spill::ParseKeyEntry(3, stored, &entry, nullptr, true));
  EXPECT_FALSE(Spill::ParseKeyEntry(2, StringRef(stored).substr(0, stored.size() - 1), &entry,
                                    nullptr, true));

  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    // About half the rounds may lose a tail, of size - 1 bytes at most. So one byte at least is
    // left, without which the % below would divide by zero.
    std::vector<char> bytes(stored.begin(),
                            stored.end() - random() % 2 * (random() % stored.size()));
    bytes[random() % bytes.size()] = static_cast<char>(random());
    std::string inlined;
    if (!Spill::ParseKeyEntry(round % 3, {bytes.data(), bytes.size()}, &entry, &inlined, true))
      continue;
    for (int i = 0; i < entry.nFam; ++i) {
      const auto& value = entry.values[i];
      // Damage may go unnoticed, as when the changed byte lies within a value, but an inline value
      // must still lie within the bytes taken out.
      EXPECT_TRUE(!value.inlined || value.offset + value.length <= inlined.size());
      (void)Spill::RowMetaInfoRead(entry, i, 0, &times);
    }
  }
}

}  // namespace
}  // namespace kivo::fs
