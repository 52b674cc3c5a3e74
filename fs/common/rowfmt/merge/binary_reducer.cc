/*
 * Merges several encoded versions of a row into one, column by column, in a single forward pass
 * over each input. Init stores the limits; Reduce then opens the inputs, which collects the
 * deletes of the whole row, and runs the merge. For each column the delete markers of the inputs
 * are gathered first, then the values are taken from newest to oldest and handed to the emitter.
 * Both steps rely on the inputs' columns being in ascending order; a malformed input makes the
 * result -1.
 */
#include "fs/common/rowfmt/merge/binary_reducer.h"

#include <ctime>
#include <vector>

#include "fs/common/rowfmt/merge/reduce_emitter.h"
#include "fs/common/rowfmt/rowcol_decoder.h"

namespace kivo::fs {
namespace {

constexpr auto kAll = RowColDeleteList::DeleteTypeAll;
constexpr auto kExact = RowColDeleteList::DeleteTypeExact;

// A parser with its position in one input: on a column's name, on a marker or value, or finished.
struct Input : RowColParseCtx {
  bool OnColumn() const { return state == kFoundField; }
  bool OnToken() const { return state == kFoundValue; }
  bool On(RowColValType type) const { return OnToken() && value.type == type; }
};

}  // namespace

// One call of Reduce. A malformed input counts as finished, and sets `failed_`.
class BinaryRowColReducerV2::Merge {
 public:
  Merge(const BinaryRowColReducerV2& settings, int inputs) : settings_(settings), inputs_(inputs) {}

  // Reads an input up to its first column.
  void Open(int i, StringRef bytes, const RowColTime* defTS) {
    const RowColTime time =
        defTS && defTS->IsInitialized() ? *defTS : RowColTime(0, kRowColDefaultVersion, 0, 0);
    Input& in = inputs_[i];
    // The last part sets the inputs apart even if their times are the same: 0 for the first, -1
    // for the second.
    in.Init(bytes.data(), bytes.size(), {time.EntryTS(), time.CellTS(), time.MsUniq(), -i});
    Step(in);
    // A row delete in one input also hides values of the others, so each input must be opened
    // before Run reduces a column.
    TakeDeletes(in, kRowColDeleteAll, &rowDeletes_);
    // The first input with a positive time sets the base for the whole output. If none has one,
    // Run takes the clock when times are compressed.
    if (baseTS_ <= 0) baseTS_ = time.EntryTS() > 0 ? time.EntryTS() : in.baseTS;
    if (in.On(kRowColMap) && in.value.isLast) Step(in);
    if (in.OnToken()) Fail(in);
  }

  int Run(PrinterCB cb, void* cbarg, RowMeta* meta) {
    if (failed_) return -1;
    if (baseTS_ <= 0 && settings_.compressTime_) baseTS_ = time(nullptr) * 1000;
    emitter_.Init(cb, cbarg, baseTS_, settings_.compressTime_, settings_.cellTSRange_, meta);
    Fold(rowDeletes_, nullptr, emitter_.rowDeletes());
    if (settings_.nField_ < 1) {
      for (const Input* first; !failed_ && (first = FirstColumn());) ReduceColumn(first->name());
    }
    for (int i = 0; i < settings_.nField_ && !failed_; i++) {
      // The inputs can't go back, so the requested fields must be in ascending order too: after
      // "b", a request for "a" would find nothing.
      for (Input& in : inputs_) SkipTo(in, settings_.Field(i));
      ReduceColumn(settings_.Field(i));
    }
    if (failed_) return -1;
    emitter_.EmitterFlushRowDel(true);
    return emitter_.overflowed() ? -1 : 0;
  }

 private:
  void Fail(Input& in) {
    // A finished input is neither on a column nor on a token, which ends the loops that step it.
    in.state = Input::kFinished;
    failed_ = true;
  }

  // To the next token that is no base time, or the next column.
  void Step(Input& in) {
    const bool hadColumn = in.field.name;
    // Kept before parsing moves on. After column "b" both "a" and a second "b" are refused below.
    const StringRef column = in.name();
    do {
      if (RowColParseNext(&in)) return Fail(in);
    } while (in.state == Input::kFoundBaseTS);
    // Out of order it would miss the deletes of the other inputs.
    if (in.OnColumn() && hadColumn && in.name() <= column) Fail(in);
  }

  void SkipTo(Input& in, StringRef column) {
    while (in.OnToken() || (in.OnColumn() && in.name() < column)) Step(in);
  }

  const Input* FirstColumn() const {
    const Input* first = nullptr;
    for (const Input& in : inputs_) {
      if (in.OnColumn() && (!first || in.name() < first->name())) first = &in;
    }
    return first;
  }

  void UpdateMaxEntryTm(const RowColTime& time) const {
    if (!settings_.maxEntryTm_) return;
    const RowColEntryTime entered = time.HasEntryTS()
                                        ? RowColEntryTime{time.EntryTS(), time.MsUniq()}
                                        : RowColEntryTime{time.CellTS(), 0};
    *settings_.maxEntryTm_ = std::max(*settings_.maxEntryTm_, entered);
  }

  // An exact marker from maxCellTS_ on is stepped over without being kept, as ReduceColumn drops
  // the values of those times anyway.
  void TakeDeletes(Input& in, RowColValType type, RowColDeleteList* list) {
    for (; in.On(type); Step(in)) {
      UpdateMaxEntryTm(in.rctime);
      if (type == kRowColDeleteAll) {
        list->Add(in.rctime, kAll);
      } else if (in.rctime.CellTS() < settings_.maxCellTS_) {
        list->Add(in.rctime, kExact);
      }
    }
  }

  void Fold(const RowColDeleteList& list, const RowColDeleteList* except, RowColDeleteList* kept) {
    // Without keepDeletes_ the markers are not written, but they still hide values, as FindValue
    // asks the unfolded lists.
    if (!settings_.keepDeletes_) return;
    list.Fold(except, settings_.minCellTS_, settings_.minDelEntryTS_, settings_.compressTime_,
              kept);
  }

  // Afterwards no input stands on a token.
  void ReduceColumn(StringRef name) {
    columnDeletes_.Clear();
    // Markers are taken from each input that has the column before a value is looked at, since one
    // input's marker can hide another's value. In an input, those for all versions are expected
    // before the exact ones.
    for (Input& in : inputs_) {
      if (!in.OnColumn() || in.name() != name) continue;
      Step(in);
      TakeDeletes(in, kRowColDeleteAll, &columnDeletes_);
      TakeDeletes(in, kRowColDeleteExact, &columnDeletes_);
    }
    emitter_.EmitterAddField(name);
    Fold(columnDeletes_, &rowDeletes_, &keptDeletes_);
    for (auto& time : keptDeletes_.DelList(kAll))
      emitter_.EmitterAddValue(kRowColDeleteAll, time, {});
    for (auto& time : keptDeletes_.DelList(kExact)) {
      emitter_.EmitterAddValue(kRowColDeleteExact, time, {});
    }

    int versions = 0;
    // `continue` still steps over the value. With minCellTS_ 100, minNumValues_ 2 and
    // maxNumValues_ 3, values at 120, 90 and 80 leave 120 and 90: the second is old but needed to
    // reach two, the third is not. Values that are filtered or too new don't count as versions.
    for (Input* newest; (newest = Newest()) && !failed_; Step(*newest)) {
      const int64_t time = newest->rctime.CellTS();
      if (Filtered(*newest) || time >= settings_.maxCellTS_ || versions >= settings_.maxNumValues_)
        continue;
      if (time < settings_.minCellTS_ && versions >= settings_.minNumValues_) continue;
      versions++;
      // Checked after counting, so a value too old for the request still uses up one of the
      // versions.
      if (time < settings_.reqMinCellTS_) continue;
      emitter_.EmitterAddValue(newest->value.type, newest->rctime, newest->payload());
    }
    if (!failed_) emitter_.EmitterFlushValues();
  }

  // Steps to a value that no marker hides; false if the column has no more.
  bool FindValue(Input& in) {
    for (; in.OnToken(); Step(in)) {
      // A marker that comes after values is passed over without effect, because the lists are
      // complete by now.
      if (in.On(kRowColDeleteAll) || in.On(kRowColDeleteExact)) continue;
      UpdateMaxEntryTm(in.rctime);
      if (!rowDeletes_.Matches(in.rctime) && !columnDeletes_.Matches(in.rctime)) return true;
    }
    return false;
  }

  // The input with the newest value. Of values with one cell time the one that was entered last
  // stays, then the larger; the others are stepped over.
  Input* Newest() {
    Input* newest = nullptr;
    for (Input& in : inputs_) {
      // Of equal cell times one value is dropped: `continue` steps over this input's, otherwise
      // the former newest is stepped on and this one takes its place. With cell time 10 in both,
      // the value entered at 7 displaces the one entered at 5. An older value stays where it is
      // for a later call.
      for (; FindValue(in); Step(in)) {
        int order = newest ? in.rctime.CmpCellTS(newest->rctime) : 1;
        if (order == 0) {
          order = in.rctime.CmpEntryTS(newest->rctime);
          if (order < 0 || (order == 0 && in.payload() < newest->payload())) continue;
          Step(*newest);
        }
        if (order >= 0) newest = &in;
        break;
      }
    }
    return newest;
  }

  bool Filtered(const Input& in) const {
    if (!settings_.filterKeyValueCB_) return false;
    KeyValue value;
    // The name comes from the emitter, so EmitterAddField must come before the first value is
    // filtered.
    value.qualifier_ = emitter_.column();
    value.value_ = in.bytes();
    value.version_ = in.rctime.CellTS();
    value.familyId_ = settings_.familyId_;
    return settings_.filterKeyValueCB_(settings_.filterKeyValueArg_, &value);
  }

  const BinaryRowColReducerV2& settings_;
  std::vector<Input> inputs_;
  RowColDeleteList rowDeletes_, columnDeletes_, keptDeletes_;
  ReduceEmitterV2 emitter_;
  int64_t baseTS_ = 0;
  bool failed_ = false;
};

void BinaryRowColReducerV2::Init(int familyId, int64_t minCellTS, int64_t maxCellTS,
                                 int64_t reqMinCellTS, int64_t minDelEntryTS, int minNumValues,
                                 int maxNumValues, int nField, const char* const* field,
                                 const size_t* fieldLen, bool keepDeletes, bool compressTime) {
  RowColReducerV2::Init(minCellTS, minDelEntryTS, reqMinCellTS, nField, field, fieldLen, nullptr,
                        keepDeletes);
  familyId_ = familyId;
  maxCellTS_ = maxCellTS;
  minNumValues_ = minNumValues;
  maxNumValues_ = maxNumValues;
  compressTime_ = compressTime;
  // Init clears the two optional settings, so they have to be set after it, and again after each
  // further Init.
  SetMaxEntryTm(nullptr);
  SetFilterKeyValueCB(nullptr, nullptr);
}

int BinaryRowColReducerV2::Reduce(int nBufs, const char* const* buf, const size_t* bufLen,
                                  const RowColTime* defTS, RowMeta* meta, PrinterCB cb,
                                  void* cbarg) {
  if (meta) meta->SetCompressedTimes(compressTime_);
  // The state of a merge lives in this object, so a reducer can be used again with the same
  // settings. A negative nBufs counts as no input.
  Merge merge(*this, std::max(nBufs, 0));
  for (int i = 0; i < nBufs; i++) merge.Open(i, {buf[i], bufLen[i]}, defTS ? &defTS[i] : nullptr);
  return merge.Run(cb, cbarg, meta);
}

}  // namespace kivo::fs
