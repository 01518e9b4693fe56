/*
 * Turns the exception being handled into an error with a readable stack, naming the demangled type
 * where the exception is of no known kind.
 */
#include "base/errors/guard.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>

#include "base/errors/stack.h"

namespace lumeris::errors {

std::string Demangle(const char* symbol) {
  if (symbol == nullptr) {
    return {};
  }
  // The demangler allocates with malloc, hence free. For a name it can't read it returns null, and
  // the symbol stays as it is.
  const std::unique_ptr<char, decltype(&std::free)> readable(abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr),
                                                             &std::free);
  return readable ? readable.get() : symbol;
}

std::string FormatStack(const std::vector<Frame>& frames) {
  std::string out;
  for (const Frame& frame : frames) {
    if (!frame.File.empty() && !frame.File.starts_with("/usr/")) {
      out += text::Format("%s\n\t%s:%d\n", frame.Function, frame.File, frame.Line);
    }
  }
  return out;
}

Caught CurrentException() {
  std::string stack = FormatStack(StackOfLastThrow());
  try {
    // Throws the handled exception again to sort it by type; outside a handler this would end the
    // program.
    throw;
  } catch (const HardFailure& failure) {
    return {failure.Cause(), std::move(stack)};
  } catch (const std::exception& exception) {
    return {New(exception.what()), std::move(stack)};
  } catch (...) {
    return {Format("exception of type %s", Demangle(abi::__cxa_current_exception_type()->name())), std::move(stack)};
  }
}

}  // namespace lumeris::errors
