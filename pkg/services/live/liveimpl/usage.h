#pragma once

#include <mutex>

#include "pkg/infra/usagestats/usagestats.h"

// clang-format off
namespace lumeris {
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::live {

/// How many use live messaging, by samples over a reporting period. Safe to use from any thread.
class UsageStats {
 public:
  struct Sample {
    int64_t Clients = 0;
    int64_t Users = 0;
    int64_t Channels = 0;
    int64_t Nodes = 0;
  };

  explicit UsageStats(const setting::Cfg& cfg) : cfg(cfg) {}

  void Add(const Sample& sample);
  usagestats::Figures Collect() const;
  void Reset();

 private:
  const setting::Cfg& cfg;
  mutable std::mutex mutex;
  int64_t count = 0;
  Sample most;
  Sample sum;
};

}  // namespace lumeris::live
