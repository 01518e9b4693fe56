#pragma once

#include <memory>
#include <span>

#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/infra/tracing/tracingimpl/service.h"
#include "pkg/services/sqlstore/migrations/migrations.h"
#include "pkg/setting/cfg.h"

namespace lumeris::flags {
class Invocation;
}
namespace lumeris::sqlstore {
class Store;
}

namespace lumeris::cli::commands {

/// Loads the settings to which the command line leads. `arguments` may set single ones.
Result<setting::Cfg> InitCfg(const flags::Invocation& line, std::span<const std::string> arguments);

/// The settings and services that the database needs, for a command that works with the database alone.
class Surroundings {
 public:
  static Result<std::unique_ptr<Surroundings>> Load(const flags::Invocation& line);

  /// Connects to the database and brings its schema up to date. Once only, and this object outlives the store.
  Result<std::unique_ptr<sqlstore::Store>> OpenStore();

  const setting::Cfg Cfg;

 private:
  Surroundings(setting::Cfg cfg, std::unique_ptr<tracing::Tracer> tracer);

  const std::unique_ptr<tracing::Tracer> tracer;
  bus::InProcBus bus;
  const migrations::OSSMigrations migrations;
};

}  // namespace lumeris::cli::commands
