/*
 * Runs a database server as a child process, started through a script, and writes the connection
 * texts for it. Stopping, freezing and thawing are done with signals. `process` is set only
 * between `Start` and `Stop`, and the methods that signal need it set.
 */
#include "base/sql/testkit/server.h"

#include <sys/wait.h>

#include <cerrno>
#include <csignal>

#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::sql::testkit {

std::string Administrator(std::string_view driver) {
  return driver == "postgres" ? "postgres" : "root";
}

std::string DataSourceOf(std::string_view driver, std::string_view host, std::string_view database) {
  if (driver == "postgres") {
    // At the last colon, because an IPv6 address has colons of its own.
    const text::Halves address = text::CutLast(host, ":");
    return text::Format("user=postgres host=%s port=%s dbname=%s sslmode=disable", address.Before, address.After,
                        database.empty() ? "postgres" : database);
  }
  return text::Format("root:@tcp(%s)/%s?collation=utf8mb4_unicode_ci", host, database.empty() ? "mysql" : database);
}

Server::Server(std::string_view driver) : driver(driver) {}

Server::~Server() {
  if (process) {
    // A stopped process does not act on SIGINT or SIGTERM until it continues, so `Stop` would wait
    // forever.
    Thaw();
    Stop();
  }
}

std::string Server::WriteFile(std::string_view name, std::string_view content) const {
  std::string path = folder.Write(name, content);
  MUST(os::ChangePermissions(path, 0600));
  return path;
}

void Server::Start(const std::vector<std::string>& options) {
  lumeris::testkit::Command command{.Arguments = {"scripts/test-server", driver, folder.Path(), std::to_string(port)}};
  command.Arguments.insert(command.Arguments.end(), options.begin(), options.end());
  process.emplace(command);
  process->AwaitOutput("test server is ready");
}

void Server::Stop() {
  // SIGINT makes PostgreSQL disconnect its clients; on SIGTERM it would wait for them to leave.
  process->Signal(driver == "postgres" ? SIGINT : SIGTERM);
  process->Wait();
  process.reset();
}

void Server::Freeze() const {
  process->Signal(SIGSTOP);
  // Until the last of its threads has stopped, it could still answer or start another child.
  siginfo_t stopped{};
  // WNOWAIT leaves the state for a later wait to collect, and WEXITED ends the loop if the process
  // died instead.
  while (waitid(P_PID, process->ID(), &stopped, WSTOPPED | WEXITED | WNOWAIT) < 0 && errno == EINTR) {
  }
  // Only after the parent has stopped, so that no new child escapes the list.
  SignalChildren(SIGSTOP);
}

void Server::Thaw() const {
  SignalChildren(SIGCONT);
  process->Signal(SIGCONT);
}

// PostgreSQL has a process for each client, all of them children of the one that was started.
void Server::SignalChildren(int number) const {
  // An unreadable list counts as no children.
  const std::string children =
      os::ReadFile(text::Format("/proc/%d/task/%d/children", process->ID(), process->ID())).Or("");
  for (const std::string& child : text::Fields(children)) {
    kill(static_cast<pid_t>(MUST(text::ParseInt(child))), number);
  }
}

std::string Server::Host() const {
  return text::Format("127.0.0.1:%d", port);
}

std::string Server::DataSource() const {
  return DataSourceOf(driver, Host());
}

}  // namespace lumeris::sql::testkit
