#pragma once

#include <vector>

#include "base/logging/logger.h"

namespace lumeris::logging {

/// Puts one more pair in front of those of each record, such as the component that it comes from. Key and value are
/// literals, and `logger` must outlive it.
class TaggedLogger final : public Logger {
 public:
  TaggedLogger(const Logger& logger, std::string_view key, std::string_view value)
      : logger(logger), key(key), value(value) {}

  bool Enabled(Level level) const override { return logger.Enabled(level); }

  void Write(Level level, std::string_view message, std::span<const text::Arg> pairs) const override {
    std::vector<text::Arg> all{key, value};
    all.insert(all.end(), pairs.begin(), pairs.end());
    logger.Write(level, message, all);
  }

 private:
  const Logger& logger;
  const std::string_view key;
  const std::string_view value;
};

}  // namespace lumeris::logging
