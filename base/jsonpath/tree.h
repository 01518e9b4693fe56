#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/json/value.h"

namespace lumeris::jsonpath {

struct Test;

struct AllSelector {};

struct SliceSelector {
  std::optional<int64_t> Start;
  std::optional<int64_t> End;
  int64_t Step = 1;
};

struct FilterSelector {
  std::shared_ptr<const jsonpath::Test> Test;
};

/// A member's name or an item's index are selectors too.
using Selector = std::variant<std::string, int64_t, AllSelector, SliceSelector, FilterSelector>;

struct Segment {
  bool IsDeep = false;  ///< Also selects among all that lies below.
  std::vector<Selector> Selectors;
};

struct Query {
  bool IsFromRoot = true;
  std::vector<Segment> Segments;
};

/// A constant, or the first match of a query.
using Operand = std::variant<json::Value, Query>;

enum class TestKind : uint8_t { Exists, Equal, Less, LessOrEqual, And, Or, Not };

/// A condition on the value "@".
struct Test {
  TestKind Kind = TestKind::Exists;
  std::vector<Operand> Operands;  ///< One for Exists, two for comparisons.
  std::vector<Test> Parts;        ///< One for Not, two or more for And and Or.
};

}  // namespace lumeris::jsonpath
