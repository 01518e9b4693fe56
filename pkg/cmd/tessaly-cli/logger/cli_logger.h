#pragma once

#include "pkg/infra/log/output.h"

namespace lumeris::cli::logger {

/// Shows the log to the person who has started a command. Records of level info report success.
class CLILogger final : public log::Output {
 public:
  explicit CLILogger(bool debugMode) : debugMode(debugMode) {}

  Result<> Log(log::Record record) override;

 private:
  const bool debugMode;
};

}  // namespace lumeris::cli::logger
