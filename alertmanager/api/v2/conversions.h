#pragma once

#include <string>
#include <vector>

#include "alertmanager/api/v2/models/models.h"

namespace lumeris::alertmanager::labels {
struct Matchers;
}
namespace lumeris::alertmanager::silencepb {
struct Silence;
}
namespace lumeris::alertmanager::types {
struct Alert;
struct AlertStatus;
}  // namespace lumeris::alertmanager::types

/// Conversions between the records that the alert manager keeps and those that its HTTP interface shows.
namespace lumeris::alertmanager::v2 {

/// Active silences first, then pending, then expired ones; the next to change comes first, and of the expired ones the
/// last to have ended.
void SortSilences(models::GettableSilences& silences);

/// Whether the silence has each of the matchers, literally. No pattern is evaluated.
bool CheckSilenceMatchesFilterLabels(const silencepb::Silence& silence, const labels::Matchers& filter);

/// Fails on a silence from a peer or a file whose matcher has an unknown type.
Result<models::GettableSilence> GettableSilenceFromProto(const silencepb::Silence& silence, const Time& now);

/// For a silence that has been validated.
silencepb::Silence PostableSilenceToProto(const models::PostableSilence& silence);

/// `status` is what the marker says of the alert; `receivers` are the names of those who get it.
models::GettableAlert AlertToOpenAPIAlert(const types::Alert& alert, const types::AlertStatus& status,
                                          const std::vector<std::string>& receivers);

}  // namespace lumeris::alertmanager::v2
