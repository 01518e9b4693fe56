#include "pkg/services/sqlstore/brelko_logger.h"

namespace lumeris::sqlstore {
namespace {

log::Level ServerLevel(brelko::LogLevel level) {
  switch (level) {
    case brelko::LogLevel::Debug:
      return log::Level::Debug;
    case brelko::LogLevel::Info:
      return log::Level::Info;
    case brelko::LogLevel::Warning:
      return log::Level::Warn;
    default:
      return log::Level::Error;
  }
}

}  // namespace

void BrelkoLogger::Write(brelko::LogLevel level, std::string_view format, std::span<const text::Arg> values) {
  if (level >= threshold) {
    target.Log(ServerLevel(level), text::FormatList(format, values));
  }
}

}  // namespace lumeris::sqlstore
