#pragma once

#include "base/errors/result.h"

namespace lumeris::flags {
class Invocation;
}
namespace lumeris::cli::runner {
class Runner;
}

namespace lumeris::cli::commands {

/// Gives the first administrator a new password: the first argument, or the next line of standard input.
Result<> ResetPasswordCommand(const flags::Invocation& line, runner::Runner& runner);

}  // namespace lumeris::cli::commands
