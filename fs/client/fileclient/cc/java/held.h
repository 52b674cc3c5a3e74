// The clients and files that Java holds. A handle is the address of a KivClient or of an Inode, and
// is given back as often as it was given out. A file keeps its client.
#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"

namespace kivo::fs::java {

jlong HoldClient(ClientLease client);
// A handle that is not held is ignored.
void ReleaseClient(jlong clntPtr);

struct HeldFile {
  ClientLease client;
  InodeRef inode;  // ends first
};
jlong HoldFile(HeldFile file);
// Empty for a handle that is not held.
HeldFile ReleaseFile(jlong filePtr);

inline jlong HandleOf(const Inode& inode) { return reinterpret_cast<jlong>(&inode); }
inline Inode* InodeOf(jlong filePtr) { return reinterpret_cast<Inode*>(filePtr); }

}  // namespace kivo::fs::java
