// The clients, files and their like that Java holds. The handle of a client is its address, any
// other a number that never comes again: a program that uses it after the close meets nobody else.
// Those of clients and tables are given back as often as they were given out. A file keeps its
// client.
#pragma once

#include <jni.h>

#include <shared_mutex>
#include <unordered_map>

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/common/guid.h"
#include "fs/common/read_mostly_mutex.h"

namespace kivo::fs::java {

// All of one kind. A handle that is not held gives an empty one.
template <class Held>
class Holds {
 public:
  // Never destroyed: Java's threads run while the process ends.
  static Holds& Get() {
    static auto* holds = new Holds;
    return *holds;
  }

  jlong Add(Held held, jlong handle = UniqueNumber()) {
    std::lock_guard lock(mutex_);
    held_.emplace(handle, std::move(held));
    return handle;
  }

  // A copy, which outlasts a close by another thread.
  Held Find(jlong handle) {
    if (IsForkedChild()) return Held();
    std::shared_lock lock(mutex_);
    const auto found = held_.find(handle);
    return found != held_.end() ? found->second : Held();
  }

  // Letting go may wait for servers, so the caller does it.
  Held Take(jlong handle) {
    std::lock_guard lock(mutex_);
    auto node = held_.extract(handle);
    return node ? std::move(node.mapped()) : Held();
  }

 private:
  ReadMostlyMutex mutex_;  // guards held_
  std::unordered_multimap<jlong, Held> held_;
};

jlong HoldClient(ClientLease client);
// A handle that is not held is ignored.
void ReleaseClient(jlong clntPtr);
// Also gives one that Java has closed, for as long as others keep it; empty once it has ended.
ClientLease FindClient(jlong clntPtr);

struct HeldFile {
  ClientLease client;
  InodeRef inode;  // ends first
  std::shared_ptr<Refusals> refusals = {};
};
// Each open of a file has a handle of its own.
jlong HoldFile(ClientLease client, InodeRef file, jlong handle = UniqueNumber());
// All opens of a table have the same, and one that is closed may still be used under it.
jlong HoldTable(ClientLease client, InodeRef table);
// Empty for a handle that is not held.
HeldFile ReleaseFile(jlong filePtr);
HeldFile FindFile(jlong filePtr);

inline jlong HandleOfTable(const Inode& table) { return table.number_; }

}  // namespace kivo::fs::java
