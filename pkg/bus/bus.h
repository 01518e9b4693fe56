#pragma once

#include <functional>
#include <utility>

#include "base/context/context.h"
#include "base/records/records.h"

namespace lumeris::bus {

/// Lets a service announce that something happened without knowing who cares. An event is any described record (see
/// pkg/events); publishers and listeners meet by its type.
///
///   bus.AddEventListener<events::OrgCreated>([this](const Context& ctx, const events::OrgCreated& event) { ... });
///   TRY(bus.Publish(ctx, events::OrgCreated{.Timestamp = now, .Id = org.Id, .Name = org.Name}));
///
/// Listeners are added while the services are constructed, on one thread, and are never removed. After that any thread
/// may publish, so a listener must be safe to run beside itself.
class Bus {
 public:
  using HandlerFunc = std::function<Result<>(const Context&, records::ConstRef)>;

  virtual ~Bus() = default;

  template <class Event>
  void AddEventListener(std::function<Result<>(const Context&, const Event&)> handler) {
    AddHandler(records::TypeOf<Event>(), [handler = std::move(handler)](const Context& ctx, records::ConstRef event) {
      return handler(ctx, *static_cast<const Event*>(event.value));
    });
  }

  /// Calls the event's listeners in the caller's task, in the order in which they were added. The first one that fails
  /// keeps the others from running, and its error is the result.
  template <class Event>
  Result<> Publish(const Context& ctx, const Event& event) {
    return Deliver(ctx, records::ConstRef::To(event));
  }

  /// For an event whose type is known only at run time.
  Result<> Publish(const Context& ctx, records::ConstRef event) { return Deliver(ctx, event); }
  Result<> Publish(const Context& ctx, records::Ref event) { return Deliver(ctx, event); }

 protected:
  virtual void AddHandler(const records::Type& type, HandlerFunc handler) = 0;
  virtual Result<> Deliver(const Context& ctx, records::ConstRef event) = 0;
};

}  // namespace lumeris::bus
