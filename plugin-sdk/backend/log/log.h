#pragma once

#include <cstdint>
#include <memory>

#include "base/logging/logger.h"

/// Where the SDK and the back ends write their log.
namespace lumeris::backend::log {

using logging::Logger;

/// The levels by the numbers that plug-ins and their host know.
enum class Level : int32_t { NoLevel = 0, Trace = 1, Debug = 2, Info = 3, Warn = 4, Error = 5 };

/// A logger in the form that the host reads from a plug-in's process: one JSON object a line on standard error, with
/// "timestamp", "level", "msg" and the pairs. At `NoLevel` it is switched off.
std::unique_ptr<Logger> NewWithLevel(Level level);

/// `NewWithLevel(Level::Debug)`.
std::unique_ptr<Logger> New();

/// The lowest level that a logger of `NewWithLevel` writes, which is never `Trace`. Any other logger, such as the
/// server's, filters by rules of its own and has `NoLevel`.
Level LevelOf(const Logger& logger);

/// One made by `New`, until the program sets its own. Ask for it at each use.
const Logger& DefaultLogger();

/// `logger` must live as long as the process.
void SetDefaultLogger(const Logger& logger);

}  // namespace lumeris::backend::log

namespace lumeris::backend {

/// The default logger's name in back ends: `backend::Logger().Warn("Skipped a series", "name", name)`.
inline constexpr auto& Logger = log::DefaultLogger;

}  // namespace lumeris::backend
