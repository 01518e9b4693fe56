/*
 * Tests the handler against sockets that play the daemon, and finally against a running rsyslogd.
 * Most tests listen, connect with `Init`, send records and compare what `Receive` reads. A manual
 * clock moves just the pause between probes. How long a send takes is measured by the system's
 * clock, so the tests make a daemon slow with a full socket or with a limit of zero.
 */
#include "pkg/infra/log/syslog_output.h"

#include <unistd.h>

#include "base/net/listener.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::log {
namespace {

using logging::Level;
using testing::MatchesRegex;

Result<> Send(SysLogHandler& handler, std::initializer_list<text::Arg> record) {
  return handler.Log(record);
}

// Expects a datagram socket, where one read yields one message; anything beyond 1000 bytes would
// be cut off. The timeout keeps a missing message from blocking the test for ever.
std::string Receive(net::Conn& connection) {
  std::string message(1000, '\0');
  message.resize(MUST(connection.Read(Context().WithTimeout(1min), message)));
  return message;
}

TEST(Syslog, FramesMessagesForARemoteDaemon) {
  const auto daemon = MUST(net::ListenPacket({}, net::Network::UDP, "127.0.0.1:0"));
  SysLogHandler handler(
      {.Network = "udp4", .Address = daemon->LocalAddr().String(), .Facility = "daemon", .Tag = "tag"});
  ASSERT_OK(handler.Init());
  // The facility "daemon" is 3 * 8 = 24, to which the severities 3, 4, 6 and 7 are added.
  const std::pair<Level, int> cases[] = {{Level::Error, 27}, {Level::Warn, 28}, {Level::Info, 30}, {Level::Debug, 31}};
  for (const auto& [level, priority] : cases) {
    ASSERT_OK(Send(handler, {"level", level}));
    EXPECT_THAT(Receive(*daemon), MatchesRegex(text::Format("<%d>[-0-9]{10}T[-+:0-9Z]+ %s tag\\[%d\\]: level=%s\n",
                                                            priority, MUST(os::Hostname()), getpid(), level)));
  }
  EXPECT_OK(handler.Close());
  // A closed handler refuses the record instead of dialling again, though the daemon still
  // listens.
  EXPECT_FALSE(Send(handler, {"k", 1}).Ok());
}

TEST(Syslog, FindsALocalDaemonAgainAfterItsRestart) {
  const testkit::TempFolder folder;
  auto daemon = MUST(net::ListenPacket({}, net::Network::UnixDatagram, folder / "log"));
  // The unknown facility becomes local7, 23 * 8 = 184. The records have no level and so count as
  // Info, 6, which makes the 190 expected below.
  SysLogHandler handler({.Network = "unix", .Address = folder / "log", .Facility = "unheard of"});
  ASSERT_OK(handler.Init());

  daemon.reset();
  // Closing a socket leaves its file behind, and a new one can't be bound to a path that exists.
  os::Remove(folder / "log").Ignore();
  // Neither the old connection nor a new one works. This fails quickly, so the handler doesn't
  // fall silent and the next record is sent at once.
  EXPECT_FALSE(Send(handler, {"k", 1}).Ok());

  daemon = MUST(net::ListenPacket({}, net::Network::UnixDatagram, folder / "log"));
  ASSERT_OK(Send(handler, {"k", 2}));
  EXPECT_THAT(Receive(*daemon), MatchesRegex("<190>[A-Z][a-z]{2} [ 0-9][0-9] [:0-9]{8} [^ ]*_test\\[[0-9]+\\]: k=2\n"));
}

TEST(Syslog, NobodyWaitsForADaemonThatHangs) {
  const testkit::TempFolder folder;
  const auto daemon = MUST(net::ListenPacket({}, net::Network::UnixDatagram, folder / "log"));
  testkit::ManualClock clock;
  // The timeout must exceed the 100 ms of `SlowFailure`, or running into it would not silence the
  // handler.
  SysLogHandler handler({.Network = "unix", .Address = folder / "log", .Timeout = 200ms, .Clock = clock});
  ASSERT_OK(handler.Init());
  testing::internal::CaptureStderr();
  int queued = 0;
  // Nobody reads, so the socket's queue fills up until a write times out. That failure ends the
  // loop and begins the silence.
  while (Send(handler, {"k", queued})) {
    ++queued;  // Until it has no room for more.
  }
  // Were each of these to wait for just one timeout, the loop would take 200 s.
  for (int dropped = 0; dropped < 1000; ++dropped) {
    ASSERT_OK(Send(handler, {"dropped", dropped}));
  }
  // Empties the queue, which makes room for the probe. As the probe's message comes right after
  // these, none of the dropped records was sent.
  for (int record = 0; record < queued; ++record) {
    EXPECT_THAT(Receive(*daemon), testing::HasSubstr(text::Format(": k=%d\n", record)));
  }
  // Exactly the length of the pause, which is enough. The record then travels with the probe's
  // task, so `Send` returns before it is written.
  clock.Advance(30s);
  ASSERT_OK(Send(handler, {"probe", 1}));
  EXPECT_THAT(Receive(*daemon), testing::HasSubstr(": probe=1\n"));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::StartsWith("SysLogHandler: records are dropped"));
}

TEST(Syslog, NobodyWaitsForADaemonThatTakesItsTime) {
  const testkit::TempFolder folder;
  const auto daemon = MUST(net::ListenPacket({}, net::Network::UnixDatagram, folder / "log"));
  testkit::ManualClock clock;
  // Any successful write takes longer than zero, so the first one already silences the handler
  // although the daemon has the message.
  SysLogHandler handler({.Network = "unix", .Address = folder / "log", .LongestSuccess = 0s, .Clock = clock});
  ASSERT_OK(handler.Init());
  testing::internal::CaptureStderr();
  ASSERT_OK(Send(handler, {"k", 1}));
  ASSERT_OK(Send(handler, {"k", 2}));
  clock.Advance(30s);
  ASSERT_OK(Send(handler, {"k", 3}));
  // The second record was reported as logged but dropped, so the third follows the first directly.
  for (const std::string_view received : {": k=1\n", ": k=3\n"}) {
    EXPECT_THAT(Receive(*daemon), testing::HasSubstr(received));
  }
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("until the daemon takes one: it needed "));
}

TEST(Syslog, IsUnderstoodByARealDaemon) {
  const testkit::TempFolder folder;
  const int port = testkit::FreePort();
  // Doubled percent signs come out of `Format` as single ones, which rsyslog needs around its
  // property names. The template prints how the daemon has understood facility, severity and tag.
  const std::string config = text::Format(R"(
    global(processInternalMessages="on")
    module(load="imuxsock" SysSock.Use="off")
    input(type="imuxsock" Socket="%s")
    module(load="imtcp")
    input(type="imtcp" address="127.0.0.1" port="%d")
    template(name="fields" type="string" string="%%syslogfacility-text%%.%%syslogseverity-text%% %%programname%%:%%msg%%\n")
    action(type="omfile" file="/dev/stderr" template="fields")
  )",
                                          folder / "log", port);
  testkit::Process daemon(
      {.Arguments = {"/usr/sbin/rsyslogd", "-n", "-iNONE", "-f", folder.Write("rsyslog.conf", config)}});
  // The sockets must be open before the handlers connect.
  daemon.AwaitOutput("] start");

  SysLogHandler local({.Network = "unix", .Address = folder / "log", .Facility = "local3", .Tag = "near"});
  ASSERT_OK(local.Init());
  ASSERT_OK(Send(local, {"level", Level::Warn, "msg", "two\nlines"}));
  // In this raw string \n is a backslash and an n: the line break in the value arrives escaped,
  // and the record stays one line.
  daemon.AwaitOutput(R"(local3.warning near: level=warn msg="two\nlines")");

  // Also covers the frame for remote daemons, where the host's name precedes the tag: the daemon
  // must still find "far" as the program.
  SysLogHandler remote({.Network = "tcp",
                        .Address = text::Format("127.0.0.1:%d", port),
                        .Facility = "user",
                        .Tag = "far",
                        .Format = FormatJSON});
  ASSERT_OK(remote.Init());
  ASSERT_OK(Send(remote, {"level", Level::Error}));
  daemon.AwaitOutput(R"(user.err far: {"level":"error"})");
}

}  // namespace
}  // namespace lumeris::log
