#include "fs/client/fileclient/cc/java/held.h"

namespace kivo::fs::java {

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
HeldFile FindFile(jlong filePtr) { return Holds<HeldFile>::Get().Find(filePtr); }

}  // namespace kivo::fs::java
