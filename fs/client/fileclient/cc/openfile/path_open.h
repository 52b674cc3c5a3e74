// Opens files by path.
#pragma once

#include <cerrno>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/openfile/inodeplus.h"

namespace kivo::fs {

struct Located;

struct CreateOptions {
  int mode = 0644;
  uint64_t chunkSize = 0;               // 0: the server's choice
  bool keepContents = false;            // of a file that is there already
  uint64_t* nameSizeInBytes = nullptr;  // receives the size of the container that holds the name
};

// An existing regular file. The rights are those of the type: EACCES without them.
[[nodiscard]] int open(const ClientLease& client, const std::string& path, hdfsStreamType type,
                       std::unique_ptr<InodePlus>* file);
// The same, but the file is made if it isn't there, and is empty then, with the directories above.
[[nodiscard]] int create(const ClientLease& client, const std::string& path, hdfsStreamType type,
                         const CreateOptions& options, std::unique_ptr<InodePlus>* file);

// ---- Their steps

// Makes or opens a file, and does so again if one that was there is removed before it is opened:
// then it can be made. `attempt` sets its argument when it finds the file there.
template <class Attempt>
[[nodiscard]] int AgainIfRemoved(Attempt attempt) {
  constexpr int kRounds = 3;  // a symbolic link to nothing is always there
  for (int round = 1;; ++round) {
    bool isThere = false;
    const int err = attempt(&isThere);
    const bool isRemoved = isThere && (err == ENOENT || err == ESTALE);
    if (!isRemoved || round == kRounds) return err;
  }
}

// Opens a regular file, if the user has these AccessBits.
[[nodiscard]] int OpenWithRights(const Located& found, int accessBits, InodeRef* inode);
// Finds the directory of a path, makes it if need be, and has `make` put the last name into it.
[[nodiscard]] int MakeInParent(const ClientLease& client, const std::string& path,
                               const KivClntFileAttr& wanted, Located* parent,
                               const std::function<int(const std::string& leaf)>& make);

}  // namespace kivo::fs
