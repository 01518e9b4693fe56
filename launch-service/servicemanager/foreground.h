#pragma once

#include "launch-service/servicemanager/service_manager.h"

namespace lumeris::servicemanager {

/// Events as lines on standard error.
linelog::Report EventsToStandardError();

/// Runs a service that no manager has started. Fails when it can't start.
Result<> RunInForeground(const Service& service);

}  // namespace lumeris::servicemanager
