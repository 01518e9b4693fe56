#pragma once

#include <functional>
#include <memory>

#include "base/errors/result.h"
#include "base/time/duration.h"

namespace lumeris {

inline constexpr errors::Named ErrCanceled{"context canceled"};
inline constexpr errors::Named ErrDeadlineExceeded{"context deadline exceeded"};

/// Names a value of type T in a context. Its address is its identity:
///
///   inline constexpr ContextKey<std::string> RouteNameKey;
template <class T>
struct ContextKey {
  constexpr ContextKey() = default;
  ContextKey(const ContextKey&) = delete;
  ContextKey& operator=(const ContextKey&) = delete;
};

class CancelScope;
class Cancellation;
class Subscription;

/// The operation context, first in every call that can wait: cancellation, a deadline, and values under typed keys.
///
/// Immutable, cheap to copy and safe to share between threads. Deriving a context never changes its parent; when a
/// parent ends, everything derived from it ends too. Every wait in the system ends when its context does.
class Context {
 public:
  /// The background context: it never ends and holds no values.
  Context() = default;
  static Context Background() { return {}; }

  bool IsDone() const;

  /// Ok while the operation may go on, then `ErrCanceled` or `ErrDeadlineExceeded`: `TRY(ctx.Check());`.
  Result<> Check() const;

  /// Like `Check`, but with the reason given to the first `Cancel`, where there was one.
  Result<> Reason() const;

  /// False when nothing can ever end this context, so that a wait need not watch it.
  bool CanEnd() const { return cancellation != nullptr; }

  /// When it ends by itself, or `Never`.
  Instant Deadline() const;

  /// Calls `callback` once when the context ends: at once if it already has, else on the thread that ends it. The
  /// callback must be quick and must not wait. It is not running, and won't run, once the subscription is destroyed.
  [[nodiscard]] Subscription OnDone(std::function<void()> callback) const;

  /// A child that can also be ended on its own, and is when its scope is destroyed.
  [[nodiscard]] CancelScope WithCancel() const;
  [[nodiscard]] CancelScope WithTimeout(Duration timeout) const;
  [[nodiscard]] CancelScope WithDeadline(Instant deadline) const;

  /// The same values without cancellation or deadline, for work that outlives its caller.
  [[nodiscard]] Context Detached() const;

  template <class T>
  [[nodiscard]] Context With(const ContextKey<T>& key, std::type_identity_t<T> value) const {
    Context child;
    child.cancellation = cancellation;
    child.values = std::make_shared<const TypedEntry<T>>(Entry{&key, values}, std::move(value));
    return child;
  }

  /// The innermost value under `key`, or null. It lives as long as this context.
  template <class T>
  const T* Value(const ContextKey<T>& key) const {
    const Entry* entry = Find(&key);
    return entry != nullptr ? &static_cast<const TypedEntry<T>*>(entry)->value : nullptr;
  }

 private:
  friend class CancelScope;

  struct Entry {
    const void* key;
    std::shared_ptr<const Entry> outer;
  };

  template <class T>
  struct TypedEntry : Entry {
    TypedEntry(Entry entry, T value) : Entry(std::move(entry)), value(std::move(value)) {}
    T value;
  };

  const Entry* Find(const void* key) const;

  std::shared_ptr<Cancellation> cancellation;
  std::shared_ptr<const Entry> values;
};

/// A callback registered with `Context::OnDone`.
class Subscription {
 public:
  Subscription();
  Subscription(Subscription&&) noexcept;
  Subscription& operator=(Subscription&&) noexcept;
  ~Subscription();

 private:
  friend class Context;
  struct Registration;

  std::unique_ptr<Registration> registration;
};

/// A context together with the right to end it. Pass it wherever a `Context` is taken; copies made that way stay
/// valid after the scope is gone, as contexts that have ended.
class CancelScope : public Context {
 public:
  /// A scope that holds nothing yet: the background context, with a `Cancel` that does nothing.
  CancelScope();
  CancelScope(CancelScope&&) noexcept;
  CancelScope& operator=(CancelScope&&) noexcept;
  ~CancelScope();

  /// Ends the context, from any thread. Only the first end counts.
  void Cancel() const;
  void Cancel(Error reason) const;

 private:
  friend class Context;
  struct Alarm;

  CancelScope(const Context& parent, Instant deadline);

  std::shared_ptr<Cancellation> own;  ///< Since `cancellation` goes when the scope is moved into a plain `Context`.
  Subscription toParent;
  std::unique_ptr<Alarm> alarm;
};

}  // namespace lumeris
