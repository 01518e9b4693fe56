#include "suite/testkit/service.h"

#include <sys/wait.h>

#include <thread>

#include "base/net/dial.h"

namespace lumeris::suite::testkit {

namespace {

lumeris::testkit::Command CommandOf(std::string_view program, const std::vector<std::string>& options,
                                    std::map<std::string, std::string> environment) {
  lumeris::testkit::Command command{.Arguments = {lumeris::testkit::BuiltProgram(program)},
                                    .Environment = std::move(environment)};
  command.Arguments.insert(command.Arguments.end(), options.begin(), options.end());
  return command;
}

}  // namespace

Service::Service(std::string_view program, std::map<std::string, std::string> environment, int port,
                 const std::vector<std::string>& options)
    : Process(CommandOf(program, options, std::move(environment))), address("127.0.0.1:" + std::to_string(port)) {
  while (!net::Dial({}, net::Network::TCP, address).Ok()) {
    siginfo_t end{};
    // WNOHANG returns at once and leaves si_pid at 0 while the program runs. WNOWAIT leaves an
    // ended child uncollected, so that Process.Wait can still collect it.
    waitid(P_PID, static_cast<id_t>(Process.ID()), &end, WEXITED | WNOWAIT | WNOHANG);
    if (end.si_pid != 0) {
      errors::Fail("%s has ended:\n%s", program, Process.Wait().Output);
    }
    std::this_thread::yield();
  }
}

}  // namespace lumeris::suite::testkit
