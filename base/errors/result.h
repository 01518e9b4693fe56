#pragma once

#include <optional>
#include <type_traits>
#include <utility>

#include "base/errors/error.h"

namespace lumeris {

template <class T = void>
class Result;

/// Success, or the error that says why not. `return {};` is success.
template <>
class [[nodiscard]] Result<void> {
 public:
  Result() = default;
  Result(Error error) : error(std::move(error)) {}
  Result(const errors::Named& error) : error(Error(error)) {}

  bool Ok() const { return !error.has_value(); }
  explicit operator bool() const { return Ok(); }

  /// The error of a result that failed.
  const Error& Err() const {
    if (!error) {
      errors::Fail("the error of a successful result was asked for");
    }
    return *error;
  }

  /// Whether it failed with `target`, directly or as a cause.
  bool Is(const Error& target) const { return error && error->Is(target); }

  /// Throws with the error, if there is one.
  void Take() const {
    if (error) {
      errors::Fail(*error);
    }
  }

  /// Says that a failure does not matter here.
  void Ignore() const {}

 private:
  std::optional<Error> error;
};

/// A value, or the error that says why there is none. Reading the value of a failed result throws with its error.
template <class T>
class [[nodiscard]] Result {
 public:
  Result() : value(std::in_place) {}
  Result(Error error) : status(std::move(error)) {}
  Result(const errors::Named& error) : status(error) {}

  template <class U = T>
    requires(!std::is_convertible_v<U, Error> && !std::is_same_v<std::remove_cvref_t<U>, Result> &&
             std::is_convertible_v<U, T>)
  Result(U&& value) : value(std::in_place, std::forward<U>(value)) {}

  bool Ok() const { return value.has_value(); }

  explicit operator bool() const {
    static_assert(!std::is_same_v<T, bool>, "say Ok() or take the value: this test would be read as the value's");
    return Ok();
  }

  const Error& Err() const { return status.Err(); }
  bool Is(const Error& target) const { return status.Is(target); }

  /// The outcome without the value.
  Result<> Status() const { return status; }

  T& operator*() & { return *operator->(); }
  const T& operator*() const& { return *operator->(); }
  T operator*() && { return std::move(*this).Take(); }

  T* operator->() {
    status.Take();
    return &*value;
  }

  const T* operator->() const {
    status.Take();
    return &*value;
  }

  T Take() const& { return *operator->(); }
  T Take() && { return std::move(*operator->()); }

  T Or(T fallback) const& { return value ? *value : std::move(fallback); }
  T Or(T fallback) && { return value ? std::move(*value) : std::move(fallback); }
  /// For where a failure only means that there is no value.
  std::optional<T> OrNothing() const { return value; }

  void Ignore() const {}

 private:
  std::optional<T> value;
  Result<> status;
};

}  // namespace lumeris

/// The value of a result; on a failure, returns its error from the enclosing function.
///
/// Never inside an initialiser's braces or a lambda's capture list: members built before it would not be destroyed.
#define TRY(...)                      \
  ({                                  \
    auto triedResult = (__VA_ARGS__); \
    if (!triedResult.Ok()) {          \
      return triedResult.Err();       \
    }                                 \
    std::move(triedResult).Take();    \
  })

/// Like TRY, but on a failure returns the second argument, in which `error` names the failure:
///
///   auto user = TRY_OR(users.GetByID(ctx, id), response::Error(500, "Failed to get user", error));
///   TRY_OR(file.Sync(), errors::Format("failed to save: %w", error));
#define TRY_OR(result, ...)                                               \
  ({                                                                      \
    auto triedResult = (result);                                          \
    if (!triedResult.Ok()) {                                              \
      [[maybe_unused]] const ::lumeris::Error& error = triedResult.Err(); \
      return __VA_ARGS__;                                                 \
    }                                                                     \
    std::move(triedResult).Take();                                        \
  })

/// The value of a result that cannot have failed unless the program is wrong; throws otherwise. Tests use it too.
#define MUST(...) (__VA_ARGS__).Take()
