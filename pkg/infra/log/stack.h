#pragma once

#include <string>
#include <vector>

namespace lumeris::log {

/// The calls on this thread's stack, innermost first, as "[file.cpp:12 other.cpp:34]". With a `skip` of 1 the first is
/// the caller's own line.
std::string Stack(int skip);

/// A value for `Logger::WithSuffix` that prints as the `Stack` of whoever is writing the record.
struct StackCaller {
  /// Beginnings of paths, such as "brelko/". Calls in these files only pass records on: the stack starts beyond them.
  std::vector<std::string> Intermediaries;

  std::string String() const;
};

}  // namespace lumeris::log
