/*
 * Finds how one JSON value becomes another and writes the result as a delta for jsondiffpatch.
 * `Numbering` first turns both values into trees of nodes in which equal values have equal
 * numbers, so two subtrees are compared by one integer. `Compare` then goes down from the root:
 * objects are merged by name, arrays are paired up by `Alignment`, and whatever else differs is a
 * replacement. `FormatDelta` writes the tree of deltas. The compared values must outlive their
 * nodes, which only point to them.
 */
#include "pkg/components/dashdiffs/delta.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>
#include <unordered_map>

#include "base/json/writer.h"
#include "base/text/numbers.h"
#include "pkg/components/dashdiffs/text_patch.h"

namespace lumeris::dashdiffs {
namespace {

constexpr size_t None = SIZE_MAX;

/// A value with a number that it shares with all values equal to it, and with no other.
struct Node {
  const json::Value* Value;
  size_t Identity;
  std::vector<Node> Children{};  ///< In the order of the value's elements or members.
};

class Numbering {
 public:
  // Children come first, since `Describe` builds on their numbers. For [1,1] the element gets 0
  // and the array 1; a following [1,2] gives 0 for the 1 again, 2 for the 2 and 3 for the array.
  Node Of(const json::Value& value) {
    Node node{.Value = &value, .Identity = 0};
    node.Children.reserve(value.Size());
    for (const json::Value& item : value.Items()) {
      node.Children.push_back(Of(item));
    }
    for (const json::Member& member : value.Members()) {
      node.Children.push_back(Of(member.GetValue()));
    }
    // `content` is shared by the whole recursion, so it is filled only after the last child has
    // been numbered.
    Describe(node);
    node.Identity = identities.try_emplace(content, identities.size()).first->second;
    return node;
  }

 private:
  /// Fills `content` with bytes that two values share exactly when they are equal.
  void Describe(const Node& node) {
    const json::Value& value = *node.Value;
    // Without the kind, an empty array and an empty object would read the same.
    content.assign(1, static_cast<char>(value.GetKind()));
    AppendBits(node.Children.size());
    for (const Node& child : node.Children) {
      AppendBits(child.Identity);
    }
    for (const json::Member& member : value.Members()) {
      // The length marks where a name ends; otherwise the names "ab" and "c" would give the same
      // bytes as "a" and "bc".
      AppendBits(member.Key().size());
      content += member.Key();
    }
    if (const auto text = value.AsString()) {
      content += *text;
    } else if (const auto truth = value.AsBool()) {
      content += *truth ? '1' : '0';
    } else if (const auto number = value.AsDouble()) {
      AppendBits(*number == 0 ? 0.0 : *number);  // -0.0 equals 0.0.
    } else {
      content += value.NumberText();
    }
  }

  template <class Number>
  void AppendBits(Number number) {
    const auto bytes = std::bit_cast<std::array<char, sizeof(Number)>>(number);
    content.append(bytes.begin(), bytes.end());
  }

  // Keyed by the whole content, not by a hash alone, so different values cannot get the same
  // number.
  std::unordered_map<std::string, size_t> identities;
  std::string content;
};

bool AreObjects(const Node& one, const Node& other) {
  return one.Value->IsObject() && other.Value->IsObject();
}

bool AreArrays(const Node& one, const Node& other) {
  return one.Value->IsArray() && other.Value->IsArray();
}

/// Calls `visit` with the places of each member that either object has, in the order of their names.
template <class Visitor>
void VisitMembers(const Node& base, const Node& changed, const Visitor& visit) {
  // Walks both lists like a merge, which needs them sorted by name. For a, c against b, c it calls
  // `visit` with (0, None), (None, 0) and (1, 1).
  const std::span<const json::Member> before = base.Value->Members();
  const std::span<const json::Member> after = changed.Value->Members();
  for (size_t i = 0, j = 0; i < before.size() || j < after.size();) {
    const bool hasOld = i < before.size() && (j == after.size() || before[i].Key() <= after[j].Key());
    const bool hasNew = j < after.size() && (i == before.size() || after[j].Key() <= before[i].Key());
    visit(hasOld ? i : None, hasNew ? j : None);
    i += hasOld ? 1 : 0;
    j += hasNew ? 1 : 0;
  }
}

/// The share of what two objects or two arrays have in common, from 0 to 1.
double Similarity(const Node& base, const Node& changed) {
  double common = 0;
  const auto count = [&](size_t i, size_t j) {
    if (i != None && j != None) {
      const Node& one = base.Children[i];
      const Node& other = changed.Children[j];
      // Looks one level deep only: {"id":1,"title":"A"} and {"id":1,"title":"B"} share one of two
      // members, which makes 0.5. Scalars count for nothing unless they are equal.
      common += one.Identity == other.Identity ? 1 : AreObjects(one, other) || AreArrays(one, other) ? 0.5 : 0;
    }
  };
  if (AreObjects(base, changed)) {
    VisitMembers(base, changed, count);
  } else if (AreArrays(base, changed)) {
    for (size_t i = 0; i < std::min(base.Children.size(), changed.Children.size()); ++i) {
      count(i, i);
    }
  }
  return common / std::max<double>(std::max(base.Children.size(), changed.Children.size()), 1);
}

/// Which elements of two arrays belong together.
class Alignment {
 public:
  // Each pass works on what the earlier ones left over, so their order matters: first the equal
  // elements that keep their order, then equal ones elsewhere, last the similar ones. The nodes
  // must outlive this object, which refers to their lists of children.
  Alignment(const Node& base, const Node& changed)
      : before(base.Children), after(changed.Children), newPlaces(before.size(), None), oldPlaces(after.size(), None) {
    MatchEqualEnds();
    MatchCommonSequence();
    MatchMoved();
    MatchSimilar();
  }

  /// Where an old element is in the new array, or `None`.
  size_t NewPlace(size_t old) const { return newPlaces[old]; }
  size_t OldPlace(size_t place) const { return oldPlaces[place]; }
  bool HasMoved(size_t old) const { return isMoved[old]; }

 private:
  void Match(size_t old, size_t place) {
    newPlaces[old] = place;
    oldPlaces[place] = old;
  }

  void MatchEqualEnds() {
    const size_t shorter = std::min(before.size(), after.size());
    while (start < shorter && before[start].Identity == after[start].Identity) {
      Match(start, start);
      ++start;
    }
    // The bound keeps the two ends from overlapping. For [1,1] and [1,1,1] `start` takes both old
    // elements, so `end` stays 0 and the third 1 is left as new.
    while (end < shorter - start &&
           before[before.size() - end - 1].Identity == after[after.size() - end - 1].Identity) {
      ++end;
      Match(before.size() - end, after.size() - end);
    }
  }

  /// Finds a longest sequence of equal elements, which keep their order. Of an element that is there more than
  /// `MaxCopies` times, only the copies with about the same rank are tried.
  void MatchCommonSequence() {
    constexpr size_t MaxCopies = 64;
    struct Pair {
      size_t Old;
      size_t New;
      size_t Previous;  ///< In the list of all pairs.
    };
    std::unordered_map<size_t, std::vector<size_t>> copies;
    for (size_t place = start; place < after.size() - end; ++place) {
      copies[after[place].Identity].push_back(place);
    }
    std::unordered_map<size_t, size_t> ranks;
    std::vector<Pair> pairs;
    std::vector<size_t> ends;  // For each length, the pair that ends such a sequence the earliest.
    for (size_t old = start; old < before.size() - end; ++old) {
      const auto found = copies.find(before[old].Identity);
      if (found == copies.end()) {
        continue;
      }
      const std::vector<size_t>& places = found->second;
      // `rank` counts the equal elements before this one in the old middle part. With rank 40 the
      // copies 8 to 71 are tried, with rank 10 the copies 0 to 63, so an old element yields at
      // most 64 pairs.
      const size_t rank = ranks[before[old].Identity]++;
      const size_t first = rank - std::min(rank, MaxCopies / 2);
      // Goes from the last place to the first. In rising order, one old element could extend a
      // sequence that it had ended itself, and would be matched twice.
      for (size_t copy = std::min(places.size(), first + MaxCopies); copy-- > first;) {
        const auto longer =
            std::ranges::lower_bound(ends, places[copy], {}, [&](size_t pair) { return pairs[pair].New; });
        const Pair pair{old, places[copy], longer == ends.begin() ? None : *(longer - 1)};
        if (longer == ends.end()) {
          ends.push_back(pairs.size());
        } else if (pairs[*longer].New == pair.New) {
          continue;
        } else {
          *longer = pairs.size();
        }
        pairs.push_back(pair);
      }
    }
    // Follows the links back from the last pair. From [1,2,3,4] to [4,1,2,3], the 4 replaces the
    // first entry of `ends`, but the links still lead through 3, 2 and 1.
    for (size_t pair = ends.empty() ? None : ends.back(); pair != None; pair = pairs[pair].Previous) {
      Match(pairs[pair].Old, pairs[pair].New);
    }
  }

  void MatchMoved() {
    std::unordered_map<size_t, std::vector<size_t>> free;
    // Filled from the back, so that `back()` is the first free place and equal copies are matched
    // in order.
    for (size_t place = after.size() - end; place-- > start;) {
      if (oldPlaces[place] == None) {
        free[after[place].Identity].push_back(place);
      }
    }
    for (size_t old = start; old < before.size() - end; ++old) {
      const auto found = free.find(before[old].Identity);
      if (newPlaces[old] == None && found != free.end() && !found->second.empty()) {
        Match(old, found->second.back());
        isMoved[old] = true;
        found->second.pop_back();
      }
    }
  }

  /// Pairs similar elements among those without an equal, between any two elements that have kept their order.
  void MatchSimilar() {
    std::vector<size_t> olds;
    std::vector<size_t> news;
    size_t place = start;
    // Runs one step past the last old element, so that the end closes the final gap. A moved
    // element closes none: its new place is out of order, and `place` can only go forward.
    for (size_t old = start; old <= before.size() - end; ++old) {
      const bool isLast = old == before.size() - end;
      if (!isLast && newPlaces[old] == None) {
        olds.push_back(old);
      } else if (isLast || !isMoved[old]) {
        const size_t anchor = isLast ? after.size() - end : newPlaces[old];
        for (; place < anchor; ++place) {
          if (oldPlaces[place] == None) {
            news.push_back(place);
          }
        }
        MatchSimilar(olds, news);
        olds.clear();
        news.clear();
      }
    }
  }

  void MatchSimilar(std::span<const size_t> olds, std::span<const size_t> news) {
    constexpr size_t FarthestAhead = 8;
    constexpr double LeastSimilarity = 0.3;
    constexpr double CostOfSkipping = 0.02;
    // One of the two is the first in its list, the other at most eight places further on. Each
    // place costs 0.02: arrays with one of three elements in common score 0.33 side by side, but
    // 0.29 two places apart, which is below the limit.
    while (!olds.empty() && !news.empty()) {
      double best = LeastSimilarity;
      size_t skippedOld = None;
      size_t skippedNew = None;
      const auto consider = [&](size_t old, size_t place) {
        if (old < olds.size() && place < news.size()) {
          const double similarity =
              Similarity(before[olds[old]], after[news[place]]) - CostOfSkipping * static_cast<double>(old + place);
          if (similarity > best) {
            best = similarity;
            skippedOld = old;
            skippedNew = place;
          }
        }
      };
      consider(0, 0);
      for (size_t ahead = 1; ahead <= FarthestAhead; ++ahead) {
        consider(0, ahead);
        consider(ahead, 0);
      }
      if (skippedOld == None) {
        skippedOld = 0;
        skippedNew = 0;
      } else {
        Match(olds[skippedOld], news[skippedNew]);
      }
      // What was passed over stays unmatched, as a later pair with it would cross the one just
      // made and break the common order.
      olds = olds.subspan(skippedOld + 1);
      news = news.subspan(skippedNew + 1);
    }
  }

  const std::vector<Node>& before;
  const std::vector<Node>& after;
  std::vector<size_t> newPlaces;
  std::vector<size_t> oldPlaces;
  std::vector<bool> isMoved = std::vector<bool>(before.size());
  size_t start = 0;  // How many elements at the start are equal,
  size_t end = 0;    // and how many at the end.
};

std::optional<Delta> Compare(const Node& base, const Node& changed);

std::vector<Delta> CompareMembers(const Node& base, const Node& changed) {
  std::vector<Delta> deltas;
  // Added members are collected apart and go last, behind all old ones, which keeps the list in
  // the order of `OldIndex`.
  std::vector<Delta> added;
  VisitMembers(base, changed, [&](size_t i, size_t j) {
    if (i == None) {
      const json::Member& member = changed.Value->Members()[j];
      added.push_back({.What = Delta::Kind::Added,
                       .New = member.GetValue(),
                       .Name = std::string(member.Key()),
                       .OldIndex = base.Children.size()});
      return;
    }
    const json::Member& member = base.Value->Members()[i];
    std::optional<Delta> delta = j == None ? Delta{.What = Delta::Kind::Deleted, .Old = member.GetValue()}
                                           : Compare(base.Children[i], changed.Children[j]);
    if (delta) {
      delta->Name = member.Key();
      delta->OldIndex = i;
      deltas.push_back(std::move(*delta));
    }
  });
  std::ranges::move(added, std::back_inserter(deltas));
  return deltas;
}

std::vector<Delta> CompareElements(const Node& base, const Node& changed) {
  const Alignment alignment(base, changed);
  std::vector<Delta> deltas;
  size_t old = 0;
  size_t place = 0;
  const auto add = [&](Delta delta) {
    delta.OldIndex = old;
    delta.NewIndex = place;
    deltas.push_back(std::move(delta));
  };
  // Old elements that leave their place go first, then new ones. What remains on both sides is a
  // pair in common order, so the last branch can advance both. From [1,2,3,4] to [4,1,2,3] this
  // gives `Arrived` at 0, three equal pairs without a delta, and `Moved` from 3 to 0.
  while (old < base.Children.size() || place < changed.Children.size()) {
    if (old < base.Children.size() && alignment.NewPlace(old) == None) {
      add({.What = Delta::Kind::Deleted, .Old = *base.Children[old].Value});
      ++old;
    } else if (old < base.Children.size() && alignment.HasMoved(old)) {
      add({.What = Delta::Kind::Moved, .Old = *base.Children[old].Value});
      deltas.back().NewIndex = alignment.NewPlace(old);
      ++old;
    } else if (place < changed.Children.size() && alignment.OldPlace(place) == None) {
      add({.What = Delta::Kind::Added, .New = *changed.Children[place].Value});
      ++place;
    } else if (place < changed.Children.size() && alignment.HasMoved(alignment.OldPlace(place))) {
      add({.What = Delta::Kind::Arrived, .New = *changed.Children[place].Value});
      ++place;
    } else {
      if (std::optional<Delta> delta = Compare(base.Children[old], changed.Children[place])) {
        add(std::move(*delta));
      }
      ++old;
      ++place;
    }
  }
  return deltas;
}

std::optional<Delta> Compare(const Node& base, const Node& changed) {
  if (base.Identity == changed.Identity) {
    return std::nullopt;
  }
  Delta delta{.Old = *base.Value, .New = *changed.Value};
  if (AreObjects(base, changed)) {
    delta.What = Delta::Kind::Object;
    delta.Inner = CompareMembers(base, changed);
  } else if (AreArrays(base, changed)) {
    delta.What = Delta::Kind::Array;
    delta.Inner = CompareElements(base, changed);
  }
  return delta;
}

void Write(json::Writer& writer, const Delta& delta) {
  // Two shorter texts are easier to read than a patch.
  constexpr size_t ShortestPatched = 30;
  switch (delta.What) {
    case Delta::Kind::Added:
      writer.BeginArray().Write(delta.New).EndArray();
      return;
    case Delta::Kind::Deleted:
      writer.BeginArray().Write(delta.Old).Int(0).Int(0).EndArray();
      return;
    case Delta::Kind::Modified: {
      const auto before = delta.Old.AsString();
      const auto after = delta.New.AsString();
      // Counts bytes, and of the old text only: a long text that becomes empty is still written as
      // a patch.
      if (before && after && before->size() >= ShortestPatched) {
        writer.BeginArray().String(TextPatch(*before, *after)).Int(0).Int(2).EndArray();
      } else {
        writer.BeginArray().Write(delta.Old).Write(delta.New).EndArray();
      }
      return;
    }
    case Delta::Kind::Moved:
      writer.BeginArray().String("").Uint(delta.NewIndex).Int(3).EndArray();
      return;
    case Delta::Kind::Arrived:
      // Nothing is written here. The array case below skips such an element before its key, as a
      // key without a value would be no JSON.
      return;
    case Delta::Kind::Object:
      writer.BeginObject();
      for (const Delta& member : delta.Inner) {
        writer.Key(member.Name);
        Write(writer, member);
      }
      writer.EndObject();
      return;
    case Delta::Kind::Array:
      writer.BeginObject();
      for (const Delta& element : delta.Inner) {
        if (element.What == Delta::Kind::Arrived) {
          continue;  // `Moved` tells both places.
        }
        // A deleted and an added element can have the same number, one in each array; the
        // underscore keeps their keys apart. A changed element goes by its new place.
        const bool isOfOldPlace = element.What == Delta::Kind::Deleted || element.What == Delta::Kind::Moved;
        writer.Key(isOfOldPlace ? "_" + text::FormatUint(element.OldIndex) : text::FormatUint(element.NewIndex));
        Write(writer, element);
      }
      writer.Key("_t").String("a").EndObject();
  }
}

}  // namespace

std::optional<Delta> Compare(const json::Value& base, const json::Value& changed) {
  // Both trees need the same numbering, as numbers from two of them could not be compared. Which
  // tree is numbered first does not matter, for only equality counts.
  Numbering numbering;
  return Compare(numbering.Of(base), numbering.Of(changed));
}

Result<std::string> FormatDelta(const Delta& delta) {
  json::Writer writer({.Indent = true});
  Write(writer, delta);
  return TRY(writer.Finish()) + '\n';
}

}  // namespace lumeris::dashdiffs
