#pragma once

#include "launch-service/restapi/api.h"
#include "launch-service/restapi/settings.h"
#include "suite/linelog/line_writer.h"

namespace lumeris::restapi {

/// Installs the handlers of all operations. Settings and log outlive them; what they log are lines of the levels Info,
/// Warn and Error.
void ConfigureAPI(UjrwLauncherAPI& api, const Settings& settings, const linelog::LineWriter& log);

}  // namespace lumeris::restapi
