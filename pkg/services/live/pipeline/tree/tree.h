#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// A tree of routes, which finds the one that matches a path.
namespace lumeris::tree {

struct Param {
  std::string Key;
  std::string Value;

  bool operator==(const Param&) const = default;
};

/// What the wildcards of a route stood for, in their order.
class Params : public std::vector<Param> {
 public:
  /// The first of that name.
  std::optional<std::string> Get(std::string_view key) const;
};

struct NodeValue {
  std::optional<size_t> Handler;  ///< The value of the route that matched.
  tree::Params Params;
};

/// Routes begin with "/". Within one, ":name" matches a segment up to the next "/", or the rest of one, and "/*name" at
/// the end everything from there on, that "/" included. Fixed text wins over a wildcard in the same place, and when it
/// leads nowhere, the search goes on at the last wildcard that was passed over. It doesn't go back once the end of a
/// route's wildcard is reached: with "/a/:b" nothing else is tried for "/a/b/c".
///
/// The root stands for the whole tree. Once it is filled, any number of tasks may search it.
class Node {
 public:
  /// Fails when the route is malformed or stands in another's way. The tree must not be used after that.
  Result<> AddRoute(std::string_view route, size_t value);

  /// With `unescape` the parameters are decoded like those of a URL's query, if they can be.
  NodeValue GetValue(std::string_view path, bool unescape) const;

 private:
  enum class Kind : uint8_t { Static, Param, CatchAll };
  class Search;

  Node& AddChild(Kind childKind, std::string_view childPath);
  void Split(size_t length);
  Node& RaiseChild(size_t position);
  Result<> Insert(std::string_view rest, std::string_view route, size_t value);

  std::string path;
  std::string indices;     ///< The first byte of each static child.
  bool wildChild = false;  ///< The last child is a wildcard.
  Kind kind = Kind::Static;
  uint32_t priority = 0;  ///< How many routes lead through here. Static children are in falling order.
  std::vector<std::unique_ptr<Node>> children;
  std::optional<size_t> handler;

  // Of the root: the most wildcards and slashes that a route has.
  size_t maxParams = 0;
  size_t maxSections = 0;
};

}  // namespace lumeris::tree
