#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/os/child_process.h"

namespace lumeris::testkit {

struct Command {
  std::vector<std::string> Arguments;              ///< The first names the program, which is looked up in PATH.
  std::map<std::string, std::string> Environment;  ///< Added to the test's own.
  std::string Input;                               ///< Its standard input.
  std::string Directory;                           ///< Empty: the test's own.
};

struct Outcome {
  int Status = 0;      ///< The exit status, or 128 plus the number of the signal that ended it.
  std::string Output;  ///< Standard output and standard error together.
};

/// A program that runs beside the test. It is killed when this object goes or the thread that started it ends, so
/// don't start one from a task.
/// Waits that last for minutes throw, with the output so far.
class Process {
 public:
  explicit Process(const Command& command);

  int ID() const { return child->ID(); }

  void Signal(int number) const { child->Signal(number); }

  /// Waits until the program has written `text`, after what earlier calls found, and returns all output so far.
  /// Throws when the program ends without.
  std::string AwaitOutput(std::string_view text);

  Outcome Wait();

 private:
  bool ReadMore();

  const std::unique_ptr<os::ChildProcess> child;
  std::string output;
  size_t searchFrom = 0;
};

/// Runs a program to its end.
Outcome Run(const Command& command);

/// The path of a program of this build, which lies beside the test program.
std::string BuiltProgram(std::string_view name);

}  // namespace lumeris::testkit
