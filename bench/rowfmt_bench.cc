// Documents beside two JSON libraries that get the same content as text; and binary rows.
#include <benchmark/benchmark.h>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <simdjson.h>

#include <random>

#include "bench/count_allocations.h"
#include "bench/report.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/parsed_row.h"
#include "fs/common/rowfmt/rowcol_encoder.h"

namespace kivo::fs {
namespace {

using Duration = std::chrono::steady_clock::duration;

// Compares parsing and writing of documents with JSON libraries, checks that a lazy parse hardly
// grows with the size, and watches a binary row for allocations. Content makes the same records
// once as text, DOM, document and stored bytes, which the timed work then reads. The cases keep
// the shortest time seen and divide the other's by ours, so more is better, except in ParseLazily,
// which divides large by small. Over turns the first duration into a double beforehand: 3 over 2
// has to give 1.5, where whole ticks would give 1. Failures gather in a flag that is looked at
// after the loop.
double Over(Duration a, Duration b) { return std::chrono::duration<double>(a) / b; }

// Records of texts, numbers, a map and an array, about so many bytes as text; in both forms.
class Content {
 public:
  // The forms depend on each other in this order: the text is parsed into the DOM, the DOM is
  // converted to the document, and the document is written to `stored`. The fixed seed repeats the
  // same content in every run of the program.
  explicit Content(size_t size) {
    std::mt19937 random(7);
    auto word = [&](size_t length) {
      std::string text(length, ' ');
      for (char& c : text) c = 'a' + random() % 26;
      return text;
    };
    auto number = [&] { return std::to_string(random() % 1000000); };
    // Adds whole records until the size is reached, so the text ends a little above it. The first
    // record also opens the outer object, and the others begin with a comma.
    for (int i = 0; json.size() < size; i++) {
      json += (i ? ",\"record" : "{\"record") + std::to_string(i) + "\":{\"id\":" + number() +
              ",\"name\":\"" + word(12) + "\",\"active\":true,\"score\":" + number() + ".25" +
              ",\"note\":\"" + word(60) + "\",\"address\":{\"street\":\"" + word(20) +
              "\",\"city\":\"" + word(8) + "\",\"zip\":" + number() + "},\"tags\":[\"" + word(5) +
              "\",\"" + word(7) + "\"," + number() + "]}";
    }
    json += "}";
    dom.Parse(json.c_str());
    doc = Convert(dom)->Container();
    ok = !dom.HasParseError() && doc->SerializeToArena(&arena_, false, &stored) == 0;
  }

  // Enough for a time that the clock can tell.
  int rounds() const { return 1 + (1 << 16) / json.size(); }

  // The arena is new for each call and goes with it, so its cost is part of the time. The bytes in
  // `stored` are only read and serve all rounds.
  bool Parse(bool fullDecode) const {
    Arena arena;
    ByteReader reader(stored.data(), stored.size());
    return Document::Alloc(&arena)->ParseFromRowCol(&reader, fullDecode) == 0;
  }

  std::string json;
  rapidjson::Document dom;
  Document* doc;
  StringRef stored;
  bool ok;

 private:
  // Walks the DOM recursively. RapidJSON tells a whole number from a double, so at most one of the
  // setters applies to a value. Arrays are handled only as members of an object, which is the one
  // place where the content has them; an array inside an array would come out as a bare value.
  DocValue* Convert(const rapidjson::Value& from) {
    DocValue* value = DocValue::Alloc(&arena_);
    if (from.IsString()) value->SetUtf8(&arena_, {from.GetString(), from.GetStringLength()});
    if (from.IsBool()) value->SetBool(from.GetBool());
    if (from.IsInt64()) value->SetInt64(from.GetInt64());
    if (from.IsDouble()) value->SetDouble(from.GetDouble());
    if (!from.IsObject()) return value;
    Document* map = Document::Alloc(&arena_, false);
    for (const auto& [name, member] : from.GetObject()) {
      if (member.IsArray()) {
        // Elements are converted first and handed over together, since setArray takes the whole
        // list with its length.
        std::vector<DocValue*> elements;
        for (const auto& element : member.GetArray()) elements.push_back(Convert(element));
        map->setArray(name.GetString(), elements.data(), elements.size());
      } else {
        JsonFieldNameParser path(name.GetString());
        map->createOrInsertElement(&path, Convert(member), Document::SET);
      }
    }
    return map->AsDocValue();
  }

  Arena arena_;
};

// Into a new arena, against a new DOM; simdjson keeps its parser, as it is meant to.
void ParseDocument(benchmark::State& state) {
  const Content content(state.range(0));
  // simdjson reads a little past the end of its input and needs padding there. The padded copy is
  // made once, outside the timed work.
  const simdjson::padded_string padded(content.json);
  simdjson::dom::parser parser;
  bool ok = content.ok;
  // They start at the maximum because Time only ever lowers them. The three take turns in every
  // iteration, so that a busy moment doesn't hit the same one throughout.
  Duration ours = Duration::max(), rapid = ours, simd = ours;
  for (auto _ : state) {
    const int rounds = content.rounds();
    // Decodes in full, because the two JSON libraries also go through the whole text.
    bench::Time(&ours, [&] { ok &= content.Parse(true); }, rounds);
    bench::Time(
        &rapid, [&] { ok &= !rapidjson::Document().Parse(content.json.c_str()).HasParseError(); },
        rounds);
    bench::Time(&simd, [&] { ok &= !parser.parse(padded).error(); }, rounds);
  }
  if (!ok) state.SkipWithError("a parse failed");
  bench::Report(state, {{.value = Over(rapid, ours), .atLeast = 1.5, .name = "over RapidJSON"},
                        {.value = Over(simd, ours), .name = "over simdjson"}});
}
BENCHMARK(ParseDocument)->ArgName("bytes")->Arg(1000)->Arg(1000000);

void SizeAndWriteDocument(benchmark::State& state) {
  const Content content(state.range(0));
  rapidjson::StringBuffer text;
  bool ok = content.ok;
  Duration ours = Duration::max(), rapid = ours;
  auto write = [&] {
    Arena arena;
    StringRef stored;
    ok &= content.doc->SerializeToArena(&arena, false, &stored) == 0;
  };
  auto writeText = [&] {
    // Clear keeps the buffer's memory, so RapidJSON writes into space it already has, while our
    // side starts with a new arena in each round.
    text.Clear();
    rapidjson::Writer writer(text);
    ok &= content.dom.Accept(writer);
  };
  for (auto _ : state) {
    bench::Time(&ours, write, content.rounds());
    bench::Time(&rapid, writeText, content.rounds());
  }
  if (!ok) state.SkipWithError("a write failed");
  bench::Report(state, {.value = Over(rapid, ours), .atLeast = 1.5, .name = "over RapidJSON"});
}
// Long enough to meet a moment in which the machine's neighbours leave its caches alone.
BENCHMARK(SizeAndWriteDocument)->ArgName("bytes")->Arg(1000)->Arg(1000000)->MinTime(3);

void ParseLazily(benchmark::State& state) {
  const Content small(1000), large(1000000);
  bool ok = small.ok && large.ok;
  Duration ofSmall = Duration::max(), ofLarge = ofSmall;
  for (auto _ : state) {
    // Both sizes use the same default number of rounds, not rounds(), because the two times are
    // divided by each other. The large text is a thousand times the small one, yet may take only
    // 1.2 times as long.
    bench::Time(&ofSmall, [&] { ok &= small.Parse(false); });
    bench::Time(&ofLarge, [&] { ok &= large.Parse(false); });
  }
  if (!ok) state.SkipWithError("a parse failed");
  bench::Report(state, {.value = Over(ofLarge, ofSmall), .atMost = 1.2, .name = "1 MB over 1 KB"});
}
BENCHMARK(ParseLazily);

// Twenty columns of 50 bytes, encoded and decoded again.
void BinaryRow(benchmark::State& state) {
  const std::string value(50, 'v');
  // Names and values take 20 * (8 + 50) = 1,160 bytes, which leaves 840 for the tokens. More or
  // longer columns need a larger buffer.
  char buffer[2000];
  RowColEncoder encoder;
  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow);
  ParsedRow row;
  int err = 0;
  auto thereAndBack = [&] {
    // A new sink starts at the front of the buffer again, so the encoder must be initialized with
    // it in every pass. The decoder is set up once.
    WriteContext sink(buffer, sizeof buffer);
    encoder.Init(WriteContextPrinter, &sink);
    // Changes the last letter of the name in place, from 'a' to 't', which makes twenty names
    // without a new string.
    for (char name[] = "column a"; name[7] < 'a' + 20; name[7]++) {
      err |= encoder.PutColumn(name, 8);
      err |= encoder.PutValue(kRowColDefaultVersion, true);
      err |= encoder.PutBinary(value.data(), value.size());
    }
    // The row is emptied before it is filled again; otherwise the columns of the last pass would
    // still be in it. `sink.i` tells the decoder how many bytes were written.
    row.Clear(buffer);
    err |= decoder.Decode(buffer, sink.i, &row);
  };
  thereAndBack();  // the row's lists grow once
  uint64_t made = 0;
  for (auto _ : state) {
    // The counter is read close around the work, so that what the benchmark loop itself allocates
    // is not counted.
    const uint64_t before = allocations;
    thereAndBack();
    made += allocations - before;
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["allocations"] = made;
  // A single allocation in any iteration fails the case, so this is a check as much as a
  // measurement.
  if (err || made) state.SkipWithError("a row failed, or allocated");
}
BENCHMARK(BinaryRow);

}  // namespace
}  // namespace kivo::fs
