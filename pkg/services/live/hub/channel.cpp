/*
 * Keeps the list of a channel's members and sends each delivery to all of them. `mutex` guards the
 * list and the places in it and is held only briefly. `delivering` lets one delivery run at a
 * time, which gives all members the same order. Sending works on a copy of the list, so clients
 * can come and go meanwhile.
 */
#include "pkg/services/live/hub/channel.h"

#include <algorithm>
#include <span>
#include <thread>

#include "base/tasks/group.h"
#include "pkg/services/live/hub/session.h"

namespace lumeris::hub {
namespace {

/// Sending to so many takes about a millisecond. When there are more, further tasks help.
constexpr size_t MembersOfOneTask = 256;

}  // namespace

void Channel::Add(std::shared_ptr<Subscription> subscription) {
  const std::lock_guard lock(mutex);
  subscription->Place = members.size();
  members.push_back(std::move(subscription));
}

size_t Channel::Remove(const Subscription& subscription) {
  const std::lock_guard lock(mutex);
  // The last member moves into the gap, so no other place changes: of A, B, C without A remain C,
  // B, with C at place 0. The subscription must be in the list.
  members.back()->Place = subscription.Place;
  std::swap(members[subscription.Place], members.back());
  members.pop_back();
  return members.size();
}

size_t Channel::Size() const {
  const std::lock_guard lock(mutex);
  return members.size();
}

int64_t Channel::Present() const {
  const std::lock_guard lock(mutex);
  return std::ranges::count_if(members, [](const std::shared_ptr<Subscription>& member) {
    return member->Presence && member->State != Subscription::Phase::Over;
  });
}

size_t Channel::Deliver(const std::shared_ptr<const Delivery>& delivery) {
  const tasks::Mutex::Guard turn = MUST(delivering.Lock({}));
  Members audience;
  {
    const std::lock_guard lock(mutex);
    audience = members;
  }
  const auto deliver = [&delivery](std::span<const std::shared_ptr<Subscription>> part) {
    for (const std::shared_ptr<Subscription>& member : part) {
      member->Client->Take(*member, delivery);
    }
  };
  std::span<const std::shared_ptr<Subscription>> rest = audience;
  // With 1000 members and enough processors there are 3 helpers. They take 1000/4, 750/3 and
  // 500/2, and this task keeps the last 250. The share of a helper that can't start stays in
  // `rest`.
  const size_t helpers = std::min<size_t>(rest.size() / MembersOfOneTask, std::thread::hardware_concurrency());
  tasks::Group group;
  for (size_t helper = helpers; helper > 0; --helper) {
    const auto part = rest.last(rest.size() / (helper + 1));
    if (group.Start([&deliver, part](const Context&) -> Result<> {
          deliver(part);
          return {};
        })) {
      rest = rest.first(rest.size() - part.size());
    }
  }
  deliver(rest);
  // The helpers use `audience` and `deliver`, which end with this call.
  group.Wait().Ignore();
  return audience.size();
}

}  // namespace lumeris::hub
