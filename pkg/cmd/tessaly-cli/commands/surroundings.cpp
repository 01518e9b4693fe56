#include "pkg/cmd/tessaly-cli/commands/surroundings.h"

#include "base/flags/command.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/setting/load.h"

namespace lumeris::cli::commands {

Result<setting::Cfg> InitCfg(const flags::Invocation& line, std::span<const std::string> arguments) {
  std::vector<std::string> overrides = text::Split(line.String("configOverrides"), " ");
  overrides.insert(overrides.end(), arguments.begin(), arguments.end());
  setting::Cfg cfg = TRY_OR(setting::NewCfgFromArgs({line.String("config"), line.String("homepath"), overrides}),
                            errors::Format("failed to load configuration: %w", error));
  if (line.Bool("debug")) {
    cfg.LogConfigSources();
  }
  return cfg;
}

Surroundings::Surroundings(setting::Cfg cfg, std::unique_ptr<tracing::Tracer> tracer)
    : Cfg(std::move(cfg)), tracer(std::move(tracer)), bus(*this->tracer), migrations(ngalert::channels::Factory) {}

Result<std::unique_ptr<Surroundings>> Surroundings::Load(const flags::Invocation& line) {
  setting::Cfg cfg = TRY(InitCfg(line, line.Arguments()));
  auto tracer = TRY_OR(tracing::ProvideService(cfg), errors::Format("failed to initialize tracer service: %w", error));
  return std::unique_ptr<Surroundings>(new Surroundings(std::move(cfg), std::move(tracer)));
}

Result<std::unique_ptr<sqlstore::Store>> Surroundings::OpenStore() {
  return TRY(sqlstore::ProvideService({.Cfg = Cfg,
                                       .Migrations = migrations,
                                       .Bus = bus,
                                       .Tracer = *tracer,
                                       .Metrics = metrics::Catalogue::Default().Registry(),
                                       .Clock = tasks::Clock::System()}));
}

}  // namespace lumeris::cli::commands
