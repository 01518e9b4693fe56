#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/os/descriptor.h"

namespace lumeris::os {

struct ChildCommand {
  std::vector<std::string> Arguments;    ///< The first is the program's path, or a name to look for in PATH.
  std::vector<std::string> Environment;  ///< All of it, each as "NAME=value".
  int Input = 0;                         ///< The descriptor that it reads as its standard input.
  bool MergeErrors = false;              ///< What it writes to standard error comes as standard output.
  bool SparesDescendants = false;        ///< Once it has ended by itself, what it has started lives on.
};

/// A program that runs as a child of this process. It shares nothing with us but its standard input, and gets signals
/// and the terminal's attention only through us. Destroying it kills it and what it has started, unless that is spared
/// or has moved to a process group of its own.
class ChildProcess {
 public:
  struct Output {
    bool IsError = false;  ///< Written to standard error, not to standard output.
    std::string Text;
  };

  static Result<std::unique_ptr<ChildProcess>> Start(const ChildCommand& command);
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;
  ~ChildProcess();

  int ID() const { return id; }

  /// Waits for the next piece of what it writes. Nothing when it has ended and all was read. A flood on one stream
  /// neither holds up the other nor outlasts the context. For one task at a time; a child whose output nobody reads
  /// comes to a stop.
  Result<std::optional<Output>> Read(const Context& ctx);

  // From any thread.

  bool HasEnded() const;

  /// Its exit status, or 128 plus the number of the signal that ended it.
  Result<int> Wait(const Context& ctx) const;

  bool WasEndedBySignal() const;

  /// Does nothing to one that has ended.
  void Signal(int number) const;

  /// Asks it to end, with SIGTERM, and kills it after `timeout`, with all that it has started. False when it had to be
  /// killed.
  bool Stop(Duration timeout) const;

 private:
  ChildProcess(int id, bool sparesDescendants, Descriptor handle, Descriptor output, Descriptor errors)
      : id(id),
        sparesDescendants(sparesDescendants),
        handle(std::move(handle)),
        output(std::move(output)),
        errors(std::move(errors)) {}

  void KillGroup() const;

  const int id;
  const bool sparesDescendants;
  const Descriptor handle;  // Refers to this very process, whoever gets its id later.
  Descriptor output;
  Descriptor errors;
  bool lastWereErrors = false;
  Descriptor watched;  // Ready when there is something to read, or when the process has ended.
};

}  // namespace lumeris::os
