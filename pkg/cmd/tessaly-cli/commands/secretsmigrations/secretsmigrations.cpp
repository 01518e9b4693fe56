#include "pkg/cmd/tessaly-cli/commands/secretsmigrations/secretsmigrations.h"

#include "pkg/cmd/tessaly-cli/runner/runner.h"
#include "pkg/services/secrets/secrets.h"

namespace lumeris::cli::secretsmigrations {

Result<> ReEncryptSecrets(runner::Runner& runner) {
  if (!TRY(runner.Services.SecretsMigrator->ReEncryptSecrets(runner.GetContext()))) {
    return errors::New("some secrets were not re-encrypted, see the log");
  }
  return {};
}

Result<> RollBackSecrets(runner::Runner& runner) {
  if (!TRY(runner.Services.SecretsMigrator->RollBackSecrets(runner.GetContext()))) {
    return errors::New("some secrets were not rolled back, see the log");
  }
  return {};
}

Result<> ReEncryptDEKS(runner::Runner& runner) {
  return runner.Services.Secrets->ReEncryptDataKeys(runner.GetContext());
}

}  // namespace lumeris::cli::secretsmigrations
