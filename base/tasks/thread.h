#pragma once

#include <functional>
#include <string_view>
#include <thread>

#include "base/errors/result.h"

namespace lumeris::tasks {

/// Starts a named thread that leaves the process's signals to others. For the machinery of base/; everybody else
/// starts tasks through a `Group`. When the system has none to give, that is logged and thrown.
std::thread StartThread(const char* name, std::function<void()> body);

/// Logs the outcome of an `errors::Guard` with its stack, if it was an exception.
void LogIfCaught(std::string_view message, const Result<>& outcome);

}  // namespace lumeris::tasks
