#pragma once

#include <map>
#include <string>

#include "alertmanager/config/values.h"

namespace lumeris::alertmanager::config {

/// What a route or an inhibition rule asks of an alert: its older keys, then its list, whatever the order of that.
labels::Matchers AllMatchers(const std::map<std::string, std::string>& match, const MatchRegexps& matchRE,
                             const labels::Matchers& matchers);

}  // namespace lumeris::alertmanager::config
