#include "fs/client/skarel/cc/cdc/json_change.h"

#include <algorithm>
#include <cinttypes>
#include <ctime>

#include "fs/client/fileclient/cc/json/codec.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/cdc/json_text.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

using Format = CDCRecordFormat;

constexpr int64_t kSecondsInDay = 86400;

// Towards the past, so that the rest is never negative.
int64_t SecondsOf(int64_t millis) { return millis / 1000 - (millis % 1000 < 0); }

std::string FractionOf(int64_t millis) {
  return '.' + std::to_string(1000 + (millis % 1000 + 1000) % 1000).substr(1);
}

}  // namespace

ChangeOp CDCJsonTableRecord::getOpInfo(bool isLeaf, const TimeDescriptor& times) const {
  const auto isLast = [&](const TimeAndUniq* time) {
    return time->Time() != 0 && *time == *times.GetUpdateTime();
  };
  const bool created = isLast(times.GetCreateTime());
  if (isLast(times.GetDeleteTime())) return created ? COP_SET : COP_DELETE;
  return created && (isLeaf || initialCopy_) ? COP_SET : COP_MERGE;
}

ChangeOp CDCJsonTableRecord::getOpInfo(const DocKeyValue& field) const {
  return getOpInfo(!field.Container(), field.timeDescriptor());
}

int CDCJsonTableRecord::Decode() {
  const std::span parts(ArenaArray<PerCFRowCol>(arena_, crow_.families_size()),
                        crow_.families_size());
  if (parts.empty()) return EINVAL;
  StringRef rest = crowbuf_.substr(key().size());
  for (size_t i = 0; i < parts.size(); ++i) {
    parts[i] = {crow_.families(i).id(), rest.substr(0, crow_.families(i).length())};
    rest.remove_prefix(parts[i].cfRowCol.size());
  }
  JsonRecord record(key(), arena_, true, false, false);
  const int err = JsonCoDec::decode(arena_, &idMapCFNamePath_, parts, &record, crow_.timestamp());
  doc_ = record.getDocument();
  return err;
}

void CDCJsonTableRecord::genJsonRecStr() {
  ChangeDataRecordType type = RECORD_DELETE;
  uint64_t time = crow_.rowdelentrytimestamp();
  if (!crow_.isdelete()) {
    if (const int err = Decode()) return failToDecode(err);
    const TimeDescriptor& times = doc_->timeDescriptor();
    type = initialCopy_ || getOpInfo(false, times) == COP_SET ? RECORD_INSERT : RECORD_UPDATE;
    time = times.GetUpdateTime()->Time();
    if (initialCopy_ && time == 0) time = crow_.timestamp();
  }
  appendRow(type, time == kRefTime.Time() ? crow_.timestamp() : time);
}

// A key's first byte tells its kind.
void CDCJsonTableRecord::appendKeyStr() {
  if (key()[0] == FIELD_TYPE_UTF8) return appendQuotedStr(key().substr(1), out_);
  if (key()[0] == FIELD_TYPE_BINARY) return appendBinary(key().substr(1));
  KTRACE(StreamsListener, Err, "row key is NULL");
  recHasErr_ = true;
}

void CDCJsonTableRecord::appendRowMuts() {
  std::string pathPrefix;
  appendJsonMuts(*doc_, &pathPrefix);
}

// Only a map is changed in part: an array that was touched is told whole.
void CDCJsonTableRecord::appendJsonMuts(const Document& doc, std::string* pathPrefix) {
  for (const DocKeyValue* field : doc.children()) {
    if (!field) continue;
    const ChangeOp op = getOpInfo(*field);
    if (op == COP_MERGE && field->GetType() == FIELD_TYPE_DOCUMENT) {
      const size_t outer = pathPrefix->size();
      pathPrefix->append(field->key()) += '.';
      appendJsonMuts(*field->Container(), pathPrefix);
      pathPrefix->resize(outer);
      continue;
    }
    if (!beginMutation(*pathPrefix, field->key(), op == COP_DELETE ? op : COP_SET)) return;
    if (op != COP_DELETE) {
      *out_ += R"(,"$fieldValue":)";
      appendJsonValue(*field->GetValue());
    }
    *out_ += '}';
  }
}

void CDCJsonTableRecord::appendJsonDoc(const Document& doc) {
  *out_ += doc.IsArray() ? '[' : '{';
  for (const DocKeyValue* field : doc.children()) {
    if (!field || getOpInfo(*field) == COP_DELETE) continue;
    appendSeparator();
    if (!doc.IsArray()) {
      appendQuotedStr(field->key(), out_);
      *out_ += ':';
    }
    appendJsonValue(*field->GetValue());
  }
  *out_ += doc.IsArray() ? ']' : '}';
}

void CDCJsonTableRecord::appendJsonValue(const DocValue& value) {
  static constexpr StringRef kIntegerTags[] = {Format::TAG_BYTE, Format::TAG_SHORT, Format::TAG_INT,
                                               Format::TAG_LONG};
  const DocValue::Storage& held = value.value;
  switch (value.type) {
    case FIELD_TYPE_NULL:
      *out_ += "null";
      return;
    case FIELD_TYPE_BOOL:
      *out_ += held.v_bool ? "true" : "false";
      return;
    case FIELD_TYPE_UTF8:
      return appendQuotedStr(held.v_utf8->view(), out_);
    case FIELD_TYPE_BINARY:
      return appendBinary(held.v_binary->view());
    case FIELD_TYPE_DOUBLE:
      return appendReal(held.v_double, 15, out_);
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      return appendJsonDoc(*held.v_doc);
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      beginTagged(kIntegerTags[value.type - FIELD_TYPE_INT8]);
      appendInteger(value.INT64Value(), out_);
      break;
    case FIELD_TYPE_FLOAT:
      beginTagged(Format::TAG_FLOAT);
      appendReal(held.v_float, 6, out_);
      break;
    case FIELD_TYPE_DECIMAL: {
      constexpr uint32_t kLongestDecimal = 64 << 10;  // bytes; some 150,000 digits
      recHasErr_ |= held.v_decimal->len > kLongestDecimal;
      if (recHasErr_) return;
      beginTagged(Format::TAG_DECIMAL);
      appendQuotedStr(Decimal(held.v_decimal).Text(), out_);
      break;
    }
    case FIELD_TYPE_DATE: {
      constexpr int64_t kMostDays = INT64_MAX / kSecondsInDay;  // far beyond the calendar
      appendTime(Format::TAG_DATE, std::clamp(held.v_date, -kMostDays, kMostDays) * kSecondsInDay,
                 "%Y-%m-%d");
      break;
    }
    case FIELD_TYPE_TIME:
      appendTime(Format::TAG_TIME, SecondsOf(held.v_time), "%H:%M:%S", FractionOf(held.v_time));
      break;
    case FIELD_TYPE_TIMESTAMP:
      appendTime(Format::TAG_TIMESTAMP, SecondsOf(held.v_timestamp), "%Y-%m-%dT%H:%M:%S",
                 FractionOf(held.v_timestamp) + 'Z');
      break;
    case FIELD_TYPE_INTERVAL:
      appendInterval(held.v_interval);
      break;
    default:
      KTRACE(StreamsListener, Err, "Invalid type (%u) in the json document\n", value.type);
      recHasErr_ = true;
  }
  *out_ += '}';
}

void CDCJsonTableRecord::appendTime(StringRef tag, int64_t seconds, const char* format,
                                    StringRef rest) {
  tm utc;
  if (!gmtime_r(&seconds, &utc)) {
    KTRACE(StreamsListener, Err, "Fail to decode %" PRId64 " to timestamp", seconds);
    recHasErr_ = true;
    return;
  }
  char text[32];
  beginTagged(tag);
  *out_ += '"';
  out_->append(text, strftime(text, sizeof text, format, &utc)).append(rest) += '"';
}

// Years and months have no fixed length, so it counts in days. Each number has the sign.
void CDCJsonTableRecord::appendInterval(int64_t millis) {
  const int64_t seconds = millis / 1000;
  const std::pair<int64_t, StringRef> parts[] = {{seconds / kSecondsInDay, "DT"},
                                                 {seconds / 3600 % 24, "H"},
                                                 {seconds / 60 % 60, "M"},
                                                 {seconds % 60, "S\""}};
  beginTagged(Format::TAG_INTERVAL);
  *out_ += "\"P0Y0M";
  for (const auto& [number, unit] : parts) {
    appendInteger(number, out_);
    *out_ += unit;
  }
}

void CDCJsonTableRecord::appendRowDebug(std::string* text) const {
  *text += PrintableKey(key());
  if (recHasErr_) *text += ",doc:(Error)";
  if (!doc_) {
    *text += ",doc:(NULL)";
    return;
  }
  std::string dump(64 << 10, '\0');
  uint32_t size = 0;
  doc_->ToString(dump.data(), dump.size(), &size, true);
  text->append(",doc:").append(dump, 0, size);
}

}  // namespace kivo::fs
