#pragma once

#include <functional>
#include <memory>

#include "base/errors/result.h"

namespace lumeris::net {

/// Calls a function whenever a socket has got input, without a thread that waits for it. The function takes all there
/// is, since what it leaves is not announced again. It never runs twice at once, and may wait.
class InputWatch {
 public:
  /// The descriptor must outlive the watch.
  static Result<std::unique_ptr<InputWatch>> Start(int descriptor, std::function<void()> onInput);
  ~InputWatch() { Stop(); }

  /// Has the function called soon, input or not. Does nothing once it is stopped.
  void Wake();

  /// When it returns, the function is not running and won't run again.
  void Stop();

 private:
  class Function;
  explicit InputWatch(std::shared_ptr<Function> function) : function(std::move(function)) {}

  const std::shared_ptr<Function> function;
};

}  // namespace lumeris::net
