/*
 * Directs work between a master engine and its replicas: it picks the engine for a read, opens
 * sessions on the master and pings or closes the whole group.
 */
#include "brelko/engine/engine_group.h"

#include "brelko/session.h"

namespace lumeris::brelko {

EngineGroup::EngineGroup(std::unique_ptr<Engine> master, std::vector<std::unique_ptr<Engine>> slaves,
                         std::unique_ptr<GroupPolicy> policy)
    : master(std::move(master)), slaves(std::move(slaves)), policy(std::move(policy)) {
  // The master keeps this address, so the group must stay where it was built; with the copy
  // operations deleted, it cannot be moved either.
  this->master->engineGroup = this;
}

Engine& EngineGroup::Slave() const {
  // With no replica or just one there is nothing to choose, so the policy is not consulted and may
  // be null.
  if (slaves.size() < 2) {
    return slaves.empty() ? *master : *slaves.front();
  }
  if (!policy) {
    errors::Fail("an engine group with several replicas needs a policy");
  }
  return policy->Slave(*this);
}

EngineGroup& EngineGroup::SetPolicy(std::unique_ptr<GroupPolicy> groupPolicy) {
  policy = std::move(groupPolicy);
  return *this;
}

Session EngineGroup::NewSession() {
  return Session(*master, SessionKind::Group);
}

Session EngineGroup::Context(lumeris::Context ctx) {
  return std::move(NewSession().AutoClose().Context(std::move(ctx)));
}

Result<> EngineGroup::Ping() {
  TRY(master->Ping());
  for (const std::unique_ptr<Engine>& slave : slaves) {
    TRY(slave->Ping());
  }
  return {};
}

void EngineGroup::Close() {
  forAll(&Engine::Close);
}

}  // namespace lumeris::brelko
