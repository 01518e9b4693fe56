#include "pkg/cmd/tessaly-cli/commands/reset_password.h"

#include <poll.h>
#include <unistd.h>

#include "base/flags/command.h"
#include "base/os/console.h"
#include "base/os/paint.h"
#include "base/os/standard_input.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/cmd/tessaly-cli/runner/runner.h"
#include "pkg/models/user.h"
#include "pkg/services/user/user.h"
#include "pkg/util/encoding.h"

namespace lumeris::cli::commands {
namespace {

constexpr int64_t AdminUserID = 1;
constexpr size_t ShortestPassword = 5;
constexpr size_t LongestLine = size_t{64} << 10;

Result<std::string> ReadPassword(const Context& ctx) {
  os::Print("New Password: ");
  const auto failed = [](const Error& error) { return errors::Format("can't read password from stdin: %w", error); };
  TRY_OR(tasks::WaitForDescriptor(ctx, STDIN_FILENO, POLLIN), failed(error));
  const std::string line = TRY_OR(os::StandardInput().ReadLine(LongestLine), failed(error));
  if (line.empty()) {
    return errors::New("can't read password from stdin");
  }
  return line.ends_with('\n') ? std::string(text::TrimSuffix(text::TrimSuffix(line, "\n"), "\r")) : line;
}

}  // namespace

Result<> ResetPasswordCommand(const flags::Invocation& line, runner::Runner& runner) {
  const Context& ctx = runner.GetContext();
  std::string password;
  if (line.Bool("password-from-stdin")) {
    password = TRY(ReadPassword(ctx));
  } else if (!line.Arguments().empty()) {
    password = line.Arguments().front();
  }
  if (password.size() < ShortestPassword) {
    return errors::New("new password is too short");
  }
  user::Service& users = *runner.Services.Users;
  const user::User admin =
      TRY_OR(users.GetByID(ctx, {AdminUserID}), errors::Format("could not read user from database. Error: %v", error));
  TRY_OR(users.ChangePassword(ctx, {.NewPassword = util::EncodePassword(password, admin.Salt), .UserId = AdminUserID}),
         errors::Format("failed to update user password: %w", error));
  os::Print("\nAdmin password changed successfully %s", os::Paint(os::Color::Green, "✔"));
  if (admin.IsDisabled) {
    os::Print("\nThe account is disabled, and stays so");
  }
  return {};
}

}  // namespace lumeris::cli::commands
