#include "pkg/bus/busimpl/in_proc_bus.h"

#include "base/text/strings.h"
#include "pkg/infra/tracing/tracing.h"

namespace lumeris::bus {

std::unique_ptr<InProcBus> ProvideBus(tracing::Tracer& tracer) {
  return std::make_unique<InProcBus>(tracer);
}

void InProcBus::AddHandler(const records::Type& type, HandlerFunc handler) {
  listeners[&type].push_back(std::move(handler));
}

Result<> InProcBus::Deliver(const Context& ctx, records::ConstRef event) {
  if (const auto found = listeners.find(event.type); found != listeners.end()) {
    for (const HandlerFunc& listener : found->second) {
      TRY(listener(ctx, event));
    }
  }
  const auto span = tracer.Start(ctx, text::Concat("bus - ", event.type->name));
  span->SetAttributes("msg", std::string(event.type->name));
  return {};
}

}  // namespace lumeris::bus
