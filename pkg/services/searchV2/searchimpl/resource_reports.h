#pragma once

#include <string>

#include "base/context/context.h"

/// What the log tells of the index's costs while ZQ_SEARCH_DEBUG is set.
namespace lumeris::searchV2 {

/// Takes a sample in every `period` until the context ends, and then logs the highest figures.
void DebugResourceUsage(const Context& ctx, Duration period);

/// The processor time of a process in percent, from what `ps aux` writes.
Result<double> ParseProcessCPU(std::string_view listing, int processID);

/// Such as "1.5 KiB".
std::string FormatBytes(uint64_t count);

}  // namespace lumeris::searchV2
