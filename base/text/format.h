#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/time/duration.h"

namespace lumeris {
class Error;
namespace errors {
struct Named;
}
}  // namespace lumeris

namespace lumeris::text {

/// A view of one value to be printed, valid as long as that value: usually to the end of the call that takes it.
///
/// It is made implicitly from booleans, numbers, enumerations, texts, durations, errors, anything with a `String()`
/// method or a `String(value)` function beside it, and from optionals, pointers, lists and maps of those.
class Arg {
 public:
  enum class Kind : uint8_t {
    Nothing,
    Bool,
    Int,
    Uint,
    Float32,
    Float64,
    Text,
    Duration,
    Error,
    Named,
    Printable,
    List,
    Map
  };

  /// Called for each element of a list (the key is Nothing) or entry of a map.
  using Visitor = void (*)(void* state, const Arg& key, const Arg& element);

  Arg() = default;
  Arg(std::nullptr_t) {}

  template <class T>
  Arg(const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
      kind = Kind::Bool;
      integer = value;
    } else if constexpr (std::is_integral_v<T>) {
      kind = std::is_signed_v<T> ? Kind::Int : Kind::Uint;
      integer = static_cast<int64_t>(value);
    } else if constexpr (std::is_floating_point_v<T>) {
      kind = std::is_same_v<T, float> ? Kind::Float32 : Kind::Float64;
      real = value;
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
      const std::string_view view = value;
      kind = Kind::Text;
      object = view.data();
      size = view.size();
    } else if constexpr (std::is_convertible_v<T, lumeris::Duration>) {
      kind = Kind::Duration;
      integer = lumeris::Duration(value).count();
    } else if constexpr (std::is_same_v<T, lumeris::Error> || std::is_same_v<T, errors::Named>) {
      kind = std::is_same_v<T, lumeris::Error> ? Kind::Error : Kind::Named;
      object = &value;
    } else if constexpr (requires { value.String(); }) {
      kind = Kind::Printable;
      object = &value;
      print = &PrintObject<T>;
    } else if constexpr (requires { String(value); }) {
      kind = Kind::Printable;
      object = &value;
      print = &PrintObject<T>;
    } else if constexpr (std::is_enum_v<T>) {
      *this = Arg(static_cast<std::underlying_type_t<T>>(value));
    } else if constexpr (requires { *value; }) {
      if (value) {
        *this = Arg(*value);
      }
    } else {
      static_assert(
          requires { value.begin(); }, "this type has no printed form: give it a String() method");
      kind = requires {
        typename T::mapped_type;
      }
      ? Kind::Map : Kind::List;
      object = &value;
      each = &Each<T>;
    }
  }

  Kind GetKind() const { return kind; }

  // Each reader is for the kinds that its name says.
  bool AsBool() const { return integer != 0; }
  int64_t AsInt() const { return integer; }
  uint64_t AsUint() const { return static_cast<uint64_t>(integer); }
  double AsFloat() const { return real; }
  std::string_view AsText() const { return {static_cast<const char*>(object), size}; }
  lumeris::Duration AsDuration() const { return lumeris::Duration(integer); }
  const lumeris::Error& AsError() const { return *static_cast<const lumeris::Error*>(object); }
  const errors::Named& AsNamed() const { return *static_cast<const errors::Named*>(object); }
  std::string Print() const { return print(object); }
  void ForEach(void* state, Visitor visit) const { each(object, state, visit); }

  /// The printable value itself if it is a T, else null.
  template <class T>
  const T* As() const {
    return kind == Kind::Printable && print == &PrintObject<T> ? static_cast<const T*>(object) : nullptr;
  }

 private:
  template <class T>
  static std::string PrintObject(const void* self) {
    const T& value = *static_cast<const T*>(self);
    if constexpr (requires { value.String(); }) {
      return std::string(value.String());
    } else {
      return std::string(String(value));
    }
  }

  template <class T>
  static void Each(const void* self, void* state, Visitor visit) {
    for (const auto& element : *static_cast<const T*>(self)) {
      if constexpr (requires { typename T::mapped_type; }) {
        visit(state, element.first, element.second);
      } else {
        visit(state, Arg(), element);
      }
    }
  }

  Kind kind = Kind::Nothing;
  union {
    int64_t integer = 0;
    double real;
    const void* object;
  };
  union {
    size_t size = 0;
    std::string (*print)(const void*);
    void (*each)(const void*, void*, Visitor);
  };
};

/// Appends `format` to `out` with its verbs replaced by `args`. A verb without an argument, or one that does not suit
/// its argument, is marked in the text; formatting never fails.
///
///   %v  the natural form: lists "[a b]", maps "map[k:v]", nothing "<nil>"      %s  text        %q  quoted text
///   %d %x %o %b %c  integers (%x also texts)      %f %e %g  reals      %t  booleans      %w  an error, as %v
///
/// Flags ("-+# 0"), width and precision are those of printf.
void AppendFormatted(std::string& out, std::string_view format, std::span<const Arg> args);

std::string FormatList(std::string_view format, std::span<const Arg> args);

template <class... Args>
std::string Format(std::string_view format, const Args&... args) {
  const std::initializer_list<Arg> list{Arg(args)...};
  return FormatList(format, list);
}

/// The natural form of a value, as "%v" prints it.
std::string ToString(const Arg& value);

}  // namespace lumeris::text
