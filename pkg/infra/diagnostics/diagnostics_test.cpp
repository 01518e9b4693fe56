/*
 * Runs the profilers, the trace and the server on real threads, allocations and child processes.
 * Helpers with telling names are put on stacks, and the tests then look for those names in what
 * was recorded. The helpers carry `noipa` because a call that was inlined or cloned could leave no
 * frame of that name. Most checks compare counts that the helpers make predictable, such as one
 * wait for each Lingerer.
 */
#include <algorithm>

#include "base/errors/stack.h"
#include "base/gzip/gzip.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/diagnostics/block_profile.h"
#include "pkg/infra/diagnostics/execution_trace.h"
#include "pkg/infra/diagnostics/heap_profile.h"
#include "pkg/infra/diagnostics/profiling_server.h"
#include "pkg/infra/diagnostics/thread_profiles.h"

namespace lumeris::diagnostics {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

/// The sum of one quantity over the samples that have a function on their stack.
int64_t Total(const Profile& profile, std::string_view function, size_t quantity = 0) {
  // With inlining, one address has several frames; the last is the function that the others were
  // inlined into. Matching the end of the name lets callers leave out the namespaces.
  const auto isWanted = [&](uintptr_t address) {
    return errors::FramesAt(address).back().Function.ends_with(function);
  };
  int64_t total = 0;
  for (const Profile::Sample& sample : profile.Samples) {
    // A sample counts once even if the function is on its stack several times, as in a recursion.
    total += std::ranges::any_of(sample.Stack, isWanted) ? sample.Values.at(quantity) : 0;
  }
  return total;
}

// Burns processor time until its context ends, so samples of running threads must hit it.
[[gnu::noipa]] Result<> Spin(const Context& ctx) {
  while (!ctx.IsDone()) {
  }
  return {};
}

/// Sets `waiting` just before it waits for the end of its context.
[[gnu::noipa]] Result<> Linger(const Context& ctx, tasks::Signal& waiting) {
  std::mutex mutex;
  std::condition_variable never;
  std::unique_lock lock(mutex);
  int looks = 0;
  // The condition stays false, so only the end of the context ends this wait, and its result is of
  // no interest.
  tasks::WaitUntil(ctx, lock, never, [&] {
    // The second look comes from inside the wait.
    if (++looks == 2) {
      waiting.Set();
    }
    return false;
  }).Ignore();
  return {};
}

/// A task that is in `Linger` for as long as this lives.
struct Lingerer {
  // Returns only once the task is about to wait, so a test can look at it without a delay. The
  // trace test also expects this constructor's name as the origin of the task.
  [[gnu::noipa]] Lingerer() {
    Task.Start([this](const Context& ctx) { return Linger(ctx, Waiting); });
    MUST(Waiting.Wait({}));
  }

  // Declared before `Task` and thus destroyed after it, since the task uses it.
  tasks::Signal Waiting;
  tasks::Group Task;
};

[[gnu::noipa]] void Hoard(std::vector<std::unique_ptr<char[]>>& blocks, size_t size) {
  for (auto& block : blocks) {
    // Plain `new char[size]` leaves the bytes unset, which spares the test from writing to all of
    // them.
    block.reset(new char[size]);
  }
}

TEST(ProfileCPU, FindsTheThreadThatComputesAndNotTheOneThatWaits) {
  const Lingerer lingerer;
  tasks::Group busy;
  busy.Start(Spin);
  Profile profile;
  // A short profile may catch no sample of the spinning thread, so it is repeated until one does.
  while (Total(profile, "::Spin") == 0) {
    profile = MUST(ProfileCPU({}, 50ms));
  }
  // The second quantity is the time: each sample stands for one period.
  EXPECT_EQ(Total(profile, "::Spin", 1), Total(profile, "::Spin") * profile.Period);
  // Not compared with zero, because Linger also computes a little before it waits.
  EXPECT_LT(Total(profile, "::Linger"), Total(profile, "::Spin"));
}

TEST(ProfileCPU, IsTakenOneAtATimeAndEndsWithItsContext) {
  tasks::Group rivals;
  // Both ask for an hour. One is refused with ErrBusy, and the test gets past the Wait below only
  // because the other stops with its context.
  for (int i = 0; i < 2; i++) {
    rivals.Start([](const Context& ctx) -> Result<> { return ProfileCPU(ctx, 1h).Err(); });
  }
  EXPECT_FAILS(rivals.Wait(), ErrBusy);
  // Shows that the rivals left the profiler free for the next caller.
  EXPECT_OK(ProfileCPU({}, 1ms));
}

TEST(ProfileThreads, ShowsEveryThreadOnce) {
  const Lingerer lingerers[3];
  const Profile profile = MUST(ProfileThreads({}));
  EXPECT_EQ(Total(profile, "::Linger"), 3);
  // The thread that takes the profile is in it too.
  EXPECT_EQ(Total(profile, "::ProfileThreads"), 1);
  // The frames of the signal handler that collects a stack must not show up in it.
  EXPECT_EQ(Total(profile, "::OnSignal"), 0);
}

TEST(ProfileBlocking, CountsAWaitWhenItIsOver) {
  RecordBlocking();
  // The ledger lasts as long as the process and may hold waits from earlier runs of this test, so
  // only differences count: from 4, two Lingerers lead to 6.
  const int64_t before = Total(ProfileBlocking(), "::Linger");
  {
    const Lingerer lingerers[2];
    // Both are still waiting here, and a wait is filed only at its end.
    EXPECT_EQ(Total(ProfileBlocking(), "::Linger"), before);
  }
  EXPECT_EQ(Total(ProfileBlocking(), "::Linger"), before + 2);
  EXPECT_GT(Total(ProfileBlocking(), "::Linger", 1), 0);
  // The innermost frames belong to the code that reports the wait and should have been cut.
  EXPECT_EQ(Total(ProfileBlocking(), "Activity::End"), 0);
}

TEST(ProfileHeap, EstimatesWhatWasAllocatedAndWhatIsStillInUse) {
  enum { AllocatedObjects, AllocatedBytes, ObjectsInUse, BytesInUse };
  if (ProfileHeap().Is(ErrNoHeapProfile)) {
    GTEST_SKIP() << "The sanitizer has its own allocator.";
  }
  // About 1,000 samples, so a quarter is eight standard deviations.
  constexpr double Count = 8000;
  // 8,000 blocks of 64 KiB are 500 MiB, and 500 MiB divided by 512 KiB is 1,000.
  constexpr double Size = 64 << 10;
  std::vector<std::unique_ptr<char[]>> blocks(Count);
  Hoard(blocks, Size);
  const Profile full = MUST(ProfileHeap());
  EXPECT_NEAR(Total(full, "::Hoard", ObjectsInUse), Count, Count / 4);
  EXPECT_NEAR(Total(full, "::Hoard", BytesInUse), Count * Size, Count * Size / 4);

  blocks.clear();
  const Profile empty = MUST(ProfileHeap());
  // Exactly zero and not just near it, because a sampled block that is freed takes its whole
  // estimate with it.
  EXPECT_EQ(Total(empty, "::Hoard", BytesInUse), 0);
  // What was allocated never goes down by a release.
  EXPECT_EQ(Total(empty, "::Hoard", AllocatedBytes), Total(full, "::Hoard", AllocatedBytes));
}

[[gnu::noipa]] CallStack Here() {
  return StackFrom(__builtin_return_address(0));
}

TEST(ToPprof, IsReadByAnotherDecoder) {
  // An address inside this test. The sample below holds it twice, so the encoder has to write one
  // location and refer to it twice.
  const uintptr_t here = Here().front();
  const Profile profile{.Quantities = {{"cpu", "nanoseconds"}},
                        .Samples = {{{here, here}, {42}, "7 task"}},
                        .Period = 10,
                        .Comments = {"A remark."}};
  // Decoding with protoc and the schema checks the bytes independently of the code that wrote
  // them.
  const testkit::Outcome decoded = testkit::Run(
      {.Arguments = {"protoc", "--decode=lumeris.diagnostics.pprof.Profile", "pkg/infra/diagnostics/profile.proto"},
       .Input = MUST(gzip::Decompress(ToPprof(profile), 1 << 20))});
  ASSERT_EQ(decoded.Status, 0) << decoded.Output;

  std::vector<std::string> strings;
  std::string flat;
  for (const std::string& line : text::Split(decoded.Output, "\n")) {
    if (line.starts_with("string_table: ")) {
      // The table is printed in order, so the position in `strings` is the number that other
      // fields use. The text is what stands between the first two quotes.
      strings.push_back(text::Split(line, "\"").at(1));
    }
    // Joins the trimmed lines with single spaces, so a whole nested message can be found as one
    // substring.
    flat += std::string(text::TrimSpace(line)) + " ";
  }
  // A text that is not in the table yields the table's size, which no field refers to, so the
  // match below fails.
  const auto indexOf = [&](std::string_view text) { return std::ranges::find(strings, text) - strings.begin(); };
  const errors::Frame frame = errors::FramesAt(here).front();
  EXPECT_THAT(frame.Function, HasSubstr("IsReadByAnotherDecoder"));
  EXPECT_EQ(indexOf(""), 0);
  // Locations and functions are numbered from 1, strings from 0. The address is `here - 1`, which
  // lies in the call and not behind it.
  for (const std::string& expected : {
           text::Format("sample_type { type: %d unit: %d }", indexOf("cpu"), indexOf("nanoseconds")),
           text::Format("sample { location_id: 1 location_id: 1 value: 42 label { key: %d str: %d } }",
                        indexOf("thread"), indexOf("7 task")),
           text::Format("location { id: 1 mapping_id: 1 address: %d line { function_id: 1 line: %d } }", here - 1,
                        frame.Line),
           text::Format("function { id: 1 name: %d filename: %d }", indexOf(frame.Function),
                        indexOf("pkg/infra/diagnostics/diagnostics_test.cpp")),
           text::Format("period: 10 comment: %d", indexOf("A remark.")),
       }) {
    EXPECT_THAT(flat, HasSubstr(expected));
  }
}

TEST(ExecutionTrace, HoldsTasksWaitsAndSystemCalls) {
  const testkit::TempFolder folder;
  io::StringWriter output;
  const auto trace = MUST(ExecutionTrace::Start(output));
  {
    // Ends with this scope, before the trace stops, so its task and wait must have complete
    // slices.
    const Lingerer finished;
  }
  folder.Write("file", "content");
  // Still lingers when the trace stops, so its slices must be marked as unfinished.
  const Lingerer unfinished;
  ASSERT_OK(trace->Stop());

  EXPECT_OK(json::Parse(output.Text));
  const std::vector<std::string> events = text::Split(output.Text, "\n");
  // Each kind must occur exactly once finished and once unfinished.
  for (const char* name : {R"("task: [^"]*::Lingerer")", R"("wait: [^"]*::Linger")"}) {
    EXPECT_THAT(events, Contains(AllOf(ContainsRegex(name), HasSubstr("tdur"), Not(HasSubstr("unfinished")))).Times(1));
    EXPECT_THAT(events, Contains(AllOf(ContainsRegex(name), HasSubstr("unfinished"))).Times(1));
  }
  EXPECT_THAT(events, Contains(ContainsRegex(R"("name":"write".*"cat":"syscall")")));
}

TEST(ExecutionTrace, ReportsAFailingOutput) {
  // Every write to this device fails for lack of space, so the opening line already fails and
  // Start has to report it.
  os::File full = MUST(os::File::Create("/dev/full", 0666));
  EXPECT_FAILS(ExecutionTrace::Start(full), HasSubstr("no space left"));

  // Accepts the opening line and fails from the second write on, so the failure arises in the
  // writing task and has to come out of Stop.
  struct FillingUp final : io::Writer {
    Result<> Write(std::string_view) override { return writes++ == 0 ? Result<>() : io::ErrTooLarge; }
    int writes = 0;
  } output;
  EXPECT_FAILS(MUST(ExecutionTrace::Start(output))->Stop(), io::ErrTooLarge);
}

TEST(ProfilingServer, AnswersAndKeepsItsAddress) {
  const std::string address = text::Format("127.0.0.1:%d", testkit::FreePort());
  const auto server = MUST(ProfilingServer::Start(address));
  // The patterns apply to the body followed by a space and the status code, which curl adds at the
  // end.
  const std::pair<const char*, const char*> cases[] = {
      {"", "/debug/pprof/heap.* 200$"},
      {"profile?seconds=0.01", "^\x1f\x8b"},
      {"threads?debug=1", "ProfileThreads\n\tpkg/infra/diagnostics/thread_profiles.cpp:[0-9]+\n.* 200$"},
      {"block?debug=1", "Every finished wait.* 200$"},
      {"trace?seconds=0.01", "^\\[\n.*\n]\n 200$"},
      {"profile?seconds=nan", " 400$"},
      {"trace?seconds=1e30", " 400$"},
      {"other", " 404$"},
  };
  for (const auto& [target, pattern] : cases) {
    const std::string url = address + "/debug/pprof/" + target;
    EXPECT_THAT(testkit::Run({.Arguments = {"curl", "-sS", "--noproxy", "*", "-w", " %{http_code}", url}}).Output,
                ContainsRegex(pattern));
  }
  // The first server is still alive and holds the port.
  EXPECT_FAILS(ProfilingServer::Start(address), HasSubstr("address already in use"));
}

}  // namespace
}  // namespace lumeris::diagnostics
