#pragma once

// How samples are named in Graphite. Stored series and the dashboards over them depend on every rule here.

#include <string>
#include <string_view>

#include "base/prom/family.h"

namespace lumeris::graphitebridge {

/// A prefix with spaces as dots, and an underscore for each character that has no place in a path.
std::string SanitizePrefix(std::string_view prefix);

/// The dotted path of a sample from a family of this type: its name, its labels in order, and a suffix that tells
/// Graphite how to roll it up. For example "api.calls_total.code.200.count".
std::string PathOf(const prom::Sample& sample, prom::Type type);

}  // namespace lumeris::graphitebridge
