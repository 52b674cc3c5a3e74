// Damages replies on their way, as a broken or hostile server would send them: fields are missing,
// repeated or out of any range, statuses make no sense, bulk data has another size.
//
//   cluster.Inject(Procedures::kAny, Procedures::kAny, damage.fault(), Procedures::kAlways);
#pragma once

#include <mutex>
#include <random>
#include <string>

#include "testing/procedures.h"

namespace kivo::fs::standin {

class Damage {
 public:
  explicit Damage(uint32_t seed) : random_(seed) {}

  // Of so many replies one is damaged; 0 for none. With `same` all replies of a procedure suffer
  // alike until the next call, so that whoever waits for a better one has to give up.
  void Set(int oneIn, bool same);

  Fault fault() {
    return {0, [this](Call& call) { Apply(&call); }};
  }

 private:
  using Random = std::minstd_rand;

  void Apply(Call* call);

  std::mutex mutex_;  // guards what follows
  Random random_;
  int oneIn_ = 0;
  uint32_t same_ = 0;
  std::string other_;  // the message of an earlier reply
};

}  // namespace kivo::fs::standin
