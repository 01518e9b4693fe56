/*
 * Declares the requests to compare or restore dashboard versions; each side of a comparison names
 * its own dashboard as well as its version.
 */
#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"

namespace lumeris::dtos {

struct CalculateDiffTarget {
  int64_t DashboardId = 0;
  int64_t Version = 0;
};
RECORD(CalculateDiffTarget);

struct CalculateDiffOptions {
  CalculateDiffTarget Base;
  CalculateDiffTarget New;
  std::string DiffType;
};
RECORD(CalculateDiffOptions);

struct RestoreDashboardVersionCommand {
  int64_t Version = 0;
};
RECORD(RestoreDashboardVersionCommand);

}  // namespace lumeris::dtos
