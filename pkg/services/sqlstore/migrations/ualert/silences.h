#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "alertmanager/silence/silencepb/silence.h"

namespace lumeris::setting {
struct Cfg;
}

/// Silences for the alerts of a migrated rule that its legacy alert would not have sent.
namespace lumeris::ualert {

struct AlertRule;
struct DashAlert;

using Silences = std::vector<alertmanager::silencepb::MeshSilence>;

/// One for a paused alert, and one each for errors and missing data if the alert kept its last state then.
Silences SilencesFor(const AlertRule& rule, const DashAlert& alert, Time now);

/// Replaces the file from which the organisation's alert manager starts.
Result<> WriteSilencesFile(const setting::Cfg& cfg, int64_t orgID, const Silences& silences);

/// Only files that exist.
std::vector<std::string> GetSilenceFileNamesForAllOrgs(const setting::Cfg& cfg);

}  // namespace lumeris::ualert
