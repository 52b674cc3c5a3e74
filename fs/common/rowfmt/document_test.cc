// Documents in memory: changed, read and copied.
#include <map>

#include "fs/common/rowfmt/for_test.h"

namespace kivo::fs {
namespace {

// A document as plain maps. An array's keys are its positions, in brackets.
struct Node {
  ref::Kind kind = ref::kMap;
  int64_t number = 0;
  std::map<std::string, Node> children = {};

  bool operator==(const Node&) const = default;
};

using Steps = std::vector<std::string>;

// The kind a container must have to hold this step.
ref::Kind KindWith(const std::string& step) { return step[0] == '[' ? ref::kArray : ref::kMap; }

// Does to the model what set does to a document: whatever is in the way and of the wrong kind
// becomes an empty container. If "a" holds a number, making a, b turns it into a map first. The
// caller then overwrites the node that is returned.
Node& Make(Node* node, const Steps& steps) {
  for (const std::string& step : steps) {
    if (node->kind != KindWith(step)) *node = {KindWith(step)};
    node = &node->children[step];
  }
  return *node;
}

// Stops at the first step that is missing, like deleteField, so erasing what isn't there does
// nothing.
void Erase(Node* node, const Steps& steps) {
  for (size_t i = 0; node->children.contains(steps[i]); node = &node->children[steps[i++]]) {
    if (i + 1 == steps.size()) return void(node->children.erase(steps[i]));
  }
}

Node NodeOf(const ref::Field& field) {
  Node node{field.kind, field.number};
  for (const ref::Field& child : field.children) {
    // One byte of the index is enough, because the positions in these tests are small.
    const uint64_t position = child.index.associative ? child.index.bytes[0] : child.index.time.ms;
    const std::string key =
        field.kind == ref::kMap ? child.name : "[" + std::to_string(position) + "]";
    // A map would silently drop a second child with the same key, so duplicates are caught here.
    EXPECT_TRUE(node.children.emplace(key, NodeOf(child)).second) << "twice: " << key;
  }
  return node;
}

class DocumentTest : public testing::Test {
 protected:
  DocValue* Int(int64_t number) { return ToLibrary(ref::Number(ref::kInt64, number), &arena_); }

  StringRef PathOf(std::span<const std::string> steps) {
    std::string path;
    // The steps a, [2], b become "a[2].b".
    for (const std::string& step : steps)
      path += (path.empty() || step[0] == '[' ? "" : ".") + step;
    // Copied into the arena because the result outlives the local string.
    return {ArenaCopy(&arena_, path.data(), path.size()), path.size()};
  }

  // The times of a field, or of the root, as three letters.
  std::string Stamps(StringRef path) {
    // An empty path means the root here, so a field with an empty name can't be asked for.
    const TimeDescriptor& times =
        path.empty() ? doc_->timeDescriptor()
                     : doc_->GetKeyValueAtPath(path.data(), path.size())->timeDescriptor();
    return {*times.GetCreateTime() == kRefTime ? 'c' : '-',
            *times.GetUpdateTime() == kRefTime ? 'u' : '-',
            *times.GetDeleteTime() == kRefTime ? 'd' : '-'};
  }

  Arena arena_;
  // Must stay below arena_, which has to be constructed before it.
  Document* doc_ = Document::Alloc(&arena_);
};

// Makes the same random changes to a document and to a plain map, then reads the stored bytes with
// the reference decoder and compares. The seed is fixed, so a failing round comes back in every
// run.
TEST_F(DocumentTest, AlwaysWritesWhatAPlainMapHolds) {
  ref::RandomRows random(3);
  Node model;
  for (int64_t round = 0; round < 6000; round++) {
    // The first step is a name, since the root is a map. It has 1 or 41 letters, so both short and
    // long keys occur.
    Steps steps = {std::string(1 + random.Below(2) * 40, 'a' + random.Below(2))};
    for (int more = random.Below(4); more > 0; more--) {
      steps.push_back(random.OneIn(2) ? "[" + std::to_string(random.Below(4)) + "]"
                                      : std::string(1, 'a' + random.Below(3)));
    }
    // Some changes go through a map on the way, which knows nothing of its parents.
    Document* target = doc_;
    std::span<const std::string> rest = steps;
    // The rest must begin with a name, because the target will be a map. If there is no map at
    // that place, the change goes through the root as usual.
    if (const size_t outer = random.Below(steps.size()); outer > 0 && steps[outer][0] != '[') {
      const DocValue* value = doc_->getValue(PathOf(rest.first(outer)));
      if (value && value->type == FIELD_TYPE_DOCUMENT) {
        target = value->Container();
        // Only the document's path gets shorter; the model is still changed by all the steps.
        rest = rest.subspan(outer);
      }
    }
    const StringRef path = PathOf(rest);
    switch (random.Below(8)) {
      case 0:
        ASSERT_EQ(target->deleteField(path), 0);
        Erase(&model, steps);
        break;
      case 1: {
        DocValue* values[] = {Int(1), Int(2), Int(3)};
        ASSERT_EQ(target->setArray(path, values, 3), 0);
        Make(&model, steps) =
            NodeOf(ref::Array({ref::Number(ref::kInt64, 1), ref::Number(ref::kInt64, 2),
                               ref::Number(ref::kInt64, 3)}));
        break;
      }
      case 2: {
        const bool isArray = random.OneIn(2);
        // The document put in is made as a root, and must work as a nested one all the same.
        ASSERT_EQ(target->set(path, Document::Alloc(&arena_, true, isArray)), 0);
        Make(&model, steps) = {isArray ? ref::kArray : ref::kMap};
        break;
      }
      case 3:
        if (path.find('[') != path.npos) break;  // there it adds an element beside the old one
        ASSERT_EQ(target->setDelete(path), 0);
        Make(&model, steps) = {ref::kNull};
        break;
      case 4:
        // Asks for the size between changes, so that a size remembered too long would show up in a
        // later comparison.
        ASSERT_GT(target->GetRowColSerializedSize(random.OneIn(2)), 0u);
        break;
      default:
        ASSERT_EQ(target->set(path, round), 0);
        Make(&model, steps) = {ref::kInt64, round};
    }
    if (!random.OneIn(3)) continue;
    // Asked before the bytes are written, to check that the size promised is the size used.
    const uint32_t size = doc_->GetRowColSerializedSize(round % 2);
    const std::string bytes = Stored(doc_, round % 2);
    ref::Doc read;
    ASSERT_TRUE(bytes.size() == size && ref::DecodeDoc(bytes, &read)) << round;
    ASSERT_TRUE(NodeOf(read.root) == model) << round << " " << path << " " << Values(read.root);
  }
}

TEST_F(DocumentTest, EachChangeStampsItsOwnTimes) {
  doc_->setDelete("gone.x");
  // Marking a field deleted creates the way to it, but gives nothing a create time.
  EXPECT_EQ(Stamps("") + Stamps("gone") + Stamps("gone.x"), "-u--u--ud");
  DocValue* values[] = {Int(1)};
  doc_->appendArray("list", values, 1);
  // The root keeps its update time from before and gains a create time, but no delete time, as
  // appending leaves that one alone.
  EXPECT_EQ(Stamps("") + Stamps("list") + Stamps("list[0]"), "cu-cu-cu-");
  JsonFieldNameParser added("added.x");
  doc_->AddElement(&added, Int(2));
  EXPECT_EQ(Stamps("") + Stamps("added") + Stamps("added.x"), "cu-cu-cud");
  doc_->set("gone.y[0]", true);
  // Setting stamps all three times on the root, and the existing "gone" gains its create time in
  // passing.
  EXPECT_EQ(Stamps("") + Stamps("gone") + Stamps("gone.y") + Stamps("gone.y[0]"), "cudcu-cu-cu-");
  doc_->setDelete("list");
  // The create time is the one from the append; marking it deleted adds only the delete time.
  EXPECT_EQ(Stamps("list"), "cud");

  EXPECT_EQ(doc_->GetKeyValueAtOrderIndex(2)->key(), "added");
  EXPECT_EQ(doc_->GetKeyValueAtPath("gone.y", 6)->getOrderOfField(), 0u);  // it holds a new array
  // The parser has reached the end of its path and must be reset before it can be used again.
  added.Reset();
  doc_->AddElement(&added, Int(3));
  EXPECT_EQ(Values(doc_), "{gone:{x:null,y:[1]},list:null,added:{x:2},added:{x:3}}");
}

TEST_F(DocumentTest, ABadPathChangesNothing) {
  std::string deep = "a";
  // Gives kMaxNesting + 1 names, one more than the limit.
  for (uint32_t i = 0; i < kMaxNesting; i++) deep += ".a";
  // A dot at the end, empty brackets, an index of 2^32, which is one too big for 32 bits, a name
  // right after a bracket, and the path that is too deep.
  for (StringRef path : {StringRef("a.b."), {"a[]"}, {"a[4294967296]"}, {"a[1]b"}, {deep}}) {
    EXPECT_EQ(doc_->set(path, true), EINVAL);
    EXPECT_EQ(doc_->setDelete(path), EINVAL);
    EXPECT_EQ(doc_->deleteField(path), EINVAL);
  }
  EXPECT_EQ(Stored(doc_), Hex("00 00 00"));
}

TEST_F(DocumentTest, GettersWantTheirOwnKind) {
  DocValue* values[] = {Int(7), Int(8)};
  doc_->setArray("m.list", values, 2);
  doc_->set("m.byte", int8_t{-3});
  doc_->set("m.short", int16_t{4});
  doc_->set("m.text", "words");
  // An empty name is a field like others.
  doc_->set("", true);
  doc_->SortRecursive();
  doc_->deleteField("m.short");  // a hole in the middle of the search
  doc_->deleteField("m.list[0]");

  int64_t wide = 0;
  int8_t narrow = 0;
  int size = 0;
  bool flag = false;
  // Removing element 0 moves nothing: "[1]" still finds the 8, and the size below is still 2.
  EXPECT_TRUE(doc_->getLong("m.list[1]", wide) == 0 && wide == 8);
  EXPECT_TRUE(doc_->getInt8("m.byte", narrow) == 0 && narrow == -3);
  EXPECT_TRUE(doc_->getArraySize("m.list[]", size) == 0 && size == 2);
  EXPECT_TRUE(doc_->getBoolean("", flag) == 0 && flag);
  EXPECT_EQ(doc_->getString("m.text")->view(), "words");
  EXPECT_EQ(doc_->getBytes("m.text"), nullptr);
  // Numbers are not widened: an int8 can't be read as a long.
  EXPECT_EQ(doc_->getLong("m.byte", wide), EINVAL);
  // Two fields that were removed, two steps of the wrong kind for their container, a step into a
  // text, and two malformed paths.
  for (StringRef path :
       {"m.short", "m.list[0]", "m.list.1", "m[0]", "m.text.x", "m.list[].x", "m."}) {
    EXPECT_EQ(doc_->getValue(path), nullptr) << path;
  }
}

TEST_F(DocumentTest, ACopyOutlivesItsSource) {
  ref::RandomRows random(4);
  for (int round = 0; round < 40; round++) {
    const ref::Doc plain = random.AnyDoc(true);
    std::string bytes = ref::EncodeDoc(plain).value();
    Arena source;
    Document* copy = Parsed(bytes, &source, round % 2)->CopyToArena(&arena_);
    source.FreeMem();
    // With the arena freed and the bytes overwritten, a copy that still pointed into either would
    // no longer match.
    std::ranges::fill(bytes, 0);
    ASSERT_TRUE(ToPlain(copy) == plain);
  }
}

TEST_F(DocumentTest, TheTextStaysInsideItsBuffer) {
  doc_->set("a", int64_t{5});
  doc_->set("b.c", true);
  std::string text(1000, '?');
  uint32_t length = 0;
  // 511 bytes are too few for the text to be started at all, so the length stays 0.
  doc_->ToString(text.data(), 511, &length, false);
  EXPECT_EQ(length, 0u);
  doc_->ToString(text.data(), text.size(), &length, false);
  EXPECT_STREQ(text.c_str(),
               "numchild 2 :  { \ntype 7, keysize 1, valuesize 0, order 0, key:a, value: 5 , \n"
               "type 16, keysize 1, valuesize 0, order 1, key:b, numchild 1 :  { \n"
               "type 2, keysize 1, valuesize 0, order 0, key:c, value: 1 } }\n");
  // Longer than the whole buffer, so the text has to be cut within the name.
  const std::string name(2000, 'n');
  doc_->set(name, true);
  // Text is added at this offset, so it has to go back to 0 for a new one.
  length = 0;
  doc_->ToString(text.data(), text.size(), &length, true);
  // Of the 1000 bytes, the last one is kept for the terminator.
  EXPECT_TRUE(length == 999 && text[999] == '\0');
  EXPECT_TRUE(text.starts_with("hasDeletes 0, rowts:0.0, ct:1.0, ut:1.0: dt:1.0, numchild 3"));
}

}  // namespace
}  // namespace kivo::fs
