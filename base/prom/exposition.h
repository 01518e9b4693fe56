#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/prom/family.h"

namespace lumeris::prom {

enum class Format {
  Text,         ///< The Prometheus text format 0.0.4.
  OpenMetrics,  ///< OpenMetrics 1.0.0, which also carries exemplars.
};

/// The format that a request's "Accept" header prefers.
Format Negotiate(std::string_view accept);

std::string_view ContentType(Format format);

std::string Expose(const std::vector<Family>& families, Format format = Format::Text);

}  // namespace lumeris::prom
