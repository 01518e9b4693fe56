/*
 * Keeps routes as a tree of segments and finds the one that fits a request's path. Adding walks
 * down from the root, reusing or making a subtree for each segment but the last, which becomes a
 * leaf. Matching goes the same way: MatchRest cuts off one segment and offers it to the subtrees,
 * and MatchThrough checks it against a node and hands what remains back to MatchRest. A null
 * result sends the search on to the next sibling.
 */
#include "pkg/web/tree.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::web {
namespace {

using Kind = Segment::Kind;

std::string_view WithoutOuterSlashes(std::string_view path) {
  return text::TrimSuffix(text::TrimPrefix(path, "/"), "/");
}

/// A part of a path without its escapes. Most have none, and then nothing is copied.
class Decoded {
 public:
  explicit Decoded(std::string_view escaped) : escaped(escaped) {
    if (escaped.contains('%')) {
      plain = url::PathUnescape(escaped);
    }
  }

  bool IsValid() const { return !plain || plain->Ok(); }
  // Call IsValid first, since a failed unescaping has no text. The view points into this object or
  // into the escaped input, so both must outlive it.
  std::string_view Text() const { return plain ? **plain : escaped; }

 private:
  std::string_view escaped;
  std::optional<Result<std::string>> plain;
};

std::string MatchAllName(int level) {
  return "*" + text::FormatInt(level);
}

/// Whether a route's last segment fits the text, which then sets its parameters.
bool MatchLast(const Segment& segment, int level, std::string_view text, RouteParams& params) {
  switch (segment.Type) {
    case Kind::Static:
      return segment.Name == text;
    case Kind::Regexp:
      return segment.MatchExpression(text, params);
    case Kind::PathExt: {
      const auto [path, extension, hasExtension] = text::CutLast(text, ".");
      params.Set(":path", path);
      if (hasExtension) {
        params.Set(":ext", extension);
      }
      return true;
    }
    case Kind::Placeholder:
      params.Set(segment.Wildcards.front(), text);
      return true;
    case Kind::MatchAll:
      params.Set("*", text);
      params.Set(MatchAllName(level), text);
      return true;
  }
  return false;
}

}  // namespace

std::string Leaf::URLPath(std::initializer_list<std::pair<std::string_view, std::string_view>> pairs) const {
  std::string path = Segment.RawPattern;
  for (const Tree* node = Parent; node != nullptr; node = node->parent) {
    path = text::Concat(node->segment.RawPattern, "/", path);
  }
  size_t position = 0;
  for (const auto& [name, value] : pairs) {
    if (name.empty()) {
      errors::Fail("pair value cannot be empty: %d", position);
    }
    const bool isMarked = name.starts_with(':') || name == "*" || name == "*.*";
    path = text::Replace(path, text::Concat(isMarked ? "" : ":", name), value, 1);
    position += 2;
  }
  return path;
}

const Leaf& Tree::Add(std::string_view pattern, const http::Handler& handle) {
  const std::vector<std::string_view> segments = text::SplitViews(WithoutOuterSlashes(pattern), "/");
  Tree* above = this;
  Tree* node = this;
  // `above` stays one node behind `node`, because an optional last segment needs a leaf on both
  // levels: "/users/?:id" puts the leaf "users" on the root and "?:id" under the subtree "users".
  for (size_t i = 0; i + 1 < segments.size(); ++i) {
    above = std::exchange(node, &node->Subtree(segments[i]));
  }
  if (segments.back().starts_with('?')) {
    above->AddLeaf(node->segment.Pattern, handle);
  }
  return node->AddLeaf(segments.back(), handle);
}

Tree& Tree::Subtree(std::string_view pattern) {
  for (const auto& subtree : subtrees) {
    if (subtree->segment.Pattern == pattern) {
      return *subtree;
    }
  }
  auto added = std::make_unique<Tree>(this, pattern);
  // Goes in before the first subtree of a later kind, which keeps equal kinds in the order of
  // registration: a Regexp lands between Static and Placeholder. Matching relies on this order.
  const auto place = std::find_if(subtrees.begin(), subtrees.end(),
                                  [&added](const auto& other) { return other->segment.Type > added->segment.Type; });
  return **subtrees.insert(place, std::move(added));
}

const Leaf& Tree::AddLeaf(std::string_view pattern, const http::Handler& handle) {
  for (const auto& leaf : leaves) {
    if (leaf->Segment.Pattern == pattern) {
      return *leaf;
    }
  }
  // The vectors hold pointers, so growing them moves no leaf or subtree, and the references given
  // out and the parent links stay valid.
  auto added = std::make_unique<Leaf>(Segment(pattern), this, &handle);
  const auto place = std::find_if(leaves.begin(), leaves.end(),
                                  [&added](const auto& other) { return other->Segment.Type > added->Segment.Type; });
  return **leaves.insert(place, std::move(added));
}

const Leaf* Tree::Match(std::string_view escapedPath, RouteParams& params) const {
  return MatchRest(0, WithoutOuterSlashes(escapedPath), params);
}

const Leaf* Tree::MatchRest(int level, std::string_view rest, RouteParams& params) const {
  // The path is split while still escaped, so an escaped slash stays inside its segment: "a%2Fb/c"
  // is tried as "a/b" with the rest "c".
  const size_t slash = rest.find('/');
  const Decoded first(rest.substr(0, slash));
  if (!first.IsValid()) {
    return nullptr;
  }
  const std::string_view text = first.Text();
  if (slash == std::string_view::npos) {
    return MatchLeaf(level, text, params);
  }
  for (const auto& subtree : subtrees) {
    if (const Leaf* leaf = subtree->MatchThrough(level, text, rest.substr(slash + 1), params)) {
      return leaf;
    }
  }
  return MatchWithLastLeaf(level, rest, params);
}

const Leaf* Tree::MatchLeaf(int level, std::string_view text, RouteParams& params) const {
  for (const auto& leaf : leaves) {
    if (MatchLast(leaf->Segment, level, text, params)) {
      return leaf.get();
    }
  }
  return nullptr;
}

const Leaf* Tree::MatchThrough(int level, std::string_view text, std::string_view rest, RouteParams& params) const {
  switch (segment.Type) {
    case Kind::Static:
      return segment.Name == text ? MatchRest(level, rest, params) : nullptr;
    case Kind::Regexp:
      return segment.MatchExpression(text, params) ? MatchRest(level, rest, params) : nullptr;
    case Kind::PathExt:
      return nullptr;
    case Kind::Placeholder:
    case Kind::MatchAll:
      break;
  }
  const Leaf* leaf = MatchRest(level + 1, rest, params);
  if (leaf != nullptr) {
    params.Set(segment.Type == Kind::Placeholder ? segment.Wildcards.front() : MatchAllName(level), text);
  }
  return leaf;
}

const Leaf* Tree::MatchWithLastLeaf(int level, std::string_view rest, RouteParams& params) const {
  if (leaves.empty()) {
    return nullptr;
  }
  // PathExt and MatchAll, the kinds that may take several segments, sort last, so a look at the
  // back is enough. Under "files", the leaf "*" takes "a/b" whole from "/files/a/b".
  const Leaf& last = *leaves.back();
  if (last.Segment.Type != Kind::PathExt && last.Segment.Type != Kind::MatchAll) {
    return nullptr;
  }
  const Decoded whole(rest);
  return whole.IsValid() && MatchLast(last.Segment, level, whole.Text(), params) ? &last : nullptr;
}

}  // namespace lumeris::web
