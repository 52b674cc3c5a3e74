#include "fs/client/fileclient/cc/java/held.h"

#include <mutex>
#include <unordered_map>

namespace kivo::fs::java {
namespace {

template <class Held>
class Holds {
 public:
  // Never destroyed: Java's threads run while the process ends.
  static Holds& Get() {
    static auto* holds = new Holds;
    return *holds;
  }

  jlong Add(jlong handle, Held held) {
    std::lock_guard lock(mutex_);
    held_.emplace(handle, std::move(held));
    return handle;
  }

  // Letting go may wait for servers, so the caller does it.
  Held Take(jlong handle) {
    std::lock_guard lock(mutex_);
    auto node = held_.extract(handle);
    return node ? std::move(node.mapped()) : Held();
  }

 private:
  std::mutex mutex_;  // guards held_
  std::unordered_multimap<jlong, Held> held_;
};

}  // namespace

jlong HoldClient(ClientLease client) {
  const auto handle = reinterpret_cast<jlong>(client.get());
  return Holds<ClientLease>::Get().Add(handle, std::move(client));
}

void ReleaseClient(jlong clntPtr) { Holds<ClientLease>::Get().Take(clntPtr); }

jlong HoldFile(HeldFile file) {
  const jlong handle = HandleOf(*file.inode);
  return Holds<HeldFile>::Get().Add(handle, std::move(file));
}

HeldFile ReleaseFile(jlong filePtr) { return Holds<HeldFile>::Get().Take(filePtr); }

}  // namespace kivo::fs::java
