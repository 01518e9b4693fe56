#pragma once

#include <utility>

#include "brelko/logger.h"
#include "pkg/infra/log/log.h"

namespace lumeris::sqlstore {

/// Routes the ORM's messages, from `level` up, into the server's log.
class BrelkoLogger final : public brelko::ILogger {
 public:
  BrelkoLogger(log::Logger target, brelko::LogLevel level) : target(std::move(target)), threshold(level) {}

  void Write(brelko::LogLevel level, std::string_view format, std::span<const text::Arg> values) override;

  brelko::LogLevel Level() const override { return threshold; }
  /// The ORM has no say in the level.
  void SetLevel(brelko::LogLevel) override {}

  bool IsShowSQL() const override { return showSQL; }
  void ShowSQL(bool show = true) override { showSQL = show; }

 private:
  const log::Logger target;
  const brelko::LogLevel threshold;
  bool showSQL = true;
};

}  // namespace lumeris::sqlstore
