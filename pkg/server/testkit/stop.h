#pragma once

#include <atomic>

#include "base/tasks/group.h"
#include "pkg/server/server.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::testkit {

/// Asks the server to stop, and moves its clock until it has. Returns how far.
inline Duration Stop(Console& console) {
  std::atomic<bool> stopped = false;
  tasks::Group stopping;
  stopping.Start([&](const Context& ctx) {
    Result<> outcome = console.Services().Server->Shutdown(ctx, "test");
    stopped = true;
    return outcome;
  });
  Duration passed{};
  while (!stopped) {
    console.Clock.Advance(1s);
    passed += 1s;
  }
  EXPECT_OK(stopping.Wait());
  return passed;
}

}  // namespace lumeris::testkit
