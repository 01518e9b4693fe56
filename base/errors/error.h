#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>
#include <vector>

#include "base/text/format.h"

namespace lumeris {

namespace errors {

/// An error that callers recognise. Its address is its identity, so it exists before any service does:
///
///   inline constexpr errors::Named ErrUserNotFound{"user not found"};
struct Named {
  constexpr explicit Named(std::string_view text) : Text(text) {}
  Named(const Named&) = delete;
  Named& operator=(const Named&) = delete;

  std::string_view Text;
};

struct Node;

}  // namespace errors

/// A failure: a named constant, or a shared immutable node with a text, its causes and perhaps a payload. Cheap to
/// copy, safe to share between threads, and never empty: "no error" is an ok `Result` or an empty `std::optional`.
///
/// An error is recognised through its causes by identity (`Is`) or by the type of a payload (`As`), never by its text.
class [[nodiscard]] Error {
 public:
  Error(const errors::Named& named) : named(&named) {}
  explicit Error(std::shared_ptr<const errors::Node> node) : node(std::move(node)) {}

  std::string_view Text() const;

  /// The name of the type behind it, for messages to developers.
  std::string TypeName() const;

  /// The errors that this one wraps directly.
  std::span<const Error> Causes() const;

  /// Whether this error or one of its causes equals `target`, or has a payload whose own `Is` accepts it.
  bool Is(const Error& target) const;

  /// The first payload of type T in this error and its causes, or null. It lives as long as the error.
  template <class T>
  const T* As() const {
    return static_cast<const T*>(FindPayload(typeid(T)));
  }

  /// The payload of this very error if it is a T, without looking at the causes.
  template <class T>
  const T* Payload() const {
    return static_cast<const T*>(OwnPayload(typeid(T)));
  }

  /// The same error, or payloads of one type that compare equal. Does not look at the causes.
  bool operator==(const Error& other) const;

 private:
  const void* FindPayload(const std::type_info& type) const;
  const void* OwnPayload(const std::type_info& type) const;

  const errors::Named* named = nullptr;
  std::shared_ptr<const errors::Node> node;
};

namespace errors {

/// What stands behind an error that is not named. Made by the functions below.
struct Node {
  virtual ~Node() = default;
  virtual const void* Payload(const std::type_info&) const { return nullptr; }
  virtual bool Equals(const Error&) const { return false; }
  virtual bool Accepts(const Error&) const { return false; }

  std::string Text;
  std::vector<Error> Causes;
};

template <class T>
struct PayloadNode final : Node {
  explicit PayloadNode(T value) : Value(std::move(value)) {}

  const void* Payload(const std::type_info& type) const override { return type == typeid(T) ? &Value : nullptr; }

  bool Equals(const Error& other) const override {
    if constexpr (std::equality_comparable<T>) {
      const T* payload = other.Payload<T>();
      return payload != nullptr && *payload == Value;
    }
    return false;
  }

  bool Accepts(const Error& target) const override {
    if constexpr (requires { Value.Is(target); }) {
      return Value.Is(target);
    }
    return false;
  }

  T Value;
};

Error New(std::string text);

/// An error with a text of its own that keeps `cause`.
Error New(std::string text, Error cause);

Error FormatList(std::string_view format, std::span<const text::Arg> args);

/// An error with a formatted text. The arguments of "%w" stay attached as causes; "%v" and "%s" take only the text.
template <class... Args>
Error Format(text::FormatFor<Args...> format, const Args&... args) {
  const std::initializer_list<text::Arg> list{text::Arg(args)...};
  return errors::FormatList(format.Text, list);
}

/// An error that carries data. The payload has `Text() const`, and may have `Cause() const` (an `Error` or an optional
/// one), `operator==`, and `bool Is(const Error& target) const` for a wider match than equality.
template <class T>
Error Of(T payload) {
  auto node = std::make_shared<PayloadNode<T>>(std::move(payload));
  node->Text = node->Value.Text();
  if constexpr (requires { node->Value.Cause(); }) {
    if (std::optional<Error> cause = node->Value.Cause()) {
      node->Causes.push_back(std::move(*cause));
    }
  }
  return Error(std::move(node));
}

/// Several failures as one, each kept as a cause: "2 errors occurred:" and a line for each.
Error Join(std::vector<Error> all);

/// What `Fail` throws, because the program itself has broken a promise. See base/errors/guard.h.
class HardFailure : public std::exception {
 public:
  explicit HardFailure(Error error) : error(std::move(error)), message(this->error.Text()) {}

  const char* what() const noexcept override { return message.c_str(); }
  const Error& Cause() const { return error; }

 private:
  Error error;
  std::string message;
};

/// Throws: unwinds to the guard at the root of the request or task, or ends the start-up.
[[noreturn]] void Fail(Error error);

template <class... Args>
[[noreturn]] void Fail(text::FormatFor<Args...> format, const Args&... args) {
  errors::Fail(errors::Format(format, args...));
}

}  // namespace errors
}  // namespace lumeris
