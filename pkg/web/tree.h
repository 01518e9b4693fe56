#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/http/handler.h"
#include "pkg/web/segment.h"

namespace lumeris::web {

class Tree;

/// The end of a route.
struct Leaf {
  /// The route's path with values in place of its wildcards, which may be named with or without their ":".
  std::string URLPath(std::initializer_list<std::pair<std::string_view, std::string_view>> pairs) const;

  web::Segment Segment;
  const Tree* Parent;
  const http::Handler* Handle;
};

/// The routes of one method, a level for each segment. At each level the segments are tried by kind and then in the
/// order of their registration, going back where the rest of the path leads nowhere. Filled by one task; after that
/// any number may match.
class Tree {
 public:
  Tree() : Tree(nullptr, "") {}
  Tree(const Tree* parent, std::string_view pattern) : parent(parent), segment(pattern) {}
  Tree(const Tree&) = delete;
  Tree& operator=(const Tree&) = delete;

  /// Adds a route, or finds the one that ends at the same place, which keeps its handle. `handle` must outlive the
  /// tree.
  const Leaf& Add(std::string_view pattern, const http::Handler& handle);

  /// The route for an escaped path, or null. Sets what its wildcards matched.
  const Leaf* Match(std::string_view escapedPath, RouteParams& params) const;

 private:
  friend struct Leaf;

  Tree& Subtree(std::string_view pattern);
  const Leaf& AddLeaf(std::string_view pattern, const http::Handler& handle);

  // `level` counts the placeholders and match-alls passed so far; it numbers the parameters "*0", "*1", ...
  const Leaf* MatchRest(int level, std::string_view rest, RouteParams& params) const;
  const Leaf* MatchLeaf(int level, std::string_view text, RouteParams& params) const;
  const Leaf* MatchThrough(int level, std::string_view text, std::string_view rest, RouteParams& params) const;
  const Leaf* MatchWithLastLeaf(int level, std::string_view rest, RouteParams& params) const;

  const Tree* parent;
  Segment segment;
  std::vector<std::unique_ptr<Tree>> subtrees;
  std::vector<std::unique_ptr<Leaf>> leaves;
};

}  // namespace lumeris::web
