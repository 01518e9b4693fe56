#pragma once

#include "base/errors/result.h"

namespace lumeris::cli::runner {
class Runner;
}

namespace lumeris::cli::secretsmigrations {

// These two fail when a secret was left behind, so that nobody gives up a key that is still needed.
Result<> ReEncryptSecrets(runner::Runner& runner);
Result<> RollBackSecrets(runner::Runner& runner);

/// Wraps the data keys anew.
Result<> ReEncryptDEKS(runner::Runner& runner);

}  // namespace lumeris::cli::secretsmigrations
