/*
 * Reads the rows that describe a stream's topics, in two ways. FetchTopicsForRegex and
 * GetTopicsFromStream go through ScanTopics and ScanRows, which walk a key range while the servers
 * apply the filter made from a RegexSubscription. LookUpTopics instead asks for given names in
 * batches, and FeedCount uses it for a single one. Rows reach the callers through a visit function
 * whose result decides whether the scan goes on.
 */
#include "fs/client/skarel/cc/listener/topic_scan.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/filter/filter_codes.h"
#include "fs/client/fileclient/cc/json/codec.h"
#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/common/errors.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/topic_document.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// A leading '^' is taken off first, so that the anchor stands before whatever the encoding puts in
// front and not behind it. With both anchors a plain name such as ab does not also pick abc.
std::string FormatRegexTopicName(StringRef pattern) {
  if (pattern.starts_with('^')) pattern.remove_prefix(1);
  return '^' + SkarelKeyFormat::EncodeTopicMetaKey(pattern, /*isRegex=*/true) + '$';
}

// On failure keyPattern is left untouched. GetTopicsFromStream relies on that, because an empty
// pattern means all topics.
bool SplitPattern(StringRef text, StringRef* stream, std::string* keyPattern) {
  StringRef pattern;
  bool isRegex;
  if (!GetTopicAndStreamNameFromFullPath(text, stream, &pattern, &isRegex)) return false;
  *keyPattern = FormatRegexTopicName(pattern);
  return true;
}

// The comparator travels as serialized bytes inside the row filter. EQUAL keeps the rows whose key
// matches the pattern, NOT_EQUAL those whose key doesn't.
FilterMsg FilterMsgWithRegex(const std::string& pattern, CompareOpProto compareOp) {
  RegexStringComparatorProto regex;
  regex.set_pattern(pattern);
  regex.set_isutf8(true);
  RowFilterProto rowFilter;
  FilterComparatorProto& comparison = *rowFilter.mutable_filtercomparator();
  comparison.set_compareop(compareOp);
  comparison.mutable_comparator()->set_name(TypeCodeText(kRegexStringComparator));
  comparison.mutable_comparator()->set_serializedcomparator(regex.SerializeAsString());
  FilterMsg filter;
  WrapFilter(kRowFilter, rowFilter, &filter);
  return filter;
}

// With the pattern a.* and the blacklist ab.*, the topic ac passes both filters, while ab1 passes
// the first and fails the second.
FilterMsg RegexFilter(const RegexSubscription& regex) {
  FilterMsg filter = FilterMsgWithRegex(regex.regexTopicNameWithPrefix, EQUAL);
  if (regex.blacklistWithPrefix.empty()) return filter;
  FilterListProto both;
  both.set_operator_(FilterListProto::MUST_PASS_ALL);
  *both.add_filters() = FilterMsgWithRegex(regex.blacklistWithPrefix, NOT_EQUAL);
  *both.add_filters() = filter;
  // The list holds its own copy of `filter` by now, so the same variable can take the wrapped
  // result.
  WrapFilter(kFilterList, both, &filter);
  return filter;
}

// Calls visit(name, row) for each that matches.
int ScanTopics(const SkarelClient& client, const RegexSubscription& regex, RowScan scan,
               const std::function<int(StringRef, JsonRecord*)>& visit) {
  // The scan only points to this filter, which therefore has to live until ScanRows returns.
  const FilterMsg filter = RegexFilter(regex);
  if (!regex.regexTopicNameWithPrefix.empty()) scan.filter = &filter;
  SkarelKeyFormat::EncodeTopicMetaBoundaries(&scan.start, &scan.end);
  // A key that doesn't decode as a topic's is skipped, and the scan goes on.
  scan.visit = [&](StringRef key, JsonRecord* row) {
    StringRef topic;
    return SkarelKeyFormat::DecodeTopicMetaKey(key, &topic) ? visit(topic, row) : 0;
  };
  return ScanRows(client, regex.streamName, scan);
}

// The values of the column families lie one after the other behind the key. With a key of 4 bytes
// and lengths of 10 and 6, they start at bytes 4 and 14.
int DecodeRow(Arena* arena, Inode& table, const ScannedRow& row, JsonRecord* record) {
  std::vector<PerCFRowCol> parts;
  const char* bytes = row.data + row.keyLength;
  for (int i = 0; i < row.families; bytes += row.fLengths[i++]) {
    parts.push_back({row.fIds[i], StringRef(bytes, row.fLengths[i])});
  }
  if (int err = JsonCoDec::decode(arena, table, parts, record)) return err;
  // Decoding can succeed and still leave no document, and visitors use the document without a
  // check of their own.
  return record->getDocument() ? 0 : EIO;
}

}  // namespace

// ---- Names

int RegexSubscription::ParseAndValidate(StringRef regex, const char* blacklist) {
  // Members are filled in one by one, so after an error the object may be half set. Parse into a
  // fresh one, as TopicRefresher::SetRegex does.
  const auto split = [](StringRef text, StringRef* stream, std::string* keyPattern) {
    text = SkarelClient::GetNormalizedStreamName(text);
    if (SplitPattern(text, stream, keyPattern)) return true;
    KTRACE(StreamsListener, Err, "RegexSubscription for %s failed with %d while checking full path",
           PrintableName(text).c_str(), EINVAL);
    return false;
  };
  StringRef stream, ignored;
  if (!split(regex, &stream, &regexTopicNameWithPrefix)) return EINVAL;
  // Without a blacklist its pattern stays empty, and RegexFilter then adds no second condition.
  if (blacklist && *blacklist && !split(blacklist, &ignored, &blacklistWithPrefix)) return EINVAL;
  regexFullPath = SkarelClient::GetNormalizedStreamName(regex);
  streamName = stream;
  return 0;
}

bool SplitTopicName(StringRef fullName, StringRef* stream, StringRef* topic) {
  const StringRef normalized = SkarelClient::GetNormalizedStreamName(fullName);
  if (GetTopicAndStreamNameFromFullPath(normalized, stream, topic)) return true;
  KTRACE(StreamsListener, Err, "Invalid stream/topic name %s, unable to subscribe",
         PrintableName(fullName).c_str());
  return false;
}

std::optional<std::string> ResolveListedName(const SkarelConfig& config, const char* name) {
  // With the default stream /s, the name t becomes the full name of t in /s, null becomes /s, and
  // /x stays as it is.
  if (name && name[0] == '/') return name;
  const std::string& stream = config.consumerDefaultStreamName();
  if (stream.empty()) return std::nullopt;
  return name ? GetFullPathFromTopicAndStreamName(stream, name) : stream;
}

// ---- Rows

int ScanRows(const SkarelClient& client, StringRef streamName, const RowScan& scan) {
  StreamUse stream;
  if (int err = stream.Open(client, streamName)) {
    KTRACE(StreamsListener, Err, "Cannot get inode (err %d), cannot process %s", err,
           scan.ofStream.c_str());
    // The caller chooses what an absent stream means. FetchTopicsForRegex picks ENOENT, which the
    // refresher takes for "no topics", where other failures keep its last answer.
    return stream.isAbsent() ? scan.ifAbsent : err;
  }
  Scanner scanner;
  if (scan.filter) scanner.set_filter(*scan.filter);
  if (int err = scanner.Init(stream->inode(), scan.start, scan.end, {})) {
    KTRACE(StreamsListener, Err, "Cannot initialize scanner (err %d), cannot process %s", err,
           scan.ofScanner.c_str());
    return stream.Done(err);
  }
  while (true) {
    ScannedRow row;
    int count = 0;
    if (int err = scanner.Next(1, &row, &count)) {
      KTRACE(StreamsListener, Err, "Scanner failed to get a row with error %d", err);
      return stream.Done(PositiveCode(err));
    }
    if (count == 0) return 0;
    // Arena and record last for one row, so a visitor has to copy whatever it wants to keep.
    Arena arena;
    JsonRecord record(row.key(), &arena, /*isRoot=*/true, /*isArray=*/false, /*init=*/false);
    // A row that can't be decoded doesn't end the scan by itself: the visitor gets null and
    // decides.
    const bool isSound = DecodeRow(&arena, stream->inode(), row, &record) == 0;
    if (int err = scan.visit(row.key(), isSound ? &record : nullptr)) {
      return err == RowScan::kEnough ? 0 : err;
    }
  }
}

TopicRows LookUpTopics(const SkarelClient& client, StringRef streamName,
                       std::span<const StringRef> topics) {
  constexpr size_t kMaxTopicsPerMetaRefresh = 100;
  TopicRows found;
  StreamUse stream;
  int err = stream.Open(client, streamName);
  found.stream = stream.info();
  found.isStreamAbsent = stream.isAbsent();
  // For 250 names the batches are 100, 100 and 50. The number of rows so far is also the index of
  // the next name, so rows stay in the order of `topics`.
  while (err == 0 && found.rows.size() < topics.size()) {
    const auto rest = topics.subspan(found.rows.size());
    std::vector<TopicRow> rows;
    err = client.LookupTopicMetaEntries(
        stream, rest.first(std::min(rest.size(), kMaxTopicsPerMetaRefresh)), false, &rows);
    std::ranges::move(rows, std::back_inserter(found.rows));
  }
  // Names that got no row take the error that stopped the loop, so callers can index the rows by
  // name. If the second of three batches fails without rows, the first 100 stand and 150 carry the
  // error.
  found.rows.resize(topics.size(), {stream.Done(err), {}});
  for (TopicRow& row : found.rows) row.err = PositiveCode(row.err);
  return found;
}

int FetchTopicsForRegex(const ListenerImpl& listener, const RegexSubscription& regex,
                        bool withDeleted, std::vector<std::string>* topics) {
  const StopsWith ends(&listener.closing());
  const std::string what = "regex subscription " + regex.regexFullPath;
  const auto collect = [&](StringRef topic, JsonRecord* row) {
    SkarelTopicMetaEntry entry;
    // Only a caller who wants deleted topics too can do without the row, as the key alone gives
    // the name. For others a missing row is an error, since it might hide a live topic.
    if (!withDeleted && !row) return EIO;
    if (withDeleted || (ReadTopicMeta(row->getDocument(), &entry) && !entry.isdeleted())) {
      // Names are appended, and those found before an error stay, so the caller has to clear them.
      topics->emplace_back(topic);
    }
    return 0;
  };
  return ScanTopics(listener, regex, {.ofStream = what, .ofScanner = what, .ifAbsent = ENOENT},
                    collect);
}

// ---- The consumer's questions

int ListenerImpl::GetTopicsFromStream(const char* streamName,
                                      std::vector<TopicInfo>* topics) const {
  // Keeps the consumer alive until the servers have answered, even if its other owners let go.
  const auto held = shared_from_this();
  topics->clear();
  const std::optional<std::string> name = ResolveListedName(config(), streamName);
  if (!name && !streamName) {
    KTRACE(StreamsListener, Err, "GetTopicsFromStream failed: stream name cannot be NULL");
  } else if (!name) {
    KTRACE(StreamsListener, Err,
           "GetTopicsFromStream failed: default stream is not set but input was %s", streamName);
  }
  if (!name) return EINVAL;

  RegexSubscription regex;
  StringRef stream;
  // "/s:t.*" gives the stream and a pattern. A name that doesn't split is taken whole as the
  // stream, with no pattern and so with no filter.
  regex.streamName = SplitPattern(*name, &stream, &regex.regexTopicNameWithPrefix) ? stream : *name;
  const auto list = [&](StringRef topic, JsonRecord* row) {
    SkarelTopicMetaEntry entry;
    if (!row || !ReadTopicMeta(row->getDocument(), &entry)) {
      KTRACE(StreamsListener, Err, "Scanner operation for stream %s %s", name->c_str(),
             row ? "returned an invalid record" : "failed while decoding");
      return EIO;
    }
    topics->push_back(
        {GetFullPathFromTopicAndStreamName(regex.streamName, topic), entry.feedids_size()});
    return 0;
  };
  const int err = ScanTopics(
      *this, regex,
      {.ofStream = "for stream " + *name, .ofScanner = "get topic lists for stream " + *name},
      list);
  // A partial list would look like a complete one.
  if (err != 0) topics->clear();
  return err;
}

int ListenerImpl::FeedCount(StringRef topicFullName) const {
  const auto held = shared_from_this();
  StringRef stream, topic;
  if (!GetTopicAndStreamNameFromFullPath(topicFullName, &stream, &topic)) return -1;
  const TopicRow row = LookUpTopics(*this, stream, {&topic, 1}).rows.front();
  // Failures are negative, so that 0 and above remain for real counts.
  return row.err != 0 ? -row.err : row.entry.feedids_size();
}

}  // namespace kivo::fs
