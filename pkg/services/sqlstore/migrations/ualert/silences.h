#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "alertmanager/silence/silencepb/silence.h"

namespace lumeris::setting {
struct Cfg;
}

/// What a legacy alert would not have sent, its rule's alerts are silenced for.
namespace lumeris::ualert {

struct AlertRule;
struct DashAlert;

using Silences = std::vector<alertmanager::silencepb::MeshSilence>;

/// One for a paused alert, and one for each state in which the alert kept its last one.
Silences SilencesFor(const AlertRule& rule, const DashAlert& alert, Time now);

/// Replaces the file from which the organisation's alert manager starts.
Result<> WriteSilencesFile(const setting::Cfg& cfg, int64_t orgID, const Silences& silences);

/// Those that exist.
std::vector<std::string> GetSilenceFileNamesForAllOrgs(const setting::Cfg& cfg);

}  // namespace lumeris::ualert
