#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/records/fwd.h"
#include "base/time/duration.h"

namespace lumeris {
class Error;
namespace errors {
struct Named;
}
}  // namespace lumeris

namespace lumeris::text {

template <class T>
concept HasStringMethod = requires(const T& value) { std::string(value.String()); };

/// A view of one value to be printed, valid as long as that value: usually to the end of the call that takes it.
///
/// It is made implicitly from booleans, numbers, enumerations, texts, durations, errors, anything with a `String()`
/// method or a `String(value)` function beside it, described records, and from optionals, pointers, lists and maps of
/// those.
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
    Described,
    List,
    Map
  };

  /// Called for each element of a list (the key is Nothing) or entry of a map.
  using Visitor = void (*)(void* state, const Arg& key, const Arg& element);

  Arg() = default;
  Arg(std::nullptr_t) {}

  /// The kind of a value of type T. Nothing stands for the types that only hold or point to a value.
  template <class T>
  static consteval Kind KindOf() {
    if constexpr (std::is_same_v<T, bool>) {
      return Kind::Bool;
    } else if constexpr (std::is_integral_v<T>) {
      return std::is_signed_v<T> ? Kind::Int : Kind::Uint;
    } else if constexpr (std::is_floating_point_v<T>) {
      return std::is_same_v<T, float> ? Kind::Float32 : Kind::Float64;
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
      return Kind::Text;
    } else if constexpr (std::is_convertible_v<T, lumeris::Duration>) {
      return Kind::Duration;
    } else if constexpr (std::is_same_v<T, lumeris::Error> || std::is_same_v<T, errors::Named>) {
      return std::is_same_v<T, lumeris::Error> ? Kind::Error : Kind::Named;
    } else if constexpr (HasStringMethod<T> || requires(const T& value) { String(value); }) {
      return Kind::Printable;
    } else if constexpr (std::is_enum_v<T>) {
      return KindOf<std::underlying_type_t<T>>();
    } else if constexpr (requires(const T& value) { *value; }) {
      return Kind::Nothing;
    } else if constexpr (requires(const T& value) { value.begin(); }) {
      return requires { typename T::mapped_type; } ? Kind::Map : Kind::List;
    } else {
      static_assert(records::HasDescription<T>, "this type has no printed form: give it a String() method");
      return Kind::Described;
    }
  }

  template <class T>
  Arg(const T& value) : kind(KindOf<T>()) {
    constexpr Kind own = KindOf<T>();
    if constexpr (own == Kind::Bool || own == Kind::Int || own == Kind::Uint) {
      integer = static_cast<int64_t>(value);
    } else if constexpr (own == Kind::Float32 || own == Kind::Float64) {
      real = value;
    } else if constexpr (own == Kind::Text) {
      const std::string_view view = value;
      object = view.data();
      size = view.size();
    } else if constexpr (own == Kind::Duration) {
      integer = lumeris::Duration(value).count();
    } else if constexpr (own == Kind::Nothing) {
      if (value) {
        *this = Arg(*value);
      }
    } else {
      object = &value;
      if constexpr (own == Kind::Printable) {
        print = &PrintObject<T>;
      } else if constexpr (own == Kind::Described) {
        type = &DescribeType(records::Of<T>{});
      } else if constexpr (own == Kind::List || own == Kind::Map) {
        each = &Each<T>;
      }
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
  const records::Type& DescribedType() const { return *type; }
  const void* DescribedValue() const { return object; }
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
    if constexpr (HasStringMethod<T>) {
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
    const records::Type* type;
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

namespace detail {

/// The verbs that suit a value of type T; all of them where only the run can tell.
template <class T>
consteval const char* VerbsFor() {
  using enum Arg::Kind;
  if constexpr (std::is_same_v<T, Arg> || std::is_null_pointer_v<T>) {
    return "vTtdbocqxXfFeEgGsw";
  } else if constexpr (constexpr Arg::Kind kind = Arg::KindOf<T>(); kind == Nothing) {
    return VerbsFor<std::remove_cvref_t<decltype(*std::declval<const T&>())>>();
  } else if constexpr (kind == List) {
    return VerbsFor<std::remove_cvref_t<decltype(*std::declval<const T&>().begin())>>();
  } else if constexpr (kind == Map) {
    return VerbsFor<typename T::mapped_type>();
  } else {
    return kind == Bool                         ? "vTt"
           : kind == Int || kind == Uint        ? "vTdbocqxX"
           : kind == Float32 || kind == Float64 ? "vTfFeEgG"
           : kind == Duration                   ? "vTsqxXd"
           : kind == Error || kind == Named     ? "vTsqxXw"
                                                : "vTsqxX";
  }
}

// Not constant and not defined: the compiler's complaint about a format names one of these.
void FormatHasMoreVerbsThanArguments();
void FormatHasFewerVerbsThanArguments();
void FormatVerbDoesNotSuitItsArgument();

consteval bool IsAmong(char letter, const char* letters) {
  while (*letters != '\0' && *letters != letter) {
    ++letters;
  }
  return *letters != '\0';
}

/// `verbs` has an entry for each argument, and then a null.
consteval void CheckFormat(const char* format, const char* const* verbs) {
  while (*format != '\0') {
    if (*format++ != '%') {
      continue;
    }
    while (IsAmong(*format, "-+# .0123456789")) {
      ++format;
    }
    if (*format != '%') {
      if (*verbs == nullptr) {
        FormatHasMoreVerbsThanArguments();
      }
      if (!IsAmong(*format, *verbs++)) {
        FormatVerbDoesNotSuitItsArgument();
      }
    }
    ++format;
  }
  if (*verbs != nullptr) {
    FormatHasFewerVerbsThanArguments();
  }
}

template <class... Args>
struct CheckedFormat {
  template <size_t N>
  consteval CheckedFormat(const char (&literal)[N]) : Text(literal, N - 1) {
    const char* const verbs[] = {VerbsFor<Args>()..., nullptr};
    CheckFormat(literal, verbs);
  }

  template <std::convertible_to<std::string_view> Other>
    requires(!std::is_array_v<Other>)
  CheckedFormat(const Other& format) : Text(format) {}

  std::string_view Text;
};

}  // namespace detail

/// The format of a call with these arguments. A literal whose verbs don't fit them does not compile; any other text is
/// taken as it is.
template <class... Args>
using FormatFor = detail::CheckedFormat<std::decay_t<const Args>...>;

template <class... Args>
std::string Format(FormatFor<Args...> format, const Args&... args) {
  const std::initializer_list<Arg> list{Arg(args)...};
  return FormatList(format.Text, list);
}

/// The natural form of a value, as "%v" prints it.
std::string ToString(const Arg& value);

}  // namespace lumeris::text
