#pragma once

#include "base/context/context.h"
#include "pkg/infra/log/log.h"

namespace lumeris::frontendlogging {

struct FrontendSentryEvent;
struct FrontendZephrinJavascriptAgentEvent;
class SourceMapStore;

// These write reports to a log, with their stack traces in the sources.

void LogEvent(const Context& ctx, const FrontendSentryEvent& event, SourceMapStore& store, const log::Logger& logger);

/// Each part of the batch becomes a record. What would be a flood of them is cut short.
void LogEvent(const Context& ctx, const FrontendZephrinJavascriptAgentEvent& event, SourceMapStore& store,
              const log::Logger& logger);

}  // namespace lumeris::frontendlogging
