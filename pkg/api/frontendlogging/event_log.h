#pragma once

#include "base/context/context.h"
#include "pkg/infra/log/log.h"

namespace lumeris::frontendlogging {

struct FrontendSentryEvent;
struct FrontendZephrinJavascriptAgentEvent;
class SourceMapStore;

// These write reports to a log, with stack traces that lead into the sources.

void LogEvent(const Context& ctx, const FrontendSentryEvent& event, SourceMapStore& store, const log::Logger& logger);

/// Each part of the batch becomes a record. A batch that would flood the log is cut short.
void LogEvent(const Context& ctx, const FrontendZephrinJavascriptAgentEvent& event, SourceMapStore& store,
              const log::Logger& logger);

}  // namespace lumeris::frontendlogging
