#pragma once

#include <map>
#include <string>

#include "alertmanager/config/values.h"

namespace lumeris::alertmanager::config {

/// All matchers of a route or an inhibition rule, in this order: those of its older keys, then `matchers`.
labels::Matchers AllMatchers(const std::map<std::string, std::string>& match, const MatchRegexps& matchRE,
                             const labels::Matchers& matchers);

}  // namespace lumeris::alertmanager::config
