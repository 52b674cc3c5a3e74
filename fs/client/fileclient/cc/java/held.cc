/*
 * Turns Java's handles into clients and files, using a Holds table for each kind and a map of weak
 * pointers to clients. HoldClient enters a client in the map and then in its table. ReleaseClient
 * takes one hold from the table and leaves the map alone, so FindClient can still reach a client
 * that something else keeps alive.
 */
#include "fs/client/fileclient/cc/java/held.h"

#include "fs/client/fileclient/cc/client/kivclient.h"

namespace kivo::fs::java {
namespace {

// The clients that Java was ever given.
struct KnownClients {
  ReadMostlyMutex mutex;  // guards the map
  std::unordered_map<jlong, std::weak_ptr<KivClient>> byHandle;
};
auto& g_known = *new KnownClients;

}  // namespace

jlong HoldClient(ClientLease client) {
  const auto handle = reinterpret_cast<jlong>(client.get());
  if (std::lock_guard lock(g_known.mutex); true) {
    // Replaces the entry of an ended client that had the same address.
    g_known.byHandle[handle] = client->weak_from_this();
  }
  return Holds<ClientLease>::Get().Add(std::move(client), handle);
}

ClientLease FindClient(jlong clntPtr) {
  if (IsForkedChild()) return {};
  std::shared_lock lock(g_known.mutex);
  const auto found = g_known.byHandle.find(clntPtr);
  return found == g_known.byHandle.end() ? ClientLease() : ClientLease(found->second.lock());
}

void ReleaseClient(jlong clntPtr) { Holds<ClientLease>::Get().Take(clntPtr); }

jlong HoldFile(ClientLease client, InodeRef file, jlong handle) {
  return Holds<HeldFile>::Get().Add(
      {std::move(client), std::move(file), std::make_shared<Refusals>()}, handle);
}

jlong HoldTable(ClientLease client, InodeRef table) {
  const jlong handle = HandleOfTable(*table);
  // The refusals stay null here.
  return Holds<HeldFile>::Get().Add({std::move(client), std::move(table)}, handle);
}

HeldFile ReleaseFile(jlong filePtr) { return Holds<HeldFile>::Get().Take(filePtr); }
HeldFile FindFile(jlong filePtr) { return Holds<HeldFile>::Get().Find(filePtr); }

}  // namespace kivo::fs::java
