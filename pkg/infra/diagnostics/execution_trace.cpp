/*
 * Streams recorded slices as a JSON list of trace events. Start writes the opening line itself,
 * then creates the recorder and a task that takes the finished slices every WritingPeriod, turns
 * them into events and writes them in one piece. Stop cancels that task, which then writes what is
 * left, closes the list and hands back its result. After Start has opened the list, only the task
 * touches the output and the table of origins, so neither needs a lock.
 */
#include "pkg/infra/diagnostics/execution_trace.h"

#include <sys/resource.h>
#include <unistd.h>

#include <map>

#include "base/errors/stack.h"
#include "base/json/writer.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "pkg/infra/diagnostics/slice_recorder.h"

namespace lumeris::diagnostics {
namespace {

using Kind = tasks::Activity::Kind;

constexpr Duration WritingPeriod = 250ms;

std::string_view CategoryOf(Kind kind) {
  return kind == Kind::Task ? "task" : kind == Kind::Wait ? "wait" : "syscall";
}

double Microseconds(Duration duration) {
  return std::chrono::duration<double, std::micro>(duration).count();
}

/// The innermost frame that tells why: one of the product, or else the nearest to it.
errors::Frame TellingFrame(const CallStack& stack) {
  // The first frame from elsewhere in base/, used if no product frame follows further out.
  std::optional<errors::Frame> general;
  for (const uintptr_t address : stack) {
    for (errors::Frame& frame : errors::FramesAt(address)) {
      // Sources of this repository have relative paths; headers and files with absolute paths are
      // passed over.
      const bool isOurs = frame.File.ends_with(".cpp") && !frame.File.starts_with('/');
      if (!isOurs || frame.File.starts_with("base/tasks/")) {
        continue;
      }
      if (!frame.File.starts_with("base/")) {
        return frame;
      }
      if (!general) {
        general = std::move(frame);
      }
    }
  }
  // With no frame of ours, the outermost one has to do. The stack must not be empty, which
  // SliceEvent checks beforehand.
  return general ? *general : errors::FramesAt(stack.back()).back();
}

/// Writes a JSON list with one event on each line. Viewers also take it without its end, as a crash leaves it.
class EventWriter {
 public:
  explicit EventWriter(io::Writer& output) : output(output) {}

  // This first event has no comma before it. Add puts one in front of each later event, so the
  // list is valid JSON as soon as Close adds the bracket.
  Result<> Open() {
    json::Writer event = BeginEvent("M", "process_name", process, start);
    event.Key("args").BeginObject().Key("name").String(program_invocation_short_name).EndObject();
    const std::string first = TRY(event.EndObject().Finish());
    return output.Write("[\n" + first);
  }

  Result<> Write(const SliceRecorder::Batch& batch) {
    // Read once for the batch, so all of its unfinished slices end at the same moment.
    const Instant now = tasks::Clock::System().Monotonic();
    for (const Slice& slice : batch.Slices) {
      Add(SliceEvent(slice, now));
    }
    if (batch.Dropped > 0) {
      json::Writer mark = BeginEvent("i", text::Format("%d slices dropped", batch.Dropped), process, now);
      mark.Key("s").String("p");
      Add(std::move(mark));
    }
    if (!batch.Slices.empty()) {
      Add(SwitchesEvent(now));
    }
    // Empties `pending` for the next batch, whatever comes of the write.
    return output.Write(std::exchange(pending, {}));
  }

  Result<> Close() { return output.Write("\n]\n"); }

 private:
  // Leaves the object open for further keys; Add or Open ends it. Times count from the start of
  // the trace, so 1.5 ms after it gives a `ts` of 1500.
  json::Writer BeginEvent(std::string_view phase, std::string_view name, pid_t thread, Instant time) const {
    json::Writer event({.Escape = json::Escaping::Unicode});
    event.BeginObject().Key("ph").String(phase).Key("name").String(name);
    event.Key("pid").Int(process).Key("tid").Int(thread).Key("ts").Double(Microseconds(time - start));
    return event;
  }

  void Add(json::Writer event) { pending += ",\n" + MUST(event.EndObject().Finish()); }

  json::Writer SliceEvent(const Slice& slice, Instant now) {
    const errors::Frame* origin = slice.Origin.empty() ? nullptr : &OriginOf(slice.Origin);
    const std::string name = origin != nullptr ? text::Format("%s: %s", slice.Name, origin->Function) : slice.Name;
    // A slice that began before the trace is drawn from the trace's start, as viewers would
    // otherwise get a negative time.
    const Instant from = std::max(slice.Start, start);

    json::Writer event = BeginEvent("X", name, slice.Thread, from);
    event.Key("cat").String(CategoryOf(slice.Kind));
    // An end of `Never` becomes `now`. A slice from 2 ms before the start to 3 ms after it gets a
    // `ts` of 0 and a `dur` of 3000.
    event.Key("dur").Double(Microseconds(std::clamp(slice.End, from, now) - from));
    if (slice.ThreadTimeAtStart && slice.ThreadTimeAtEnd) {
      event.Key("tts").Double(Microseconds(*slice.ThreadTimeAtStart));
      event.Key("tdur").Double(Microseconds(*slice.ThreadTimeAtEnd - *slice.ThreadTimeAtStart));
    }
    event.Key("args").BeginObject();
    if (origin != nullptr) {
      event.Key("at").String(text::Format("%s:%d", origin->File, origin->Line));
    }
    if (slice.End == Never) {
      event.Key("unfinished").Bool(true);
    }
    event.EndObject();
    return event;
  }

  // The numbers are totals since the process began, not since the trace did.
  json::Writer SwitchesEvent(Instant now) const {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    json::Writer event = BeginEvent("C", "context switches", process, now);
    event.Key("args")
        .BeginObject()
        .Key("waiting")
        .Int(usage.ru_nvcsw)
        .Key("pre-empted")
        .Int(usage.ru_nivcsw)
        .EndObject();
    return event;
  }

  const errors::Frame& OriginOf(const CallStack& stack) {
    // Looking up symbols is costly and the same stacks return again and again, so each distinct
    // stack is resolved once per trace.
    const auto [entry, isNew] = origins.try_emplace(stack);
    if (isNew) {
      entry->second = TellingFrame(stack);
    }
    return entry->second;
  }

  io::Writer& output;
  const errors::KeepSymbols keep;
  const pid_t process = getpid();
  const Instant start = tasks::Clock::System().Monotonic();
  std::map<CallStack, errors::Frame> origins;
  std::string pending;
};

}  // namespace

struct ExecutionTrace::State {
  Result<> Record(const Context& ctx) {
    // Otherwise the writer's own sleeps and writes would add slices to every batch.
    recorder->IgnoreThisThread();
    // Sleep fails once the context ends, which leads on to the final batch. A failed write leaves
    // the function at once, with the list unclosed.
    while (tasks::Sleep(ctx, WritingPeriod)) {
      TRY(events.Write(recorder->TakeFinished()));
    }
    // Unlike the batches before, this one includes slices that are still going on.
    TRY(events.Write(recorder->TakeAll()));
    return events.Close();
  }

  EventWriter events;
  std::optional<SliceRecorder> recorder{};
  // The last member, so it is destroyed first: its task uses the other two.
  tasks::Group writing{};
};

ExecutionTrace::ExecutionTrace(io::Writer& output) : state(new State{EventWriter(output)}) {}

// Defined here because the unique_ptr needs the complete State to delete it.
ExecutionTrace::~ExecutionTrace() = default;

Result<std::unique_ptr<ExecutionTrace>> ExecutionTrace::Start(io::Writer& output) {
  std::unique_ptr<ExecutionTrace> trace(new ExecutionTrace(output));
  State& state = *trace->state;
  // Done before the task exists, so a bad output fails Start directly and two threads never write
  // at once.
  TRY(state.events.Open());
  state.recorder.emplace();
  // The reference stays valid when the trace is handed over, since State has its own place on the
  // heap.
  const bool started = state.writing.Start([&state](const Context& ctx) {
    Result<> outcome = state.Record(ctx);
    state.recorder.reset();  // After a failure, nobody would take its slices.
    return outcome;
  });
  if (!started) {
    return state.writing.Wait().Err();
  }
  return trace;
}

Result<> ExecutionTrace::Stop() {
  // Cuts the current sleep short; Wait then returns once the last batch is out.
  state->writing.Cancel();
  return state->writing.Wait();
}

}  // namespace lumeris::diagnostics
