/*
 * Builds the keys of one partition's rows, decodes fetched rows, and carries positions over when a
 * partition comes back. The scanner gets the decoder and the buffer through hooks(), and calls it
 * for rows of a reply. Messages are decoded first, then their offsets are checked, and only then
 * are changes decoded.
 */
#include "fs/client/skarel/cc/listener/feed_buffer.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/skarel/cc/cdc/change_row.h"
#include "fs/client/skarel/cc/listener/message_row.h"
#include "fs/client/skarel/cc/listener/topic_entry.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/layout.h"

namespace kivo::fs {
namespace {

std::string SeqPrefixOf(StringRef key) {
  StringRef prefix;
  SkarelKeyFormat::DecodeSeqPrefix(key, nullptr, nullptr, nullptr, &prefix);
  return std::string(prefix);
}

// Keeps seq + delta + i below INT64_MAX, so that adding one for the next position cannot overflow.
// With seq at INT64_MAX - 10 and i = 2, delta must be below 8.
bool OffsetsAreSound(const ScannedRow& row) {
  for (int i = 0; i < row.numMsgs; ++i) {
    const int64_t delta = row.msgOffsetDeltas[i];
    if (row.seq < 0 || delta < 0 || delta >= INT64_MAX - row.seq - i) return false;
  }
  return true;
}

int DecodeRowOf(Inode* stream, Arena* arena, ScannedRow* row, FeedBuffer* feed) {
  if (int err = DecodeMessageRow(stream, arena, row)) return err;
  if (!OffsetsAreSound(*row)) {
    // Leaves no messages whose offsets failed the check.
    row->numMsgs = 0;
    return EINVAL;
  }
  const std::shared_ptr<const CDCFamilies> families = feed->tag->familiesIfDecoded();
  if (!families) return 0;
  return DecodeCDCRecord(arena, row, *families, feed->name->streamName(),
                         /*mayBeOld=*/row->seq > feed->tagReadForRow);
}

}  // namespace

// The order of the members matters: KeyOf needs name and topicUniq, and seqPrefix is cut from
// endKey.
FeedBuffer::FeedBuffer(FeedName name, StreamRef stream, int topicUniq,
                       std::shared_ptr<ChangelogTag> tag)
    : name(name),
      stream(stream),
      topicUniq(topicUniq),
      tag(std::move(tag)),
      endKey(KeyOf(SkarelKeyFormat::kInfinity)),
      seqPrefix(SeqPrefixOf(endKey)),
      isSnapshot(stream->kivClient().VerifySnapshotInode(stream->inode())) {}

void FeedBuffer::GoOnFrom(const FeedBuffer& lost) {
  start = lost.position();
  committed = lost.committed;
  commitMetadata = lost.commitMetadata;
  std::tie(latest, since) = std::tie(lost.latest, lost.since);
}

void FeedBuffer::BeginLike(const FeedBuffer& lost) {
  // One lost again before it had a start passes on what it had inherited itself.
  startBefore = lost.start ? lost.start : lost.startBefore;
  std::tie(latest, since) = std::tie(lost.latest, lost.since);
}

std::string FeedBuffer::KeyOf(int64_t offset) const {
  return SkarelKeyFormat::EncodeMsgKey(name->topicName(), name->topicFeedID(), topicUniq, offset,
                                       /*appendByte=*/false);
}

std::string FeedBuffer::StartKeyFor(int64_t offset) const {
  // Raising the offset first keeps the result from going below zero for offsets smaller than a
  // batch.
  return KeyOf(std::max<int64_t>(offset, kSkarelBatchSizeMessages) - kSkarelBatchSizeMessages);
}

ScanHooks FeedBuffer::hooks() {
  return {.getNextKey = &SkarelGetNextKey, .cdcDecoder = &DecodeRowOf, .feed = this};
}

}  // namespace kivo::fs
