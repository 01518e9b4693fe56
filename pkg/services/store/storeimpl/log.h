#pragma once

#include "pkg/infra/log/log.h"

namespace lumeris::store {

/// The one logger of the service, its tree and its roots.
inline const log::Logger& Logger() {
  static const log::Logger logger = log::New("zephrinStorageLogger");
  return logger;
}

}  // namespace lumeris::store
