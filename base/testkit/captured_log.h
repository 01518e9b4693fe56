#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "base/logging/logger.h"

namespace lumeris::testkit {

/// A logger that keeps its records as lines: "warn Connection lost peer=a error=EOF".
class CapturedLog final : public logging::Logger {
 public:
  bool Enabled(logging::Level) const override { return true; }
  void Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const override;

  std::vector<std::string> Lines() const;

 private:
  mutable std::mutex mutex;
  mutable std::vector<std::string> lines;
};

}  // namespace lumeris::testkit
