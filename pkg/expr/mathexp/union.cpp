/*
 * Finds which values of two operands belong together by their labels. `Unite` settles the empty
 * cases, then `Pairing` groups each side by label names and matches the values of compatible
 * groups by a hashed key, charging the budget for each pair. The results refer to the operands by
 * index, so these must not be reordered while the unions are in use.
 */
#include "pkg/expr/mathexp/union.h"

#include <algorithm>
#include <unordered_map>

namespace lumeris::mathexp {
namespace {

const data::Labels& LabelsOf(const Value& value) {
  static const data::Labels none;
  return value.GetLabels() ? *value.GetLabels() : none;
}

using Names = std::vector<std::string_view>;

/// The indexes of the values, by the names of their labels. Nearly always there is one group.
std::map<Names, std::vector<size_t>> GroupByNames(const std::vector<Value>& values) {
  // The names are views into the labels of `values`, which must outlive the groups.
  std::map<Names, std::vector<size_t>> groups;
  for (size_t i = 0; i < values.size(); ++i) {
    Names names;
    for (const auto& [name, value] : LabelsOf(values[i])) {
      names.push_back(name);
    }
    groups[std::move(names)].push_back(i);
  }
  return groups;
}

/// The values of the named labels, each of which is there, as one text.
std::string KeyOf(const data::Labels& labels, const Names& names) {
  // One forward pass is enough because names and labels are in the same ascending order. Each
  // value is preceded by its size; otherwise "x", "yz" and "xy", "z" would both give "xyz".
  std::string key;
  auto label = labels.begin();
  for (const std::string_view name : names) {
    while (label->first != name) {
      ++label;
    }
    const size_t size = label->second.size();
    key.append(reinterpret_cast<const char*>(&size), sizeof(size));
    key += label->second;
  }
  return key;
}

struct Pair {
  size_t Left;
  size_t Right;

  friend auto operator<=>(const Pair&, const Pair&) = default;
};

/// Takes room for what can come out of two values.
Result<> TakeRoom(const std::vector<Value>& left, const std::vector<Value>& right, Pair pair, Budget& budget) {
  // A number or scalar has length 0, so a number on the left and a series of 50 points on the
  // right take 50.
  const size_t points = left[pair.Left].Len();
  TRY_OR(budget.Take(points > 0 ? points : right[pair.Right].Len()),
         errors::Format("combining %d values with %d %w", left.size(), right.size(), error));
  return {};
}

class Pairing {
 public:
  Pairing(const std::vector<Value>& left, const std::vector<Value>& right, Budget& budget)
      : left(left), right(right), budget(budget) {}

  /// Comparing every left value with every right one would take too long.
  Result<std::vector<Pair>> Find() {
    const auto rightGroups = GroupByNames(right);
    for (const auto& [leftNames, leftMembers] : GroupByNames(left)) {
      for (const auto& [rightNames, rightMembers] : rightGroups) {
        const bool leftIsSmaller = leftNames.size() < rightNames.size();
        const Names& common = leftIsSmaller ? leftNames : rightNames;
        // {host} is included in {host, job}, so they pair on host; {host} and {job} are skipped. A
        // group without names is included in each other group and, with an empty key, pairs with
        // all its members.
        if (std::ranges::includes(leftIsSmaller ? rightNames : leftNames, common)) {
          TRY(PairMembers(leftMembers, rightMembers, common));
        }
      }
    }
    // Pairs come out by group and in hash order; sorting restores the order of the left values,
    // then of the right ones.
    std::ranges::sort(pairs);
    return std::move(pairs);
  }

 private:
  Result<> PairMembers(const std::vector<size_t>& leftMembers, const std::vector<size_t>& rightMembers,
                       const Names& common) {
    std::unordered_multimap<std::string, size_t> partners;
    partners.reserve(rightMembers.size());
    for (const size_t index : rightMembers) {
      partners.emplace(KeyOf(LabelsOf(right[index]), common), index);
    }
    for (const size_t index : leftMembers) {
      const auto found = partners.equal_range(KeyOf(LabelsOf(left[index]), common));
      for (auto partner = found.first; partner != found.second; ++partner) {
        pairs.push_back({index, partner->second});
        // Charged pair by pair, so that many values with equal labels hit the limit before the
        // list grows to its full size.
        TRY(TakeRoom(left, right, pairs.back(), budget));
      }
    }
    return {};
  }

  const std::vector<Value>& left;
  const std::vector<Value>& right;
  Budget& budget;
  std::vector<Pair> pairs;
};

}  // namespace

Result<std::vector<Union>> Unite(const std::vector<Value>& left, const std::vector<Value>& right, Budget& budget) {
  if (left.empty() || right.empty()) {
    return {};
  }
  const bool oneIsAlone = left.size() == 1 || right.size() == 1;
  // No data has no labels, so it would otherwise pair with every value of the other side.
  if (oneIsAlone && (left.front().As<NoData>() != nullptr || right.front().As<NoData>() != nullptr)) {
    return {};
  }
  std::vector<Union> unions;
  for (const auto [leftIndex, rightIndex] : TRY(Pairing(left, right, budget).Find())) {
    const Value& a = left[leftIndex];
    const Value& b = right[rightIndex];
    // The larger set of labels wins, and the left one on a tie: {host=a} with {host=a, job=x}
    // gives the latter.
    const bool leftHasMore = !LabelsOf(a).empty() && LabelsOf(a).size() >= LabelsOf(b).size();
    unions.push_back({leftIndex, rightIndex, (leftHasMore ? a : b).GetLabels()});
  }
  // Labels that disagree, such as {host=a} and {host=b}, don't matter between two lone values; the
  // outcome has none.
  if (unions.empty() && left.size() == 1 && right.size() == 1) {
    TRY(TakeRoom(left, right, {0, 0}, budget));
    unions.push_back({0, 0, nullptr});
  }
  return unions;
}

}  // namespace lumeris::mathexp
