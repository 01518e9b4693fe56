#pragma once

#include <compare>
#include <concepts>
#include <string>
#include <string_view>

namespace lumeris::text {

/// The base of a type of its own over a text, such as a role or a state: it does not mix with other texts by accident,
/// and unlike an enumeration it can hold whatever a database or a client hands it.
///
///   struct Theme : text::TextType<Theme> { using TextType::TextType; };
///   RECORD(Theme);                    // and in the .cpp file: DESCRIBE_AS(Theme, std::string);
template <class Self>
class TextType {
 public:
  TextType() = default;
  explicit TextType(std::string_view text) : text(text) {}

  const std::string& String() const { return text; }
  bool Empty() const { return text.empty(); }

  template <std::same_as<Self>... Candidates>
  bool IsOneOf(const Candidates&... candidates) const {
    return ((*this == candidates) || ...);
  }

  friend bool operator==(const TextType&, const TextType&) = default;
  friend std::strong_ordering operator<=>(const TextType&, const TextType&) = default;

 private:
  std::string text;
};

}  // namespace lumeris::text
