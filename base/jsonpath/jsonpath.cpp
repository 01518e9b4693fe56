/*
 * Runs a parsed path over a JSON value by recursion. Visit applies the selectors of one segment,
 * and each child they pick is visited with the next segment; a value that arrives when no segments
 * are left is a match. Filters come back to Find for the paths inside them, so the whole search
 * shares one count of steps. Path::Select makes a new Search for each call and turns an overrun
 * count into an error.
 */
#include "base/jsonpath/jsonpath.h"

#include <algorithm>

#include "base/jsonpath/parser.h"

namespace lumeris::jsonpath {
namespace {

using json::Value;

constexpr size_t MaxSteps = 10'000'000;

class Search {
 public:
  explicit Search(const Value& root) : root(root) {}

  std::vector<Value> Find(const Query& query, const Value& current, size_t limit) {
    std::vector<Value> matches;
    // A path from `$` starts at the root even inside a filter; one from `@` starts at the value
    // being tested.
    Visit(query, 0, query.IsFromRoot ? root : current, {matches, limit});
    return matches;
  }

  bool IsExhausted() const { return steps > MaxSteps; }

 private:
  struct Matches {
    std::vector<Value>& Found;
    size_t Limit;

    bool IsFull() const { return Found.size() >= Limit; }
  };

  /// Goes on from a value that the first segments have led to.
  void Visit(const Query& query, size_t position, const Value& value, const Matches& matches) {
    // Fullness is tested first, so a search that has its matches uses up no more steps and is not
    // reported as exhausted on their account.
    if (matches.IsFull() || ++steps > MaxSteps) {
      return;
    }
    if (position == query.Segments.size()) {
      matches.Found.push_back(value);
      return;
    }
    const Segment& segment = query.Segments[position];
    for (const Selector& selector : segment.Selectors) {
      std::visit(
          [&](const auto& one) {
            Select(one, value, [&](const Value& next) { Visit(query, position + 1, next, matches); });
          },
          selector);
    }
    // The position stays, so the same segment is tried again on each child and on down. A value's
    // own matches come before those found deeper.
    if (segment.IsDeep) {
      Select(AllSelector(), value, [&](const Value& next) { Visit(query, position, next, matches); });
    }
  }

  template <class Next>
  void Select(const std::string& name, const Value& value, Next next) {
    if (const Value* member = value.Find(name)) {
      next(*member);
    }
  }

  template <class Next>
  void Select(int64_t index, const Value& value, Next next) {
    const auto length = static_cast<int64_t>(value.Items().size());
    // With three items, -1 becomes 2, while -4 becomes -1 and selects nothing.
    const int64_t position = index < 0 ? index + length : index;
    if (position >= 0 && position < length) {
      next(value.At(static_cast<size_t>(position)));
    }
  }

  template <class Next>
  void Select(AllSelector /*all*/, const Value& value, Next next) {
    for (const Value& item : value.Items()) {
      next(item);
    }
    for (const json::Member& member : value.Members()) {
      next(member.GetValue());
    }
  }

  template <class Next>
  void Select(const SliceSelector& slice, const Value& value, Next next) {
    const auto length = static_cast<int64_t>(value.Items().size());
    const bool isForward = slice.Step > 0;
    // Negative positions count from the end, then all are clamped. Going backward the range is
    // shifted to -1 through length - 1, because the end is exclusive and must be able to lie
    // before the first item.
    const auto bound = [&](std::optional<int64_t> given, int64_t absent) {
      const int64_t position = !given ? absent : *given < 0 ? *given + length : *given;
      return isForward ? std::clamp<int64_t>(position, 0, length) : std::clamp<int64_t>(position, -1, length - 1);
    };
    const int64_t start = bound(slice.Start, isForward ? 0 : length - 1);
    // Going backward, a missing end means before the first item. A written -1 would mean the last
    // item instead.
    const int64_t end = slice.End || isForward ? bound(slice.End, length) : -1;
    // A step longer than the array leaves it after one item anyway, so shortening it changes
    // nothing and keeps `at += step` from overflowing. A step of 0 selects nothing.
    const int64_t step = std::clamp<int64_t>(slice.Step, -length - 1, length + 1);
    for (int64_t at = start; step != 0 && (isForward ? at < end : at > end); at += step) {
      next(value.At(static_cast<size_t>(at)));
    }
  }

  template <class Next>
  void Select(const FilterSelector& filter, const Value& value, Next next) {
    Select(AllSelector(), value, [&](const Value& candidate) {
      if (Holds(*filter.Test, candidate)) {
        next(candidate);
      }
    });
  }

  bool Holds(const Test& test, const Value& current) {
    const auto holds = [&](const Test& part) { return Holds(part, current); };
    switch (test.Kind) {
      case TestKind::And:
        return std::ranges::all_of(test.Parts, holds);
      case TestKind::Or:
        return std::ranges::any_of(test.Parts, holds);
      case TestKind::Not:
        return !holds(test.Parts.front());
      case TestKind::Exists:
        // Only presence counts: a member that is null or false exists too.
        return ValueOf(test.Operands.front(), current).has_value();
      default:
        return Compare(test.Kind, ValueOf(test.Operands[0], current), ValueOf(test.Operands[1], current));
    }
  }

  std::optional<Value> ValueOf(const Operand& operand, const Value& current) {
    if (const auto* constant = std::get_if<Value>(&operand)) {
      return *constant;
    }
    // The first match stands for the whole path in a comparison. No match gives an empty optional,
    // which differs from a null value.
    const std::vector<Value> found = Find(std::get<Query>(operand), current, 1);
    return found.empty() ? std::nullopt : std::optional(found.front());
  }

  /// Only numbers and texts have an order.
  static bool Compare(TestKind kind, const std::optional<Value>& left, const std::optional<Value>& right) {
    // Two missing values are equal as well, so `@.load == @.none` holds where neither is there.
    if (kind != TestKind::Less && left == right) {
      return true;
    }
    // From here on LessOrEqual and Less are the same question, since equal values have already
    // been dealt with.
    if (kind == TestKind::Equal || !left || !right) {
      return false;
    }
    if (left->IsString() && right->IsString()) {
      return *left->AsString() < *right->AsString();
    }
    const std::optional<double> first = left->AsDouble();
    const std::optional<double> second = right->AsDouble();
    return first && second && *first < *second;
  }

  const Value& root;
  // Not reset between searches, so the paths inside filters draw on the same allowance.
  size_t steps = 0;
};

}  // namespace

Result<Path> Path::Parse(std::string_view text) {
  return Path(std::make_shared<const Query>(TRY(ParsePath(text))));
}

Result<std::vector<Value>> Path::Select(const Value& document, size_t limit) const {
  Search search(document);
  std::vector<Value> matches = search.Find(*query, document, limit);
  // Matches already found are dropped, since the list might lack some.
  return search.IsExhausted() ? Result<std::vector<Value>>(ErrTooMuchWork) : std::move(matches);
}

}  // namespace lumeris::jsonpath
