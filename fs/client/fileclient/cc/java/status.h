// The attributes of files as Java objects. Each of these gives null after a failure.
#pragma once

#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/java/classes.h"

namespace kivo::fs {
class Inode;
class KivClient;
}  // namespace kivo::fs

namespace kivo::fs::java {

// The object has the handle of the open file, under which the caller has to hold it.
InodeAttributes createInodeAttr(Env& env, const Inode& inode, jlong handle);
// Brings one up to date, and returns the size of the file.
uint64_t GetInodeAttrFieldIDs(Env& env, InodeAttributes iattr, const Inode& inode, jlong handle);

// Makes the objects of one call. Strings that entries have in common are made once.
class StatusMaker {
 public:
  // Without an authority the client's counts. With `needSlashKivo` paths name their cluster.
  StatusMaker(Env& env, const KivClient& client, const std::string& authority, bool needSlashKivo);

  // `sympath` is the target of a link, or null.
  JNIFileStatus createJNIFileStatus(const std::string& path, const KivClntFileAttr& attr,
                                    const std::string* sympath);
  JNIFileStatus createJNIFileStatusLite(const std::string& path, const KivClntFileAttr& attr);

 private:
  template <class Key>
  using Strings = std::unordered_map<Key, jni::Global<jstring>>;

  template <class Key, class Name>
  jstring Shared(Strings<Key>* strings, Key key, Name name);
  jstring Literal(const char* text);

  Env& env_;
  const std::string prefix_;
  jstring authority_ = nullptr;
  Strings<uint32_t> owners_, groups_;
  Strings<const char*> literals_;
};

}  // namespace kivo::fs::java
