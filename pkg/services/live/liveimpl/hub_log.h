#pragma once

#include "pkg/infra/log/log.h"

namespace lumeris::live {

/// What the hub has to say, in the server's log. There a value that is missing or empty has a name, and a warning has
/// the level "debug".
class HubLog final : public logging::Logger {
 public:
  explicit HubLog(const logging::Logger& target) : target(target) {}

  bool Enabled(logging::Level level) const override { return target.Enabled(LevelOf(level)); }
  void Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const override;

 private:
  static logging::Level LevelOf(logging::Level level) {
    return level == logging::Level::Warn ? logging::Level::Debug : level;
  }

  const logging::Logger& target;
};

}  // namespace lumeris::live
