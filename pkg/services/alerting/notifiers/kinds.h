#pragma once

#include <vector>

#include "pkg/services/alerting/notifier.h"

/// The kinds of notifiers, each in a file of its own.
namespace lumeris::alerting::notifiers {

std::vector<NotifierKind> Kinds();

}  // namespace lumeris::alerting::notifiers
