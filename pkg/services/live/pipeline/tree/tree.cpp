/*
 * Builds a prefix tree of routes and walks it to find the value for a path. AddRoute goes down as
 * far as the new route agrees with the tree, splits a node where they part, and leaves the
 * remaining text to Insert, which makes the nodes for it. GetValue starts a Search, which keeps
 * the position, the captured parameters and the wildcards to come back to, so the tree itself is
 * only read. Both rely on a wildcard being the last child and on `indices` having the order of the
 * static children.
 */
#include "pkg/services/live/pipeline/tree/tree.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/url/escape.h"

namespace lumeris::tree {
namespace {

/// Nodes lie in each other, and a hand-written rule may have any pattern.
constexpr size_t MaxRouteLength = 1024;

bool IsWildcard(char byte) {
  return byte == ':' || byte == '*';
}

/// Up to the next "/".
std::string_view FirstSegment(std::string_view path) {
  return path.substr(0, path.find('/'));
}

// Counts the equal bytes at the start: "/stream/abc" and "/stream/abd" give 10, where AddRoute
// then splits the node.
size_t CommonPrefix(std::string_view left, std::string_view right) {
  return std::ranges::mismatch(left, right).in1 - left.begin();
}

// The prefix in the message is the route up to the segment, then the existing wildcard:
// "/stream/:b" against ":a" gives "/stream/:a".
Error WildcardConflict(std::string_view segment, std::string_view route, std::string_view existing) {
  return errors::New(text::Concat("'", segment, "' in new path '", route, "' conflicts with existing wildcard '",
                                  existing, "' in existing prefix '", route.substr(0, route.find(segment)), existing,
                                  "'"));
}

}  // namespace

std::optional<std::string> Params::Get(std::string_view key) const {
  const auto found = std::ranges::find(*this, key, &Param::Key);
  return found != end() ? std::optional(found->Value) : std::nullopt;
}

Result<> Node::AddRoute(std::string_view route, size_t value) {
  if (route.size() > MaxRouteLength) {
    return errors::Format("path is longer than %d bytes: '%s...'", MaxRouteLength, route.substr(0, 100));
  }
  // These counts grow before the route is known to fit, and a failure doesn't take them back.
  maxParams = std::max<size_t>(maxParams, std::ranges::count_if(route, IsWildcard));
  maxSections = std::max<size_t>(maxSections, std::ranges::count(route, '/'));
  ++priority;
  if (path.empty() && children.empty()) {
    return Insert(route, route, value);
  }

  Node* node = this;
  std::string_view rest = route;
  while (true) {
    const size_t common = CommonPrefix(rest, node->path);
    // The route parts from this node's text or ends within it. After the split the node holds just
    // the shared part, so the steps below can count on a full match.
    if (common < node->path.size()) {
      node->Split(common);
    }
    rest.remove_prefix(common);
    if (rest.empty()) {
      if (node->handler) {
        return errors::New(text::Concat("handler are already registered for path '", route, "'"));
      }
      node->handler = value;
      return {};
    }

    // Insert hangs the text after a parameter below it without an entry in `indices`, so it has to
    // be followed here. One child is enough, since what follows a parameter begins with "/".
    if (node->kind == Kind::Param && rest[0] == '/' && node->children.size() == 1) {
      node = node->children[0].get();
      ++node->priority;
      continue;
    }
    if (const size_t position = node->indices.find(rest[0]); position != std::string::npos) {
      node = &node->RaiseChild(position);
      continue;
    }
    if (!IsWildcard(rest[0]) && node->kind != Kind::CatchAll) {
      node->indices += rest[0];
      // A wildcard must stay the last child, so the new one goes in before it, at the place of its
      // byte in `indices`.
      const auto place = node->children.end() - (node->wildChild ? 1 : 0);
      node->children.insert(place, std::make_unique<Node>());
      return node->RaiseChild(node->indices.size() - 1).Insert(rest, route, value);
    }
    if (!node->wildChild) {
      return node->Insert(rest, route, value);
    }

    // Routes can share a wildcard only if it is the same parameter: "/:a/x" and "/:a/y" both go on
    // below ":a", while "/:b" fails. Nothing can go on below a catch-all.
    Node& wildcard = *node->children.back();
    ++wildcard.priority;
    const bool isCatchAll = wildcard.kind == Kind::CatchAll;
    if (isCatchAll || FirstSegment(rest) != wildcard.path) {
      return WildcardConflict(isCatchAll ? rest : FirstSegment(rest), route, wildcard.path);
    }
    node = &wildcard;
  }
}

Node& Node::AddChild(Kind childKind, std::string_view childPath) {
  Node& child = *children.emplace_back(std::make_unique<Node>());
  child.kind = childKind;
  child.path = childPath;
  child.priority = 1;
  return child;
}

/// Leaves the beginning of the path here, and moves all else to a child.
void Node::Split(size_t length) {
  auto child = std::make_unique<Node>();
  child->path = path.substr(length);
  child->indices = std::move(indices);
  child->wildChild = std::exchange(wildChild, false);
  // The new route is already counted in this node but doesn't lead through the part that moves,
  // hence one less.
  child->priority = priority - 1;
  child->children = std::move(children);
  child->handler = std::exchange(handler, std::nullopt);
  path.resize(length);
  indices = child->path[0];
  children.clear();
  children.push_back(std::move(child));
}

/// Counts a route through a static child, which moves towards the front.
Node& Node::RaiseChild(size_t position) {
  Node& child = *children[position];
  ++child.priority;
  // Children and their bytes are swapped together, or a search would take the wrong child. The
  // reference stays good, since pointers move and not nodes. With priorities 3, 2 and 2, a count
  // for the last makes it 3 and moves it to second place.
  for (; position > 0 && children[position - 1]->priority < child.priority; --position) {
    std::swap(children[position - 1], children[position]);
    std::swap(indices[position - 1], indices[position]);
  }
  return child;
}

// Fills an empty node and adds others below it, or hangs a wildcard on a node that has text.
// "/stream/:name/x" becomes "/stream/", ":name" and "/x".
Result<> Node::Insert(std::string_view rest, std::string_view route, size_t value) {
  Node* node = this;
  while (true) {
    const size_t start = rest.find_first_of(":*");
    if (start == std::string_view::npos) {
      node->path = rest;
      node->handler = value;
      return {};
    }
    const std::string_view wildcard = FirstSegment(rest.substr(start));
    if (std::ranges::any_of(wildcard.substr(1), IsWildcard)) {
      return errors::New(
          text::Concat("only one wildcard per path segment is allowed, has: '", wildcard, "' in path '", route, "'"));
    }
    if (wildcard.size() == 1) {
      return errors::New(text::Concat("wildcards must be named with a non-empty name in path '", route, "'"));
    }

    if (wildcard[0] == ':') {
      // When AddRoute passes a rest that begins with the wildcard, the node's text belongs to
      // earlier routes and must stay.
      if (start > 0) {
        node->path = rest.substr(0, start);
      }
      rest.remove_prefix(start + wildcard.size());
      node->wildChild = true;
      node = &node->AddChild(Kind::Param, wildcard);
      if (rest.empty()) {
        node->handler = value;
        return {};
      }
      node = &node->AddChild(Kind::Static, {});
      continue;
    }

    if (start + wildcard.size() < rest.size()) {
      return errors::New(
          text::Concat("catch-all routes are only allowed at the end of the path in path '", route, "'"));
    }
    // A new node has no text yet, so this "/" comes from earlier routes. The catch-all would need
    // it for itself.
    if (node->path.ends_with('/')) {
      const std::string_view segment = node->children.empty() ? "" : FirstSegment(node->children[0]->path);
      return errors::New(text::Concat("catch-all wildcard '", rest, "' in new path '", route,
                                      "' conflicts with existing path segment '", segment, "' in existing prefix '",
                                      node->path, segment, "'"));
    }
    if (start == 0 || rest[start - 1] != '/') {
      return errors::New(text::Concat("no / before catch-all in path '", route, "'"));
    }
    node->path = rest.substr(0, start - 1);
    node->indices = "/";
    node = &node->AddChild(Kind::CatchAll, {});
    node->wildChild = true;
    node->AddChild(Kind::CatchAll, rest.substr(start - 1)).handler = value;
    return {};
  }
}

/// Where a search stands, and the wildcards that it has passed over.
class Node::Search {
 public:
  Search(const Node& root, std::string_view path, bool unescape) : node(&root), rest(path), unescape(unescape) {
    params.reserve(root.maxParams);
    skipped.reserve(root.maxSections);
  }

  NodeValue Run() {
    while (true) {
      const std::optional<size_t> found = Step();
      if (found || !goesOn) {
        return {found, found ? std::move(params) : Params()};
      }
    }
  }

 private:
  struct SkippedNode {
    std::string_view path;
    const Node* node;
    size_t paramsCount;
  };

  /// Returns the value if the search ends here with one, and sets `goesOn` to whether it goes on.
  std::optional<size_t> Step() {
    // After a step back the static children have been tried already; trying them again would never
    // end.
    const bool skipsStatic = std::exchange(isBack, false);
    if (rest.size() > node->path.size() && rest.starts_with(node->path)) {
      const std::string_view before = rest;
      rest.remove_prefix(node->path.size());
      const size_t position = skipsStatic ? std::string::npos : node->indices.find(rest[0]);
      if (position != std::string::npos) {
        // The rest is kept with this node's own text, because the step after coming back strips
        // that again.
        if (node->wildChild) {
          skipped.push_back({before, node, params.size()});
        }
        node = node->children[position].get();
        goesOn = true;
        return {};
      }
      if (!node->wildChild) {
        // A single "/" left over ends the search, even if a wildcard was passed over.
        goesOn = rest != "/" && GoBack();
        return {};
      }
      return MatchWildcard(*node->children.back());
    }
    if (rest == node->path) {
      goesOn = !node->handler && rest != "/" && GoBack();
      return goesOn ? std::nullopt : node->handler;
    }
    // The path lacks just the last "/" of a route. That ends the search too: with "/abc/" and
    // "/:p", nothing is found for "/abc".
    const bool lacksSlash = node->handler && node->path.ends_with('/') &&
                            rest == std::string_view(node->path).substr(0, node->path.size() - 1);
    goesOn = rest != "/" && !lacksSlash && GoBack();
    return {};
  }

  std::optional<size_t> MatchWildcard(const Node& wildcard) {
    // Set first, so that a wildcard with no way on ends the search without a step back.
    goesOn = false;
    if (wildcard.kind == Kind::CatchAll) {
      Capture(std::string_view(wildcard.path).substr(2), rest);
      return wildcard.handler;
    }
    const std::string_view segment = FirstSegment(rest);
    Capture(std::string_view(wildcard.path).substr(1), segment);
    rest.remove_prefix(segment.size());
    if (rest.empty()) {
      return wildcard.handler;
    }
    if (!wildcard.children.empty()) {
      node = wildcard.children[0].get();
      goesOn = true;
    }
    return {};
  }

  // Decoding comes after the path is cut up, so "%2F" in a value doesn't end its segment. A value
  // that can't be decoded is kept as it is: "b+c%" keeps its plus.
  void Capture(std::string_view key, std::string_view value) {
    Result<std::string> plain = unescape ? url::QueryUnescape(value) : std::string(value);
    params.push_back({std::string(key), plain ? std::move(*plain) : std::string(value)});
  }

  /// To the last wildcard that was passed over.
  bool GoBack() {
    if (skipped.empty()) {
      return false;
    }
    const SkippedNode last = skipped.back();
    skipped.pop_back();
    node = last.node;
    rest = last.path;
    // Drops what was captured after that wildcard was passed over.
    params.resize(last.paramsCount);
    isBack = true;
    return true;
  }

  const Node* node;
  std::string_view rest;
  const bool unescape;
  bool isBack = false;
  bool goesOn = true;
  Params params;
  std::vector<SkippedNode> skipped;
};

NodeValue Node::GetValue(std::string_view path, bool unescape) const {
  return Search(*this, path, unescape).Run();
}

}  // namespace lumeris::tree
