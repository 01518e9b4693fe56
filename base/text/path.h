#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

/// Paths with "/" between their elements, as in URLs and file names. Purely lexical: nothing here looks at a file
/// system. A returned `string_view` points into the argument or at a literal.
namespace lumeris::path {

/// The shortest equivalent path: no repeated or trailing "/", no "." elements, and ".." resolved where there is an
/// element before it and dropped at the root. An empty result is ".".
std::string Clean(std::string_view path);

/// The elements that are not empty, joined and cleaned; empty when all are.
std::string Join(std::initializer_list<std::string_view> elements);

template <typename... Elements>
std::string Join(const Elements&... elements) {
  return Join({std::string_view(elements)...});
}

struct DirAndFile {
  std::string_view Dir;
  std::string_view File;
};

/// Cuts just after the last "/", so that the two parts add up to the path.
DirAndFile Split(std::string_view path);

/// The last element, ignoring trailing slashes; "." for an empty path and "/" for the root.
std::string_view Base(std::string_view path);

/// All before the last "/", cleaned; "." when there is none.
std::string Dir(std::string_view path);

/// The last element from its last "." on; empty when it has none.
std::string_view Ext(std::string_view path);

constexpr bool IsAbs(std::string_view path) {
  return path.starts_with('/');
}

}  // namespace lumeris::path
