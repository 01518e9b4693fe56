#pragma once

#include "alertmanager/types/label_set.h"

namespace lumeris::logging {
class Logger;
}

namespace lumeris::ngalert::sender {

/// The labels or annotations of an alert under names that every alert manager takes: ASCII letters, digits and "_".
/// Entries whose name is empty or only white space are left out. Every change is logged.
alertmanager::types::LabelSet SanitizeLabelSet(const logging::Logger& logger,
                                               const alertmanager::types::LabelSet& labels);

}  // namespace lumeris::ngalert::sender
