#include "fs/client/fileclient/cc/java/pages.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "fs/client/fileclient/cc/base/page_pool.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/jni/arrays.h"
#include "fs/jni/native.h"

namespace kivo::fs::java {
namespace {

constexpr jlong kPageSize = Shmem::kPageSize;

enum class Pool { kHeap, kShared, kReadAhead };

// The pages that Java has. What Java says of a page when it gives it back is not believed: one
// that went into the wrong pool, or twice into the right one, would be somebody else's too.
class LentPages {
 public:
  static LentPages& Get() {
    static auto* pages = new LentPages;  // Java's threads run while the process ends
    return *pages;
  }

  // From the heap, if the pool has none left: *pool tells.
  void* Lend(Pool* pool) {
    void* page = *pool == Pool::kShared      ? shmem.AllocPage()
                 : *pool == Pool::kReadAhead ? shmem.AllocRAPage()
                                             : nullptr;
    if (!page) {
      *pool = Pool::kHeap;
      page = AllocOnePage();
    }
    std::lock_guard lock(mutex_);
    pools_[page] = *pool;
    return page;
  }

  void TakeBack(void* page) {
    std::unique_lock lock(mutex_);
    const auto lent = pools_.extract(page);
    lock.unlock();
    if (!lent) return;
    switch (lent.mapped()) {
      case Pool::kHeap:
        return FreeOnePage(static_cast<unsigned char*>(page));
      case Pool::kShared:
        return shmem.FreePage(page);
      case Pool::kReadAhead:
        return shmem.FreeRAPage(page);
    }
  }

 private:
  std::mutex mutex_;  // guards pools_
  std::unordered_map<void*, Pool> pools_;
};

}  // namespace

void PageRanges::Add(uint64_t offset, iovec bytes) {
  offsets_.push_back(offset);
  vectors_.push_back(bytes);
}

bool PageRanges::Read(Env& env, Array<Page> pages) {
  const PageFields* fields = PageFields::GetInfo(env);
  if (!fields) return false;
  const jsize count = jni::LengthOf(env, pages);
  offsets_.reserve(count);
  vectors_.reserve(count);
  jlong total = 0;
  for (jsize i = 0; i < count; ++i) {
    const jni::Local<Page> page = jni::ElementOf(env, pages, i);
    if (!page) break;
    const jni::Local<jni::ByteBuffer> buffer(env, fields->bbuf.Get(env, page));
    if (!buffer) return false;
    auto* const memory = static_cast<char*>(env.Use(&JNIEnv::GetDirectBufferAddress, buffer));
    const jlong room = std::min(kPageSize, env.Use(&JNIEnv::GetDirectBufferCapacity, buffer));
    const jlong start = fields->validStart.Get(env, page), length = fields->validLen.Get(env, page);
    const jlong pageId = fields->pageId.Get(env, page);
    total += length;
    if (!memory || start < 0 || length < 0 || start + length > room || pageId < 0 ||
        pageId >= LONG_MAX / kPageSize || total >= INT_MAX) {
      return false;
    }
    Add(pageId * kPageSize + start, {memory + start, static_cast<size_t>(length)});
  }
  return true;
}

// Returns whether the memory is shared with the servers of this host.
KIVO_NATIVE(jboolean, Java_com_kivo_fs_jni_Page_allocateByteBuf, jobject page, jint size,
            jboolean inShm, jboolean allocateForRA) {
  Env env(jniEnv);
  const PageFields* fields = PageFields::GetInfo(env);
  if (!fields || size < 0 || fields->bbuf.Get(env, page)) return false;
  Pool pool = !inShm ? Pool::kHeap : allocateForRA ? Pool::kReadAhead : Pool::kShared;
  void* const memory = LentPages::Get().Lend(&pool);
  const jobject buffer =
      env.Make(&JNIEnv::NewDirectByteBuffer, memory, std::min<jlong>(size, kPageSize));
  if (!buffer) LentPages::Get().TakeBack(memory);
  fields->bbuf.Set(env, page, static_cast<jni::ByteBuffer>(buffer));
  return buffer && pool != Pool::kHeap;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_Page_releaseMemory, jobject, jni::ByteBuffer bbuf,
            jboolean /*inShm*/, jboolean /*allocatedForRA*/) {
  if (bbuf) LentPages::Get().TakeBack(jniEnv->GetDirectBufferAddress(bbuf));
  return 0;
}

// No page is ever compressed.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_Page_decompress, jobject) { return EOPNOTSUPP; }

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_getNumRAPages, jclass) {
  return shmem.GetNumRAPages();
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_getNumAvailRAPages, jclass) {
  return shmem.GetNumAvailRAPages();
}

}  // namespace kivo::fs::java
