/*
 * Carries one client's connection from the greeting to the end. Requests are read in order, and
 * those for the gatekeeper go on in tasks of the site. A subscription starts as Asking, while Take
 * holds deliveries back, and becomes Active once Activate has sent the answer and what was held;
 * Drop makes it Over from either state. The mutex guards the map of subscriptions, the flags
 * isKnown and hasLeft, and the change to Active. It may be held when the site's mutex is taken, so
 * the site must not call into a session while holding its own.
 */
#include "pkg/services/live/hub/session.h"

#include "base/crypto/random.h"
#include "base/errors/guard.h"
#include "base/logging/logger.h"
#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/hub/site.h"

namespace lumeris::hub {
namespace {

constexpr size_t MaxSubscriptions = 128;
// In bytes. A longer name is refused as a bad request.
constexpr size_t MaxChannelLength = 255;
/// The requests of one client that are decided at once.
constexpr int MaxRunning = 12;
/// A client who has more than this still to read when something else comes is too slow. The same limit holds for what a
/// subscription holds back.
constexpr size_t MaxBacklog = 1 << 20;

/// For a Redis that doesn't confirm a subscription.
constexpr Duration CompletionTimeout = 1s;

constexpr uint16_t CloseAbnormal = 1006;  ///< Stands for an end without a closing message.

const ClientError BadRequest{.Code = 107, .Message = "bad request"};

/// After about an hour a client has to show anew who he is. The jitter keeps a restarted server from getting them all
/// back at once.
Instant ExpiryFrom(Instant now) {
  // Gives 55 minutes at least, and 64 minutes and 59 seconds at most.
  return now + 55min + std::chrono::seconds(crypto::RandomBelow(600));
}

}  // namespace

// Members are set in the order in which the class declares them. The client's context comes from
// `scope` and `expiry` counts from `client.Since`, so these three must keep their order there.
Session::Session(Site& site, http::Surrendered taken, const Context& ctx, std::string userID, Gatekeeper& gatekeeper)
    : RestingConnection(std::move(taken), {}, site.Clock()),
      site(site),
      gatekeeper(gatekeeper),
      scope(ctx.WithCancel()),
      client{
          .ID = crypto::NewShortId(), .UserID = std::move(userID), .Context = scope, .Since = site.Clock().Monotonic()},
      expiry(ExpiryFrom(client.Since)) {}

void Session::Open(int64_t clients) {
  Post(WelcomeFrame(client.ID));
  const std::optional<CloseReason> refused = clients > 0
                                                 ? gatekeeper.OnConnect(client, clients)
                                                 : CloseReason{.Code = 3001, .Reason = "shutdown", .Reconnect = true};
  if (refused) {
    // isKnown is still false, so Leave doesn't report a refused client to OnDisconnect.
    End(*refused);
    return;
  }
  const std::lock_guard lock(mutex);
  isKnown = true;
}

void Session::End(const CloseReason& reason) {
  if (Leave(reason)) {
    // Leave has run by now, so an OnEnd that follows the closing finds nothing left to do.
    Close(reason.Code, reason.Reason, GoodbyeFrame(reason));
  }
}

void Session::OnEnd(const Error& reason) {
  // The connection is over, so this only cleans up and sends no goodbye.
  const auto* closed = reason.As<websocket::CloseError>();
  Leave(closed != nullptr ? CloseReason{.Code = closed->Code, .Reason = closed->Reason}
                          : CloseReason{.Code = CloseAbnormal, .Reason = std::string(reason.Text())});
}

void Session::OnPing() {
  if (site.Clock().Monotonic() >= expiry) {
    End({.Code = 3003, .Reason = "sign in again", .Reconnect = true});
  }
}

bool Session::IsBusy() const {
  return running >= MaxRunning;
}

void Session::OnMessage(websocket::Message message) {
  Result<Request> request = ParseRequest(message.Data);
  // A binary message ends the session even if its JSON can be read.
  if (!request || message.Opcode != websocket::Opcode::Text) {
    End({.Code = 3503, .Reason = "bad message"});
    return;
  }
  HandleRequest(*std::move(request));
}

void Session::HandleRequest(Request request) {
  // Only the requests about a channel look at this; a call or a ping needs none.
  const bool hasChannel = !request.Channel.empty() && request.Channel.size() <= MaxChannelLength;
  if (request.Do == "ping") {
    Send(AnswerFrame(request.ID, {}));
  } else if (request.Do == "call") {
    Begin(std::move(request), [this](Request& call) {
      const Result<MethodAnswer> answer = gatekeeper.OnMethodCall(client, call.Method, std::move(call.Data.Text));
      answer ? Send(AnswerFrame(call.ID, answer->Data), answer->Share) : Refuse(call, answer.Err());
    });
  } else if (request.Do == "publish" && hasChannel) {
    Begin(std::move(request), [this](Request& publication) {
      const Result<> published = gatekeeper.OnPublish(client, publication.Channel, std::move(publication.Data.Text));
      published ? Send(AnswerFrame(publication.ID, {})) : Refuse(publication, published.Err());
    });
  } else if (request.Do == "subscribe" && hasChannel) {
    Subscribe(std::move(request));
  } else if (request.Do == "unsubscribe" && hasChannel) {
    Unsubscribe(request);
  } else {
    Refuse(request, errors::Of(BadRequest));
  }
}

// The task keeps the session alive through `self`, so the work may use a plain `this`. It gets a
// copy of the request, because the one here is still needed for the refusal when no task starts.
bool Session::Begin(Request request, std::move_only_function<void(Request&)> work) {
  // Counted before the start, or a quick task could count down first.
  ++running;
  const bool started = site.StartTask([self = Self(), request, work = std::move(work)]() mutable {
    if (const Result<> outcome = errors::Guard([&] { work(request); }); !outcome) {
      // The work may have moved the data out of the request by now. Refuse needs only what is
      // left: the id, `do` and the channel.
      self->Refuse(request, outcome.Err());
    }
    // The step from 12 to 11 is the one that ends IsBusy, so only the task that makes it wakes the
    // connection.
    if (self->running-- == MaxRunning) {
      self->Wake();
    }
  });
  if (!started) {
    --running;
    Refuse(request, errors::Of(InternalError()));
  }
  return started;
}

void Session::Subscribe(Request request) {
  std::shared_ptr<Subscription> subscription;
  {
    const std::lock_guard lock(mutex);
    if (subscriptions.contains(request.Channel)) {
      Refuse(request, errors::Of(ClientError{.Code = 409, .Message = "already subscribed"}));
      return;
    }
    if (subscriptions.size() >= MaxSubscriptions) {
      Refuse(request, errors::Of(ClientError{.Code = 429, .Message = "too many subscriptions"}));
      return;
    }
    // Leave has already collected the subscriptions that it drops. One added now would stay behind
    // with the site.
    if (hasLeft) {
      return;
    }
    // Comes before the gatekeeper is asked, so that what is published meanwhile reaches Take and
    // is held back, not lost.
    subscription = site.Subscribe(Self(), request.Channel);
    // The key is a view of the channel's own name, which lives as long as the subscription. A view
    // of the request's name would dangle.
    subscriptions.emplace(subscription->Channel->Name(), subscription);
  }
  if (!Begin(std::move(request), [this, subscription](Request& asked) { Decide(subscription, asked); })) {
    // Begin has sent the refusal already; only the subscription has to go.
    Drop(subscription);
  }
}

// The client may get this answer before the one to his subscription, which then doesn't begin any more.
void Session::Unsubscribe(const Request& request) {
  std::shared_ptr<Subscription> subscription;
  {
    // Takes a copy and lets go of the lock, since Drop locks the same mutex. A channel without a
    // subscription gets the same answer.
    const std::lock_guard lock(mutex);
    if (const auto found = subscriptions.find(request.Channel); found != subscriptions.end()) {
      subscription = found->second;
    }
  }
  if (subscription) {
    Drop(subscription);
  }
  Send(AnswerFrame(request.ID, {}));
}

void Session::Decide(const std::shared_ptr<Subscription>& subscription, Request& request) {
  if (const tasks::Signal* complete = subscription->Channel->Complete()) {
    // Running out of time is no failure here: the gatekeeper is asked all the same.
    complete->Wait(client.Context.WithTimeout(CompletionTimeout)).Ignore();
  }
  live::SubscribeReply reply;
  bool isActive = false;
  const Result<> decided = errors::Guard([&]() -> Result<> {
    reply = TRY(gatekeeper.OnSubscribe(client, request.Channel, std::move(request.Data.Text)));
    if (reply.Presence) {
      CountPresent(*subscription, 1);
    }
    const Result<bool> activated = Activate(*subscription, reply, request.ID);
    isActive = activated.Or(false);
    // Drop counts down only what was Active. A subscription that failed or ended before that is
    // taken back here, so the count stays even.
    if (reply.Presence && !isActive) {
      CountPresent(*subscription, -1);
    }
    return activated.Status();
  });
  if (!decided) {
    Drop(subscription);
    Refuse(request, decided.Err());
    return;
  }
  if (isActive && reply.JoinLeave) {
    // Called without the lock, because publishing can lead back into Take, which may lock it.
    Announce("join", *subscription);
    std::unique_lock lock(mutex);
    subscription->IsAnnounced = true;
    // If Drop ran during the join, it saw IsAnnounced as false and told nobody, so the leave is
    // sent here. If it runs later, it sees true and sends the leave itself. Either way one leave
    // follows the join.
    if (subscription->State == Subscription::Phase::Over) {
      lock.unlock();
      Announce("leave", *subscription);
    }
  }
}

/// The client gets the answer first, then all that was published since the gatekeeper was asked. Fails when that was
/// too much to hold back. False when the subscription has ended meanwhile.
Result<bool> Session::Activate(Subscription& subscription, const live::SubscribeReply& reply, int64_t requestID) {
  const std::lock_guard lock(mutex);
  // Take adds to the size even when it no longer keeps the delivery, so a size over the limit
  // means that some are missing.
  if (subscription.HeldSize > MaxBacklog) {
    return errors::Of(InternalError());
  }
  subscription.Presence = reply.Presence;  // Before the answer: a client who has it is counted.
  Send(AnswerFrame(requestID, reply.Data));
  if (subscription.State == Subscription::Phase::Over) {
    return false;
  }
  subscription.JoinLeave = reply.JoinLeave;
  // A first message with the schema of the reply can then go out in its shorter form.
  subscription.Schema = SchemaMark(reply.Schema);
  for (const std::shared_ptr<const Delivery>& held : std::exchange(subscription.Held, {})) {
    // The reply covers everything up to its revision. If that is 7, held deliveries of 6 and 7 are
    // skipped and 8 goes out, as does one without a revision, which has 0.
    if (held->Revision == 0 || held->Revision > reply.Revision) {
      Pass(subscription, *held);
    }
  }
  // Has to come last: Take reads the state without the lock, so a new delivery could otherwise
  // overtake the held ones.
  subscription.State = Subscription::Phase::Active;
  return true;
}

void Session::Take(Subscription& subscription, const std::shared_ptr<const Delivery>& delivery) {
  // An active subscription needs no lock. Otherwise the state is read again under it, as Activate
  // may have finished in between. When it is Over, Pass discards the delivery.
  if (subscription.State != Subscription::Phase::Active) {
    const std::lock_guard lock(mutex);
    if (subscription.State == Subscription::Phase::Asking) {
      subscription.HeldSize += delivery->Frame.size();
      if (subscription.HeldSize <= MaxBacklog) {
        subscription.Held.push_back(delivery);
      }
      return;
    }
  }
  Pass(subscription, *delivery);
}

void Session::Pass(Subscription& subscription, const Delivery& delivery) {
  // Messages have no subject and concern everyone. Joins and leaves go to those who asked for
  // them, except the client they are about.
  const bool concernsHim = delivery.Subject.empty() || (subscription.JoinLeave && delivery.Subject != client.ID);
  if (!concernsHim || subscription.State == Subscription::Phase::Over) {
    return;
  }
  if (delivery.Schema == 0) {
    Send(delivery.Frame);
  } else {
    // Remembers the schema that was sent last. After mark 5, deliveries marked 5, 7 and 7 go out
    // as shorter, full and shorter.
    const bool isKnown = std::exchange(subscription.Schema, delivery.Schema) == delivery.Schema;
    Send(isKnown ? delivery.ShorterFrame : delivery.Frame);
  }
}

void Session::Drop(const std::shared_ptr<Subscription>& subscription) {
  bool isAnnounced = false;
  bool isPresent = false;
  {
    const std::lock_guard lock(mutex);
    // The exchange lets one caller clean up. A second one has to stop, since the map may hold a
    // newer subscription to the same channel by then, which the erase would hit.
    const Subscription::Phase before = subscription->State.exchange(Subscription::Phase::Over);
    if (before == Subscription::Phase::Over) {
      return;
    }
    isPresent = before == Subscription::Phase::Active && subscription->Presence;
    isAnnounced = subscription->IsAnnounced;
    subscription->Held = {};
    subscriptions.erase(subscription->Channel->Name());
  }
  site.Unsubscribe(*subscription);
  if (isPresent) {
    CountPresent(*subscription, -1);
  }
  if (isAnnounced) {
    Announce("leave", *subscription);
  }
}

void Session::Announce(std::string_view event, const Subscription& subscription) {
  const Notice notice{.Event = std::string(event), .Client = client.ID, .User = client.UserID};
  site.Publish(subscription.Channel->Name(), notice).Ignore();  // Without Redis there is nobody to tell.
}

void Session::CountPresent(const Subscription& subscription, int64_t change) {
  // Without a cluster, presence isn't counted.
  if (Cluster* cluster = site.Cluster()) {
    cluster->CountPresent(subscription.Channel->Name(), change);
  }
}

bool Session::Leave(const CloseReason& reason) {
  std::vector<std::shared_ptr<Subscription>> left;
  bool wasKnown = false;
  {
    const std::lock_guard lock(mutex);
    if (std::exchange(hasLeft, true)) {
      return false;
    }
    wasKnown = isKnown;
    // Copied, because Drop locks this mutex and erases from the map.
    for (const auto& [channel, subscription] : subscriptions) {
      left.push_back(subscription);
    }
  }
  // Tasks that wait with the client's context, as in Decide, needn't wait any longer.
  scope.Cancel();
  for (const std::shared_ptr<Subscription>& subscription : left) {
    Drop(subscription);
  }
  if (wasKnown) {
    gatekeeper.OnDisconnect(client, reason);
  }
  site.Forget(Self());
  return true;
}

void Session::Refuse(const Request& request, const Error& error) {
  if (const auto* caught = error.As<errors::Caught>()) {
    site.Log().Error("Request of a client failed hard", "do", request.Do, "channel", request.Channel, "error", error,
                     "stack", caught->Stack);
  }
  // Only a ClientError reaches the client in its own words. Anything else becomes an internal
  // error, which keeps the details on the server.
  const auto* known = error.As<ClientError>();
  Send(RefusalFrame(request.ID, known != nullptr ? *known : InternalError()));
}

void Session::Send(std::string_view frame, std::shared_ptr<const void> companion) {
  // Looks at what waits already, not at the new frame, so a frame of over 1 MiB still reaches a
  // client who keeps up. Past the limit, frames are dropped.
  if (BacklogSize() <= MaxBacklog) {
    Post(frame, std::move(companion));
  } else if (!isSlow.exchange(true)) {
    // The exchange above lets one caller in, so a slow client is counted and sent away once.
    site.SlowClients.Inc();
    // The caller may hold a lock that leaving needs.
    site.StartTask([self = Self()] { self->End({.Code = 3002, .Reason = "slow client", .Reconnect = true}); });
  }
}

}  // namespace lumeris::hub
