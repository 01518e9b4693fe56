#pragma once

#include <map>
#include <memory>
#include <vector>

#include "pkg/bus/bus.h"

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::bus {

/// The bus within one process. It records a span for each event that no listener failed on.
class InProcBus final : public Bus {
 public:
  explicit InProcBus(tracing::Tracer& tracer) : tracer(tracer) {}

 private:
  void AddHandler(const records::Type& type, HandlerFunc handler) override;
  Result<> Deliver(const Context& ctx, records::ConstRef event) override;

  std::map<const records::Type*, std::vector<HandlerFunc>> listeners;
  tracing::Tracer& tracer;
};

std::unique_ptr<InProcBus> ProvideBus(tracing::Tracer& tracer);

}  // namespace lumeris::bus
