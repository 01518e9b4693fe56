/*
 * Gives failures of plug-in back ends a constant each, which code returns as an error and tests
 * compare against.
 */
#pragma once

#include "base/errors/error.h"

namespace lumeris::backendplugin {

inline constexpr errors::Named PluginNotRegisteredError{"plugin not registered"};
inline constexpr errors::Named HealthCheckFailedError{"health check failed"};
inline constexpr errors::Named PluginUnavailableError{"plugin unavailable"};
inline constexpr errors::Named MethodNotImplementedError{"method not implemented"};

}  // namespace lumeris::backendplugin
