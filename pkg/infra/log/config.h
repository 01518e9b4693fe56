#pragma once

// Where the log goes. For the start and the end of the program; everybody else needs only log.h.

#include <span>
#include <string>

#include "base/errors/result.h"
#include "base/ini/ini.h"

namespace lumeris::log {

/// Closes the present outputs, builds one for each mode from [log] and [log.MODE], and moves all loggers onto them.
/// A file that cannot be opened is reported and left out. A syslog daemon that cannot be reached ends the process.
Result<> ReadLoggingConfig(std::span<const std::string> modes, std::string_view logsPath,
                           const ini::Document& settings);

/// Opens the log files again, after an outside tool has moved them. Stops at the first failure.
Result<> Reload();

/// Closes all log files and connections, and returns the first failure.
Result<> Close();

/// Closes the outputs and ends the process with status 1. Say why first, with `Logger::Report`.
[[noreturn]] void ExitWithFailure();

}  // namespace lumeris::log
