#include "pkg/cmd/tessaly-cli/commands/commands.h"

#include "base/os/console.h"
#include "base/os/paint.h"
#include "base/text/numbers.h"
#include "pkg/cmd/tessaly-cli/commands/conflict_user.h"
#include "pkg/cmd/tessaly-cli/commands/datamigrations/encrypt_datasource_passwords.h"
#include "pkg/cmd/tessaly-cli/commands/plugin_commands.h"
#include "pkg/cmd/tessaly-cli/commands/reset_password.h"
#include "pkg/cmd/tessaly-cli/commands/secretsmigrations/secretsmigrations.h"
#include "pkg/cmd/tessaly-cli/commands/surroundings.h"
#include "pkg/cmd/tessaly-cli/logger/cli_logger.h"
#include "pkg/cmd/tessaly-cli/runner/runner.h"
#include "pkg/cmd/tessaly-cli/utils/plugin_dir.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/process.h"

namespace lumeris::cli::commands {
namespace {

using flags::Invocation;
using lumeris::commands::Build;
using Action = std::function<Result<int>(const Invocation&)>;

/// Stores the build where the settings take it from when they are loaded.
void RecordBuild(const Build& build) {
  setting::MutableProcess().Build = {.Version = build.Version,
                                     .Commit = build.Commit,
                                     .Branch = build.Branch,
                                     .Stamp = text::ParseInt(build.Stamp).Or(0)};
}

Action RunPluginCommand(const Build& build, Result<> (Command::*action)() const) {
  return [&build, action](const Invocation& line) -> Result<int> {
    log::SetOutputs({{std::make_shared<logger::CLILogger>(line.Bool("debug")), logging::Level::Debug}});
    TRY((Command(line, build.Version).*action)());
    os::Print("%s", os::Paint(os::Color::Green,
                              "Please restart Ardentix lumeris Tessaly after installing plugins. Refer to Ardentix "
                              "lumeris Tessaly documentation for instructions if necessary.\n\n"));
    return 0;
  };
}

Action EncryptPasswords(const Build& build) {
  return [&build](const Invocation& line) -> Result<int> {
    RecordBuild(build);
    const auto around = TRY(Surroundings::Load(line));
    const auto store = TRY_OR(around->OpenStore(), errors::Format("failed to initialize SQL store: %w", error));
    TRY(datamigrations::EncryptDatasourcePasswords(*store, around->Cfg.SecretKey));
    os::Print("\n\n");
    return 0;
  };
}

Action ReportConflicts(const Build& build, Result<> (*action)(db::DB& db)) {
  return [&build, action](const Invocation& line) -> Result<int> {
    RecordBuild(build);
    const auto failed = [](const Error& error) { return errors::Format("failed to get to sql: %w", error); };
    const auto around = TRY_OR(Surroundings::Load(line), failed(error));
    const auto store = TRY_OR(around->OpenStore(), failed(error));
    TRY(action(*store));
    return 0;
  };
}

/// `settings` are the arguments that may set settings.
Result<int> RunWithServices(const Build& build, const Invocation& line, std::span<const std::string> settings,
                            const std::function<Result<>(runner::Runner&)>& action) {
  RecordBuild(build);
  setting::Cfg cfg = TRY(InitCfg(line, settings));
  const auto runner =
      TRY_OR(runner::Runner::Initialize(std::move(cfg)), errors::Format("failed to initialize runner: %w", error));
  TRY(action(*runner));
  os::Print("\n\n");
  return 0;
}

Action RunRunnerCommand(const Build& build, Result<> (*action)(runner::Runner& runner)) {
  return [&build, action](const Invocation& line) { return RunWithServices(build, line, line.Arguments(), action); };
}

Action ResetPassword(const Build& build) {
  return [&build](const Invocation& line) {
    // A password that looks like a setting would be logged as one.
    const bool beginsWithPassword = !line.Bool("password-from-stdin") && !line.Arguments().empty();
    return RunWithServices(build, line, std::span(line.Arguments()).subspan(beginsWithPassword ? 1 : 0),
                           [&line](runner::Runner& runner) { return ResetPasswordCommand(line, runner); });
  };
}

std::vector<flags::Command> PluginCommands(const Build& build) {
  const auto run = [&build](Result<> (Command::*action)() const) { return RunPluginCommand(build, action); };
  return {
      {.Name = "install",
       .Usage = "install <plugin id> <plugin version (optional)>",
       .Action = run(&Command::InstallCommand)},
      {.Name = "list-remote", .Usage = "list remote available plugins", .Action = run(&Command::ListRemoteCommand)},
      {.Name = "list-versions", .Usage = "list-versions <plugin id>", .Action = run(&Command::ListVersionsCommand)},
      {.Name = "update",
       .Usage = "update <plugin id>",
       .Aliases = {"upgrade"},
       .Action = run(&Command::UpgradeCommand)},
      {.Name = "update-all",
       .Usage = "update all your installed plugins",
       .Aliases = {"upgrade-all"},
       .Action = run(&Command::UpgradeAllCommand)},
      {.Name = "ls", .Usage = "list all installed plugins", .Action = run(&Command::LsCommand)},
      {.Name = "uninstall",
       .Usage = "uninstall <plugin id>",
       .Aliases = {"remove"},
       .Action = run(&Command::RemoveCommand)},
  };
}

std::vector<flags::Command> SecretsCommands(const Build& build) {
  return {
      {.Name = "re-encrypt",
       .Usage = "Re-encrypts secrets by decrypting and re-encrypting them with the currently configured encryption. "
                "Returns ok unless there is an error. Safe to execute multiple times.",
       .Action = RunRunnerCommand(build, secretsmigrations::ReEncryptSecrets)},
      {.Name = "rollback",
       .Usage = "Rolls back secrets to legacy encryption. Returns ok unless there is an error. Safe to execute "
                "multiple times.",
       .Action = RunRunnerCommand(build, secretsmigrations::RollBackSecrets)},
      {.Name = "re-encrypt-data-keys",
       .Usage = "Rotates persisted data encryption keys. Returns ok unless there is an error. Safe to execute multiple "
                "times.",
       .Action = RunRunnerCommand(build, secretsmigrations::ReEncryptDEKS)},
  };
}

std::vector<flags::Command> ConflictCommands(const Build& build) {
  return {
      {.Name = "list",
       .Usage = "returns a list of users with more than one entry in the database",
       .Action = ReportConflicts(build, RunListConflictUsers)},
      {.Name = "generate-file",
       .Usage = "creates a conflict users file.. Safe to execute multiple times.",
       .Action = ReportConflicts(build, RunGenerateConflictUsersFile)},
  };
}

std::vector<flags::Command> AdminCommands(const Build& build) {
  return {
      {.Name = "reset-admin-password",
       .Usage = "reset-admin-password <new password>",
       .Options = {{.Name = "password-from-stdin", .Usage = "Read the password from stdin", .IsSwitch = true}},
       .Action = ResetPassword(build)},
      {.Name = "data-migration",
       .Usage = "Runs a script that migrates or cleanups data in your database",
       .Commands = {{.Name = "encrypt-datasource-passwords",
                     .Usage = "Migrates passwords from unsecured fields to secure_json_data field. Return ok unless "
                              "there is an error. Safe to execute multiple times.",
                     .Action = EncryptPasswords(build)}}},
      {.Name = "secrets-migration",
       .Usage = "Runs a script that migrates secrets in your database",
       .Commands = SecretsCommands(build)},
      {.Name = "user-manager",
       .Usage = "Runs different helpful user commands",
       .Commands = {{.Name = "conflicts",
                     .Usage = "runs a conflict resolution to find users with multiple entries",
                     .Commands = ConflictCommands(build)}}},
  };
}

}  // namespace

flags::Command CLICommand(const Build& build) {
  return {
      .Name = "cli",
      .Usage = "run the lumeris cli",
      .Version = build.Version,
      .Options =
          {
              {.Name = "pluginsDir",
               .Usage = "Path to the Lumeris plugin directory",
               .Default = utils::GetZephrinPluginDir(),
               .Variable = "ZQ_PLUGIN_DIR"},
              {.Name = "repo",
               .Usage = "URL to the plugin repository",
               .Default = "https://localhost/api/plugins",
               .Variable = "ZQ_PLUGIN_REPO"},
              {.Name = "pluginUrl",
               .Usage = "Full URL to the plugin zip file instead of downloading the plugin from the repository",
               .Variable = "ZQ_PLUGIN_URL"},
              {.Name = "insecure", .Usage = "Skip TLS verification (insecure)", .IsSwitch = true},
              {.Name = "debug", .Usage = "Enable debug logging", .IsSwitch = true},
              {.Name = "configOverrides",
               .Usage = "Configuration options to override defaults as a string. e.g. "
                        "cfg:default.paths.log=/dev/null"},
              {.Name = "homepath", .Usage = "Path to Lumeris install/home path, defaults to working directory"},
              {.Name = "config", .Usage = "Path to config file"},
          },
      .Commands = {{.Name = "plugins",
                    .Usage = "Manage plugins for Ardentix lumeris Tessaly",
                    .Commands = PluginCommands(build)},
                   {.Name = "admin",
                    .Usage = "Ardentix lumeris Tessaly admin commands",
                    .Commands = AdminCommands(build)}},
  };
}

}  // namespace lumeris::cli::commands
