/*
 * Gives the secret migrations one shared logger and debug lines for progress through a loop, with
 * the count both in the text and as fields.
 */
#pragma once

#include "pkg/infra/log/log.h"

namespace lumeris::secrets::kvstore::migrations {

inline const log::Logger& Logger() {
  // Built on the first call and then shared by all callers.
  static const log::Logger logger = log::New("secret.migration");
  return logger;
}

/// `index` counts from 0, the log from 1.
inline void LogMigrating(size_t index, size_t total) {
  Logger().Debug(text::Format("Migrating secret %d of %d", index + 1, total), "current", index + 1, "secretCount",
                 total);
}

inline void LogCleaning(size_t index, size_t total) {
  Logger().Debug(text::Format("Cleaning secret %d of %d", index + 1, total), "current", index + 1, "secretCount",
                 total);
}

}  // namespace lumeris::secrets::kvstore::migrations
