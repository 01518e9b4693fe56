#include "pkg/server/testkit/installation.h"

#include <unistd.h>

#include "base/os/file.h"
#include "base/testkit/expect.h"

namespace lumeris::testkit {

Installation::Installation() {
  EXPECT_EQ(Run({.Arguments = {"cp", "-r", BuiltProgram("tessaly"), "public", home.Path()}}).Output, "");
  home.Write("conf/defaults.ini", MUST(os::ReadFile("conf/defaults.ini")));
}

Command Installation::Server(const std::vector<std::string>& arguments) const {
  std::vector<std::string> words;
  if (geteuid() == 0) {
    EXPECT_EQ(Run({.Arguments = {"chown", "-R", "nobody", home.Path()}}).Output, "");
    words = {"setpriv", "--reuid=nobody", "--regid=nogroup", "--clear-groups", "--pdeathsig=KILL"};
  }
  words.insert(words.end(), {home / "tessaly", "server", "--homepath", home.Path()});
  words.insert(words.end(), arguments.begin(), arguments.end());
  words.insert(words.end(), {"cfg:default.server.http_addr=127.0.0.1", "cfg:default.server.http_port=" + port});
  return {.Arguments = std::move(words), .Directory = "/"};
}

std::unique_ptr<Process> Installation::Start(const Command& command) {
  auto server = std::make_unique<Process>(command);
  server->AwaitOutput("HTTP Server Listen");
  return server;
}

std::string Installation::Stop(Process& server, int signal) {
  server.Signal(signal);
  const Outcome outcome = server.Wait();
  EXPECT_EQ(outcome.Status, 0) << outcome.Output;
  return outcome.Output;
}

}  // namespace lumeris::testkit
