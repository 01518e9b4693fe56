#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/time/time.h"
#include "pkg/infra/log/log.h"

namespace lumeris::frontendlogging {

/// The pairs of a log record about what a stranger has sent. He can neither break out of his texts, nor pass his keys
/// off as the log's own, nor blow up the record.
class CtxVector {
 public:
  using Value = std::variant<std::string, double, Time>;

  void Add(std::string_view key, Value value);

  /// Whether further pairs are left out.
  bool IsFull() const;

  /// In bytes, of the texts.
  size_t Size() const { return size; }

  void Log(const log::Logger& logger, logging::Level level, std::string_view message) const;

 private:
  std::vector<std::pair<std::string, Value>> pairs;
  size_t size = 0;
};

}  // namespace lumeris::frontendlogging
