#include "pkg/util/errutil/status.h"

namespace lumeris::errutil {

LogFunction LogFunc(LogLevel level, const logging::Logger& logger) {
  switch (level) {
    case LogLevel::Never:
      return {logger, std::nullopt};
    case LogLevel::Debug:
      return {logger, logging::Level::Debug};
    case LogLevel::Info:
      return {logger, logging::Level::Info};
    case LogLevel::Warn:
      return {logger, logging::Level::Warn};
    case LogLevel::Error:
    case LogLevel::Unset:
      break;
  }
  return {logger, logging::Level::Error};
}

}  // namespace lumeris::errutil
