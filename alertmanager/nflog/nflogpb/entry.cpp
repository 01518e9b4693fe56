#include "alertmanager/nflog/nflogpb/entry.h"

#include <algorithm>
#include <unordered_set>

namespace lumeris::alertmanager::nflogpb {

DESCRIBE(Receiver, FIELD(GroupName, .protobuf = 1), FIELD(Integration, .protobuf = 2), FIELD(Idx, .protobuf = 3),
         FIELD(Unknown));

DESCRIBE(Entry, FIELD(GroupKey, .protobuf = 1), FIELD(Receiver, .protobuf = 2), FIELD(GroupHash, .protobuf = 3),
         FIELD(Resolved, .protobuf = 4), FIELD(Timestamp, .protobuf = 5), FIELD(FiringAlerts, .protobuf = 6),
         FIELD(ResolvedAlerts, .protobuf = 7), FIELD(Unknown));

DESCRIBE(MeshEntry, FIELD(Entry, .protobuf = 1), FIELD(ExpiresAt, .protobuf = 2), FIELD(Unknown));

namespace {

bool IsSubset(const std::vector<uint64_t>& some, const std::vector<uint64_t>& all) {
  const std::unordered_set<uint64_t> known(all.begin(), all.end());
  return std::ranges::all_of(some, [&](uint64_t hash) { return known.contains(hash); });
}

}  // namespace

bool Entry::IsFiringSubset(const std::vector<uint64_t>& alerts) const {
  return IsSubset(alerts, FiringAlerts);
}

bool Entry::HasFiring(const std::vector<uint64_t>& alerts) const {
  const std::unordered_set<uint64_t> asked(alerts.begin(), alerts.end());
  return std::ranges::any_of(FiringAlerts, [&](uint64_t hash) { return asked.contains(hash); });
}

bool Entry::IsResolvedSubset(const std::vector<uint64_t>& alerts) const {
  return IsSubset(alerts, ResolvedAlerts);
}

}  // namespace lumeris::alertmanager::nflogpb
