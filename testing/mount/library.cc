#include "testing/mount/library.h"

#include <future>
#include <map>
#include <mutex>
#include <utility>

namespace kivo::mount {
namespace {

std::mutex g_mutex;  // guards the map, and is held while a user is looked up
std::map<std::pair<uid_t, gid_t>, void*> g_creds;

}  // namespace

int Become(uid_t uid, gid_t gid, User* user) {
  *user = {};
  if (fusePopulateUserInfo(g_fs, uid, gid, 0) != 0) return errno;
  if (!g_callbacks) return 0;

  std::lock_guard lock(g_mutex);
  void*& creds = g_creds[{uid, gid}];
  if (!creds) {
    FuseCreds who = {uid, gid, 0};
    auto* result = new std::promise<int>;  // the callback's, which may outlast the wait
    std::future<int> told = result->get_future();
    const auto done = [](void* arg, int err) {
      const std::unique_ptr<std::promise<int>> result(static_cast<std::promise<int>*>(arg));
      result->set_value(err == -1 ? errno : err);
    };
    get_client_creds(g_fs, &who, &creds, done, result, nullptr);
    if (int err = told.get()) return err;
  }
  user->creds = creds;
  return 0;
}

void ForgetUsers() {
  std::lock_guard lock(g_mutex);
  for (const auto& [who, creds] : std::exchange(g_creds, {})) clear_client_creds(g_fs, creds);
}

}  // namespace kivo::mount
