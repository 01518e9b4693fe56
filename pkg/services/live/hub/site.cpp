/*
 * Keeps the sessions and channels of one server and brings notices to them. A channel exists from
 * its first subscriber to its last, and is followed in the cluster for just as long. Publish hands
 * a notice to the cluster, or straight to Deliver when there is none; Deliver builds the frames
 * once for all subscribers. The mutex guards the sessions, the channels and isClosed, and is
 * released before any session is called.
 */
#include "pkg/services/live/hub/site.h"

#include <set>

#include "base/text/strings.h"
#include "pkg/services/live/hub/protocol.h"
#include "pkg/services/live/hub/session.h"

namespace lumeris::hub {
namespace {

constexpr std::string_view MetricsPrefix = "zephrin_live_";

}  // namespace

// The two counters are declared before `options`, so they use `given` while it is still whole; the
// gauges come after the move and use `options`. Their callbacks may run as soon as they are
// registered, so the members that they read must be declared before them.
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
  // The callbacks refer to this site, so they have to go before its members do.
  options.Metrics.Unregister(clientsGauge);
  options.Metrics.Unregister(subscriptionsGauge);
}

Result<> Site::Join(const std::string& redisAddress) {
  // Other methods read this pointer without a lock, so join before the first client enters.
  cluster = TRY(hub::Cluster::Join(*this, redisAddress));
  return {};
}

int64_t Site::Enter(const std::shared_ptr<Session>& session) {
  const std::lock_guard lock(mutex);
  // DisconnectAll closes the site and copies the sessions under the same lock. A session is thus
  // either in that copy or gets 0 here.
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

void Site::DisconnectAll(const CloseReason& reason) {
  std::unordered_set<std::shared_ptr<Session>> leaving;
  {
    const std::lock_guard lock(mutex);
    isClosed = true;
    // A copy, since End leads to Unsubscribe and Forget, which lock the mutex and change the set.
    leaving = sessions;
  }
  if (cluster) {
    cluster->Unregister();
  }
  for (const std::shared_ptr<Session>& session : leaving) {
    session->End(reason);
  }
  jobs.Wait().Ignore();
  if (cluster) {
    cluster->StopReceiving();
    // Until receiving stopped, deliveries could still start jobs, such as sending away a slow
    // client, so these are waited for too.
    jobs.Wait().Ignore();
  }
}

bool Site::StartTask(std::move_only_function<void()> job) {
  // The group hears of success whatever the job did; a job has to report its own failures, as
  // Session::Begin does.
  return jobs.Start([job = std::move(job)](const Context&) mutable -> Result<> {
    job();
    return {};
  });
}

std::shared_ptr<Subscription> Site::Subscribe(std::shared_ptr<Session> session, const std::string& name) {
  const std::lock_guard lock(mutex);
  // Refers to the slot in the map, which is new and null for the first subscriber. Following
  // happens under the lock, so it can't mix with an Unsubscribe that gives up the same channel.
  std::shared_ptr<Channel>& channel = channels[name];
  if (!channel) {
    channel = std::make_shared<Channel>(name, cluster ? cluster->Follow(name) : nullptr);
  }
  auto subscription = std::make_shared<Subscription>(std::move(session), channel);
  channel->Add(subscription);
  ++subscriptions;
  return subscription;
}

void Site::Unsubscribe(const Subscription& subscription) {
  const std::lock_guard lock(mutex);
  --subscriptions;
  // Remove tells how many are left. The subscription still holds the channel after the erase, so
  // its name stays valid for Unfollow.
  if (subscription.Channel->Remove(subscription) == 0) {
    channels.erase(subscription.Channel->Name());
    if (cluster) {
      cluster->Unfollow(subscription.Channel->Name());
    }
  }
}

std::shared_ptr<Channel> Site::Find(const std::string& name) const {
  const std::shared_lock lock(mutex);
  const auto found = channels.find(name);
  return found != channels.end() ? found->second : nullptr;
}

void Site::Deliver(const std::string& name, const Notice& notice) {
  // Find releases the mutex before anything is delivered. Sessions lock their own mutex in Take,
  // and Session::Subscribe locks that one before the site's, so holding the site's here could
  // deadlock.
  const std::shared_ptr<Channel> channel = Find(name);
  if (!channel) {
    return;
  }
  const Message& message = notice.Message;
  Delivery delivery{.Revision = message.Revision};
  if (notice.Event != "message") {
    delivery.Frame = PresenceFrame(notice.Event, name, notice.Client, notice.User);
    delivery.Subject = notice.Client;
  } else if (message.Schema.empty()) {
    delivery.Frame = MessageFrame(name, message.Data);
  } else {
    delivery.Schema = SchemaMark(message.Schema);
    delivery.ShorterFrame = MessageFrame(name, message.Data);
    // Joins two objects as text: `{"schema":1}` and `{"data":2}` become `{"schema":1,"data":2}`.
    // Both need at least one member for that.
    delivery.Frame = MessageFrame(
        name, text::Concat(text::TrimSuffix(message.Schema, "}"), ",", text::TrimPrefix(message.Data, "{")));
  }
  const size_t count = channel->Deliver(std::make_shared<const Delivery>(std::move(delivery)));
  // Joins and leaves aren't counted as messages.
  if (notice.Event == "message") {
    MessagesSent.Add(static_cast<double>(count));
  }
}

Result<> Site::Publish(const std::string& channel, const Notice& notice) {
  if (cluster) {
    return cluster->Publish(channel, notice);
  }
  Deliver(channel, notice);
  return {};
}

Statistics Site::Count() const {
  // Asked before locking, so that nobody waits for the cluster with the mutex held. If it fails,
  // the number of nodes is 0.
  const auto nodes = cluster ? static_cast<int64_t>(cluster->LiveNodes().Or({}).size()) : 1;
  const std::shared_lock lock(mutex);
  // The views point into the sessions, which the lock keeps in the set. Three sessions of two
  // users count as 3 clients and 2 users.
  std::set<std::string_view> users;
  for (const std::shared_ptr<Session>& session : sessions) {
    users.insert(session->Client().UserID);
  }
  return {.Clients = static_cast<int64_t>(sessions.size()),
          .Users = static_cast<int64_t>(users.size()),
          .Channels = static_cast<int64_t>(channels.size()),
          .Nodes = nodes};
}

}  // namespace lumeris::hub
