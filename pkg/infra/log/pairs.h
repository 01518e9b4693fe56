#pragma once

#include <array>
#include <memory>
#include <span>
#include <string>
#include <tuple>
#include <type_traits>

#include "base/text/format.h"

namespace lumeris::log {

/// Keys and values that are kept for later records. They are copied in, and printed anew for each record, so a value's
/// `String()` may return another text each time. Immutable and cheap to copy.
class Pairs {
 public:
  Pairs() = default;

  template <class... Values>
  static Pairs Of(const Values&... values) {
    static_assert(sizeof...(values) % 2 == 0, "every key needs a value");
    auto stored = std::make_shared<const Stored<Owned<Values>...>>(values...);
    Pairs pairs;
    pairs.list = stored->args;
    pairs.storage = std::move(stored);
    return pairs;
  }

  std::span<const text::Arg> List() const { return list; }

 private:
  template <class T>
  using Owned = std::conditional_t<std::is_convertible_v<const T&, std::string_view>, std::string, T>;

  template <class... Values>
  struct Stored {
    template <class... Given>
    explicit Stored(const Given&... given)
        : values(given...),
          args(std::apply([](const Values&... value) { return Args{text::Arg(value)...}; }, values)) {}

    using Args = std::array<text::Arg, sizeof...(Values)>;

    std::tuple<Values...> values;
    Args args;
  };

  std::shared_ptr<const void> storage;
  std::span<const text::Arg> list;
};

}  // namespace lumeris::log
