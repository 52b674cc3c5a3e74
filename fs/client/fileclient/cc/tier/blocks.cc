/*
 * Decides where the stored bytes of a read are fetched to, and then makes the file's bytes of
 * them. The constructor walks the blocks of all tokens in order and strings their places together
 * as one stored sequence, partly in the reader's buffers and partly in scratch. After a token's
 * fragments were fetched to where Stored points, TieredDataProcess checks the blocks, unpacks or
 * copies those in scratch and fills the rest with zeros. Stored and Result share one vector, so a
 * span has to be used up before either is called again.
 */
#include "fs/client/fileclient/cc/tier/blocks.h"

#include <cstring>

#include "fs/common/compress/checksum.h"
#include "fs/common/compress/compress.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// What a token wants of one of its blocks.
struct Block {
  // `index` is declared before the two members that read it, and so is set first.
  Block(const StripeletTokenParam& token, uint32_t number)
      : index(token.startBlockIdx + number),
        storedLength(token.cluster->StoredLength(index)),
        isCompressed(token.cluster->clen[index] != 0) {
    // Cuts the block to what the token wants. For an offset of BlockSize + 100 and a length of
    // BlockSize, block 1 gives its bytes from 100 on, and block 2 its first 100, placed BlockSize
    // - 100 further on.
    const uint32_t start = std::max<uint32_t>(index * BlockSize, token.clusterOff);
    from = start % BlockSize;
    length = std::min<uint32_t>((index + 1) * BlockSize, token.clusterOff + token.length) - start;
    at = token.at + start - token.clusterOff;
  }
  bool NeedsScratch() const { return isCompressed || length != BlockSize; }

  uint32_t index;  // in its cluster
  uint32_t storedLength;
  bool isCompressed;
  uint32_t from;
  uint32_t length;
  uint32_t at;  // in the result
};

std::span<const iovec> Map(IOVHandler& bytes, uint32_t at, uint32_t length,
                           std::vector<iovec>* vecs) {
  vecs->clear();
  bytes.ForEachPiece(at, length, [&](void* piece, size_t size) {
    vecs->push_back({piece, size});
    return true;
  });
  return *vecs;
}

}  // namespace

void TieredHoleRead(std::span<const iovec> buffers) {
  for (const iovec& buffer : buffers) memset(buffer.iov_base, 0, buffer.iov_len);
}

TieredBlocks::TieredBlocks(std::span<const iovec> buffers,
                           std::span<const StripeletTokenParam> tokens) {
  result_.Init(buffers, SizeOf(buffers));
  // The first pass only adds up sizes, so scratch is allocated once and pointers into it stay
  // good.
  size_t scratchSize = 0;
  for (const StripeletTokenParam& token : tokens) {
    for (uint32_t i = 0; i < token.numBlocks; ++i) {
      if (const Block block(token, i); block.NeedsScratch()) scratchSize += block.storedLength;
    }
  }
  if (scratchSize != 0) scratch_ = std::make_unique_for_overwrite<std::byte[]>(scratchSize);

  std::byte* spare = scratch_.get();
  for (const StripeletTokenParam& token : tokens) {
    for (uint32_t i = 0; i < token.numBlocks; ++i) {
      const Block block(token, i);
      if (block.NeedsScratch()) {
        AddStored(std::exchange(spare, spare + block.storedLength), block.storedLength);
        continue;
      }
      for (const iovec& piece : Result(block.at, BlockSize))
        AddStored(piece.iov_base, piece.iov_len);
    }
  }
  stored_.Init(storedVecs_, SizeOf(storedVecs_));
}

void TieredBlocks::AddStored(void* base, size_t length) {
  iovec* last = storedVecs_.empty() ? nullptr : &storedVecs_.back();
  // A piece that begins where the last one ends extends it, so neighbouring blocks can be fetched
  // as one.
  if (last && static_cast<std::byte*>(last->iov_base) + last->iov_len == base) {
    last->iov_len += length;
  } else {
    storedVecs_.push_back({base, length});
  }
}

std::span<const iovec> TieredBlocks::Stored(uint32_t storedAt, uint32_t length) {
  if (length == 0) return {};
  return Map(stored_, storedAt, length, &mapped_);
}

std::span<const iovec> TieredBlocks::Result(uint32_t at, uint32_t length) {
  if (length == 0) return {};
  return Map(result_, at, length, &mapped_);
}

bool TieredBlocks::TieredDataProcess(const StripeletTokenParam& token) {
  // What no fragment holds counts as zeros only if the checksums say so.
  TieredHoleRead(Stored(token.storedAt + token.fragLength, token.totalLength - token.fragLength));
  uint32_t storedAt = token.storedAt;
  uint32_t placed = 0;
  for (uint32_t i = 0; i < token.numBlocks; ++i) {
    const Block block(token, i);
    const std::span<const iovec> stored = Stored(storedAt, block.storedLength);
    // Computed over the bytes as stored, before any unpacking.
    const uint32_t crc = XorCrc32::Compute(stored);
    if (crc != token.cluster->crc[block.index]) {
      KTRACE(Client, Debug,
             "TieredDataProcess: CRC FAILURE cluster %lu blockIdx %u expect %x actual %x",
             token.clusterIdx, block.index, token.cluster->crc[block.index], crc);
      return false;
    }
    if (block.isCompressed) {
      std::byte page[BlockSize];
      // Unpacking stops at the last wanted byte: for 50 bytes from 100 on, 150 are made and the
      // first 100 dropped.
      const int end = block.from + block.length;
      if (Compressor::Decompress(token.cluster->ctype, stored, page, end) != end) return false;
      result_.CopyIn(page + block.from, block.length, block.at);
    } else if (block.NeedsScratch()) {
      // One piece is enough, as a block in scratch is contiguous. Whole uncompressed blocks match
      // neither branch: they already lie in the result.
      result_.CopyIn(static_cast<std::byte*>(stored[0].iov_base) + block.from, block.length,
                     block.at);
    }
    storedAt += block.storedLength;
    placed += block.length;
  }
  // What the blocks do not cover is a hole: a token of 100 bytes whose blocks gave 60 gets 40
  // zeros at its end.
  TieredHoleRead(Result(token.at + placed, token.length - placed));
  return true;
}

}  // namespace kivo::fs
