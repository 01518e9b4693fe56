#pragma once

#include "pkg/registry/registry.h"

namespace lumeris::registry {

/// How long the server runs. For work that a request has begun and that is finished even when its client leaves.
class Lifetime final : public BackgroundService {
 public:
  /// Ends when the server is asked to stop.
  const Context& GetContext() const { return scope; }

  Result<> Run(const Context& ctx) override {
    stop = ctx.OnDone([this] { scope.Cancel(); });
    return {};
  }

 private:
  const CancelScope scope = Context().WithCancel();
  Subscription stop;
};

}  // namespace lumeris::registry
