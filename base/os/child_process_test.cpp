#include "base/os/child_process.h"

#include <csignal>

#include "base/os/error.h"
#include "base/testkit/expect.h"

namespace lumeris::os {
namespace {

std::unique_ptr<ChildProcess> Shell(const std::string& script, std::vector<std::string> environment = {}) {
  return MUST(ChildProcess::Start({.Arguments = {"/bin/sh", "-c", script}, .Environment = std::move(environment)}));
}

/// All that it writes from now on, with standard error in brackets.
std::string ReadAll(ChildProcess& child) {
  std::string text;
  while (const auto output = MUST(child.Read({}))) {
    text += output->IsError ? "[" + output->Text + "]" : output->Text;
  }
  return text;
}

TEST(ChildProcess, GetsItsArgumentsAndNothingElseOfOurs) {
  // Signals that we block or ignore would stay so in a program that we start.
  sigset_t blocked;
  sigset_t before;
  sigemptyset(&blocked);
  sigaddset(&blocked, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &blocked, &before);
  const auto handler = std::signal(SIGPIPE, SIG_IGN);
  const auto child = Shell("echo $A; grep SigBlk /proc/self/status; ls /proc/self/fd | wc -l; kill -PIPE $$", {"A=1"});
  std::signal(SIGPIPE, handler);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);

  EXPECT_EQ(ReadAll(*child), "1\nSigBlk:\t0000000000000000\n4\n");
  EXPECT_EQ(MUST(child->Wait({})), 128 + SIGPIPE);
}

TEST(ChildProcess, TellsHowItEnded) {
  const std::tuple<std::string, int, bool> cases[] = {
      {"exit 3", 3, false}, {"exit 137", 128 + SIGKILL, false}, {"kill -KILL $$", 128 + SIGKILL, true}};
  for (const auto& [script, status, bySignal] : cases) {
    const auto child = Shell(script);
    EXPECT_EQ(MUST(child->Wait({})), status);
    EXPECT_EQ(child->WasEndedBySignal(), bySignal);
    EXPECT_TRUE(child->HasEnded());
    EXPECT_EQ(MUST(child->Wait({})), status);
  }
  EXPECT_FAILS(ChildProcess::Start({.Arguments = {"/nowhere"}}), ErrNotExist);
}

TEST(ChildProcess, FindsTheProgramInThePath) {
  const auto child = MUST(ChildProcess::Start({.Arguments = {"echo", "here"}}));
  EXPECT_EQ(ReadAll(*child), "here\n");
  EXPECT_FAILS(ChildProcess::Start({.Arguments = {"no-such-program"}}), ErrNotExist);
}

TEST(ChildProcess, SparesWhatItHasStartedOnceItHasEnded) {
  auto child =
      MUST(ChildProcess::Start({.Arguments = {"sh", "-c", "sleep 1000 & echo $!"}, .SparesDescendants = true}));
  const pid_t grandchild = std::stoi(ReadAll(*child));
  EXPECT_EQ(MUST(child->Wait({})), 0);
  child.reset();
  EXPECT_EQ(kill(grandchild, SIGTERM), 0);
}

TEST(ChildProcess, GivesAllThatWasWrittenBeforeTheEnd) {
  const auto child = Shell("head -c 200000 /dev/zero; echo last words >&2");
  const std::string text = ReadAll(*child);
  EXPECT_EQ(text.size(), 200'000 + sizeof("[last words\n]") - 1);
  EXPECT_THAT(text, testing::HasSubstr("[last words\n]"));
}

TEST(ChildProcess, AFloodHoldsUpNeitherTheOtherStreamNorTheContext) {
  for (const std::string flooded : {">&2", ""}) {
    const auto child = Shell("head -c 200000 /dev/zero " + flooded + "; echo hello " + (flooded.empty() ? ">&2" : ""));
    MUST(child->Wait({}));
    const std::string beginning = MUST(child->Read({}))->Text + MUST(child->Read({}))->Text;
    EXPECT_THAT(beginning, testing::HasSubstr("hello"));
    const CancelScope ended = Context().WithCancel();
    ended.Cancel();
    EXPECT_FAILS(child->Read(ended), ErrCanceled);
  }
}

TEST(ChildProcess, ReadingEndsWithTheContext) {
  const auto child = Shell("exec sleep 1000");
  EXPECT_FAILS(child->Read(Context().WithTimeout(1ms)), ErrDeadlineExceeded);
  EXPECT_FALSE(child->HasEnded());
}

TEST(ChildProcess, StopsWithWhatItHasStarted) {
  const std::tuple<std::string, Duration, bool> cases[] = {
      {"trap 'exit 0' TERM; sleep 1000 & echo $!; wait", 1min, true},
      {"trap '' TERM; sleep 1000 & echo $!; wait", 1ms, false},
  };
  for (const auto& [script, timeout, gracefully] : cases) {
    auto child = Shell(script);
    const pid_t grandchild = std::stoi(MUST(child->Read({}))->Text);
    EXPECT_EQ(child->Stop(timeout), gracefully);
    const pid_t leader = child->ID();
    child.reset();
    EXPECT_EQ(kill(leader, 0), -1);
    // Whoever adopts the grandchild may not have collected it yet.
    const auto state =
        Shell("while grep -qs 'State:.[^Z]' /proc/" + std::to_string(grandchild) + "/status; do :; done");
    EXPECT_EQ(MUST(state->Wait({})), 0);
  }
}

}  // namespace
}  // namespace lumeris::os
