#pragma once

#include <memory>

#include "base/io/io.h"

namespace lumeris::diagnostics {

/// Records what the process's threads do, as JSON in the Trace Event format that common trace viewers open.
///
/// It holds a slice for each `tasks::Activity`: tasks, named after who started them; the turns of event loops; waits,
/// named after who waits; and the system calls of our own file and socket code, but not those inside libraries. A slice
/// also tells its processor time; the rest of it was spent waiting or pre-empted. A counter gives context switches.
///
/// Several may run at once. Slices are written a few times a second; when the output cannot keep up some are dropped,
/// and a mark in the trace says how many.
class ExecutionTrace {
 public:
  /// Until `Stop`, `output` is written to by a task of the trace.
  static Result<std::unique_ptr<ExecutionTrace>> Start(io::Writer& output);
  ~ExecutionTrace();

  /// Writes the rest, with what is still going on, and returns the first failure of the output. Call it at most once.
  Result<> Stop();

 private:
  struct State;

  explicit ExecutionTrace(io::Writer& output);

  std::unique_ptr<State> state;
};

}  // namespace lumeris::diagnostics
