#include "pkg/services/live/hub/site.h"

#include <set>

#include "pkg/services/live/hub/protocol.h"
#include "pkg/services/live/hub/session.h"

namespace lumeris::hub {
namespace {

constexpr std::string_view MetricsPrefix = "zephrin_live_";

}  // namespace

Site::Site(Node::Options given)
    : MessagesSent(given.Metrics.WithPrefix(MetricsPrefix)
                       .Add<prom::Counter>({.Name = "messages_sent_total", .Help = "messages sent to live clients"})),
      SlowClients(given.Metrics.WithPrefix(MetricsPrefix)
                      .Add<prom::Counter>({.Name = "slow_clients_total",
                                           .Help = "live clients sent away because they read too slowly"})),
      options(std::move(given)),
      clientsGauge(options.Metrics.WithPrefix(MetricsPrefix)
                       .AddCallbackGauge({.Name = "clients", .Help = "connected live clients"},
                                         [this] {
                                           const std::shared_lock lock(mutex);
                                           return static_cast<double>(sessions.size());
                                         })),
      subscriptionsGauge(options.Metrics.WithPrefix(MetricsPrefix)
                             .AddCallbackGauge({.Name = "subscriptions", .Help = "subscriptions of live clients"},
                                               [this] { return static_cast<double>(subscriptions); })) {}

Site::~Site() {
  options.Metrics.Unregister(clientsGauge);
  options.Metrics.Unregister(subscriptionsGauge);
}

int64_t Site::Enter(const std::shared_ptr<Session>& session) {
  const std::lock_guard lock(mutex);
  if (isClosed) {
    return 0;
  }
  sessions.insert(session);
  return static_cast<int64_t>(sessions.size());
}

void Site::Forget(const std::shared_ptr<Session>& session) {
  const std::lock_guard lock(mutex);
  sessions.erase(session);
}

void Site::SendEverybodyAway(const Goodbye& goodbye) {
  std::unordered_set<std::shared_ptr<Session>> leaving;
  {
    const std::lock_guard lock(mutex);
    isClosed = true;
    leaving = sessions;
  }
  for (const std::shared_ptr<Session>& session : leaving) {
    session->End(goodbye);
  }
  jobs.Wait().Ignore();
}

bool Site::StartTask(std::move_only_function<void()> job) {
  return jobs.Start([job = std::move(job)](const Context&) mutable -> Result<> {
    job();
    return {};
  });
}

std::shared_ptr<Subscription> Site::Subscribe(std::shared_ptr<Session> session, const std::string& name) {
  const std::lock_guard lock(mutex);
  std::shared_ptr<Channel>& channel = channels[name];
  if (!channel) {
    channel = std::make_shared<Channel>(name);
  }
  auto subscription = std::make_shared<Subscription>(std::move(session), channel);
  channel->Add(subscription);
  ++subscriptions;
  return subscription;
}

void Site::Unsubscribe(const Subscription& subscription) {
  const std::lock_guard lock(mutex);
  --subscriptions;
  if (subscription.Channel->Remove(subscription) == 0) {
    channels.erase(subscription.Channel->Name());
  }
}

std::shared_ptr<Channel> Site::Find(const std::string& name) const {
  const std::shared_lock lock(mutex);
  const auto found = channels.find(name);
  return found != channels.end() ? found->second : nullptr;
}

void Site::Deliver(const std::string& name, const Message& message) {
  if (const std::shared_ptr<Channel> channel = Find(name)) {
    const size_t count = channel->Deliver(std::make_shared<const Delivery>(
        Delivery{.Frame = MessageFrame(name, message.Data), .Revision = message.Revision}));
    MessagesSent.Add(static_cast<double>(count));
  }
}

Statistics Site::Count() const {
  const std::shared_lock lock(mutex);
  std::set<std::string_view> users;
  for (const std::shared_ptr<Session>& session : sessions) {
    users.insert(session->Client().UserID);
  }
  return {.Clients = static_cast<int64_t>(sessions.size()),
          .Users = static_cast<int64_t>(users.size()),
          .Channels = static_cast<int64_t>(channels.size()),
          .Nodes = 1};
}

}  // namespace lumeris::hub
