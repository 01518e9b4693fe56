#pragma once

#include <memory>
#include <string_view>

#include "base/context/context.h"
#include "base/json/value.h"

/// Small scripts in ECMAScript 5, with parts of later editions but no arrow functions. They may come from anybody: none
/// reaches outside, calls deeper than 64 functions, or takes more time or memory than it is given.
namespace lumeris::script {

inline constexpr errors::Named ErrTimeout{"timeout"};

/// Scripts that share their global variables. For one task at a time.
class Runtime {
 public:
  /// How much the variables and all that the scripts make may take.
  static constexpr size_t MaxMemory = size_t{64} << 20U;

  Runtime();
  ~Runtime();

  /// Sets a global variable. Fails only for want of memory.
  Result<> SetText(std::string_view name, std::string_view text);

  /// The value of the script's last statement: null, a boolean, a number or a text. A list, an object or a function
  /// comes as an empty object. Fails with what the script throws, and with `ErrTimeout` when it has not ended within
  /// 100 ms.
  Result<json::Value> Run(const Context& ctx, std::string_view script);

 private:
  class Engine;

  const std::unique_ptr<Engine> engine;
};

}  // namespace lumeris::script
