#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/errors/result.h"
#include "base/tmpl/value.h"

namespace lumeris::tmpl {

/// As a function's last parameter: all the remaining arguments.
using Arguments = std::span<const Value>;

namespace detail {

/// One argument in the type of its parameter.
template <class T>
class Parameter {
 public:
  /// Takes its argument off the front.
  Result<> Bind(Arguments& arguments, Budget& budget) {
    if constexpr (std::is_same_v<T, Arguments>) {
      converted = arguments;
      return {};
    } else {
      const Value& argument = arguments.front();
      arguments = arguments.subspan(1);
      if constexpr (std::is_same_v<T, Value>) {
        found = &argument;
        return {};
      } else {
        found = argument.As<Stored>();
        // Whoever asks for a list or a map of a certain type is going to walk it.
        return found != nullptr ? budget.Charge(argument.GetKind() == Value::Kind::Text ? 0 : argument.Length())
                                : argument.AssignTo(records::Ref::To(converted), budget);
      }
    }
  }

  const auto& Get() const { return found != nullptr ? *found : converted; }

 private:
  using Stored = std::conditional_t<std::is_same_v<T, std::string_view>, std::string, T>;

  const Stored* found = nullptr;
  Stored converted{};
};

template <>
class Parameter<Budget> {
 public:
  Result<> Bind(Arguments& /*arguments*/, Budget& budget) {
    found = &budget;
    return {};
  }

  Budget& Get() const { return *found; }

 private:
  Budget* found = nullptr;
};

template <class T>
Result<Value> Answer(T answer) {
  if constexpr (std::is_convertible_v<T, Value> && !std::is_same_v<T, json::Value>) {
    return Value(std::move(answer));
  } else {
    return Value::Own(std::move(answer));
  }
}

template <class T>
Result<Value> Answer(Result<T> answer) {
  return Answer(TRY(std::move(answer)));
}

}  // namespace detail

/// Something that templates can call, made from a function, a lambda or a pointer to a constant method, whose receiver
/// is then the first argument. Parameters are `Value`, `std::string_view`, any described type or, last, `Arguments`;
/// the result is anything a `Value` can hold or keep, or a `Result` of that. Several tasks may call it at once.
///
/// The execution is charged for the arguments and, afterwards, for the result. A function whose work or result can be
/// far larger than its arguments (a replacement in each place of a text) also has a parameter `Budget&`, which takes no
/// argument, and charges it as it goes. Regular expressions are compiled through it.
class Function {
 public:
  template <class Callable>
    requires(!std::is_same_v<Callable, Function>)
  Function(Callable callable) {
    Wrap(callable, static_cast<decltype(SignatureOf(callable))*>(nullptr));
  }

  /// Error messages don't count the first `receivers` arguments, which a template hasn't written as such.
  Result<Value> operator()(Budget& budget, Arguments arguments, size_t receivers = 0) const;

 private:
  template <class Callable>
  static auto SignatureOf(const Callable& callable) -> decltype(std::function(callable));
  template <class Answer, class Receiver, class... Parameters>
  static auto SignatureOf(Answer (Receiver::*)(Parameters...) const) -> std::function<Answer(Receiver, Parameters...)>;

  template <class Callable, class Answer, class... Parameters>
  void Wrap(Callable callable, std::function<Answer(Parameters...)>* /*signature*/) {
    variadic = (std::is_same_v<std::remove_cvref_t<Parameters>, Arguments> || ...);
    fixedCount = sizeof...(Parameters) - (variadic ? 1 : 0) - (size_t{std::is_same_v<Parameters, Budget&>} + ... + 0);
    call = [callable](Budget& budget, Arguments arguments) {
      std::tuple<detail::Parameter<std::remove_cvref_t<Parameters>>...> parameters;
      return std::apply([&](auto&... parameter) { return Invoke(callable, budget, arguments, parameter...); },
                        parameters);
    };
  }

  template <class Callable, class... Parameters>
  static Result<Value> Invoke(const Callable& callable, [[maybe_unused]] Budget& budget,
                              [[maybe_unused]] Arguments arguments, Parameters&... parameters) {
    Result<> bound;
    ((bound = bound ? parameters.Bind(arguments, budget) : bound), ...);
    TRY(bound);
    return detail::Answer(std::invoke(callable, parameters.Get()...));
  }

  std::function<Result<Value>(Budget&, Arguments)> call;
  size_t fixedCount = 0;
  bool variadic = false;
};

using FuncMap = std::map<std::string, Function, std::less<>>;

/// The facet of types whose methods templates may call:
///
///   struct Alert {
///     bool HasLabel(std::string_view name) const;
///     static tmpl::FuncMap TemplateMethods() { return {{"HasLabel", &Alert::HasLabel}}; }
///   };
///   DESCRIBE_WITH(Alert, FACETS(tmpl::Methods), ...);       // or DESCRIBE_AS_WITH, for a list or a map
struct Methods {
  FuncMap ByName;

  template <class T>
  static const void* For() {
    static const Methods table{T::TemplateMethods()};
    return &table;
  }
};

}  // namespace lumeris::tmpl
