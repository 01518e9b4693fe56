#include "pkg/expr/mathexp/expr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

#include "pkg/expr/mathexp/numbers.h"
#include "pkg/expr/mathexp/union.h"

namespace lumeris::mathexp {
namespace {

using parse::ItemType;
using parse::NodeType;

template <auto Function>
double Known(double x) {
  return std::isnan(x) ? NaN : Function(x);
}

/// 1 or 0, and NaN for null.
template <auto Predicate>
double Test(double x) {
  return IsNull(x) ? NaN : Predicate(x) ? 1 : 0;
}

constexpr std::array<parse::Func, 13> Functions{{
    {"abs", true, Known<[](double x) { return std::fabs(x); }>},
    {"log", true, Known<[](double x) { return std::log(x); }>},
    {"round", true, Known<[](double x) { return std::round(x); }>},
    {"ceil", true, Known<[](double x) { return std::ceil(x); }>},
    {"floor", true, Known<[](double x) { return std::floor(x); }>},
    {"is_nan", true, Test<[](double x) { return std::isnan(x); }>},
    {"is_inf", true, Test<[](double x) { return std::isinf(x); }>},
    {"is_null", true, [](double x) { return IsNull(x) ? 1.0 : 0.0; }},
    {"is_number", true, [](double x) { return std::isfinite(x) ? 1.0 : 0.0; }},
    {"nan", false, [](double) { return NaN; }},
    {"inf", false, [](double) { return std::numeric_limits<double>::infinity(); }},
    {"infn", false, [](double) { return -std::numeric_limits<double>::infinity(); }},
    {"null", false, [](double) { return Null; }},
}};

double Negate(double x) {
  return IsNull(x) ? Null : -x;
}

double Not(double x) {
  return std::isnan(x) ? x : x == 0 ? 1 : 0;
}

/// Numbers for an operator: a list, or one that stands for a whole list.
struct Operand {
  double Take() { return *std::exchange(Next, Next + Step); }

  const double* Next;
  ptrdiff_t Step;
};

/// What comes out of two numbers of which one is null or NaN.
double CombineMissing(double left, double right) {
  return IsNull(left) || IsNull(right) ? Null : NaN;
}

/// `compute` is given neither null nor NaN.
template <class Compute>
void CombineNumbers(Operand left, Operand right, std::span<double> out, Compute compute) {
  for (double& result : out) {
    const double a = left.Take();
    const double b = right.Take();
    result = std::isunordered(a, b) ? CombineMissing(a, b) : compute(a, b);
  }
}

void CombineWith(ItemType symbol, Operand left, Operand right, std::span<double> out) {
  const auto combine = [&](auto compute) { CombineNumbers(left, right, out, compute); };
  switch (symbol) {
    case ItemType::Plus:
      return combine([](double a, double b) { return a + b; });
    case ItemType::Minus:
      return combine([](double a, double b) { return a - b; });
    case ItemType::Multiply:
      return combine([](double a, double b) { return a * b; });
    case ItemType::Divide:
      return combine([](double a, double b) { return a / b; });
    case ItemType::Modulo:
      return combine([](double a, double b) { return std::fmod(a, b); });
    case ItemType::Power:
      return combine([](double a, double b) { return std::pow(a, b); });
    case ItemType::Equal:
      return combine([](double a, double b) -> double { return a == b; });
    case ItemType::NotEqual:
      return combine([](double a, double b) -> double { return a != b; });
    case ItemType::Greater:
      return combine([](double a, double b) -> double { return a > b; });
    case ItemType::Less:
      return combine([](double a, double b) -> double { return a < b; });
    case ItemType::GreaterEqual:
      return combine([](double a, double b) -> double { return a >= b; });
    case ItemType::LessEqual:
      return combine([](double a, double b) -> double { return a <= b; });
    default:
      break;
  }
  // "&&" and "||" are decided by the left side where that is enough, even if the right one is NaN.
  const bool deciding = symbol == ItemType::Or;
  for (double& result : out) {
    const double a = left.Take();
    const double b = right.Take();
    const bool isDecided = !IsNull(a) && !IsNull(b) && (a != 0) == deciding;
    result = isDecided ? deciding : std::isunordered(a, b) ? CombineMissing(a, b) : b != 0;
  }
}

/// Tells whether two operands have the same times, strictly ascending. Many share theirs, so it remembers the last
/// answer. All operands must be there from the start: new times could lie where others were freed.
class TimeComparison {
 public:
  bool AreSame(std::span<const Time> left, std::span<const Time> right) {
    if (left.data() != lastLeft || right.data() != lastRight) {
      lastLeft = left.data();
      lastRight = right.data();
      same = (lastLeft == lastRight || std::ranges::equal(left, right)) &&
             std::ranges::adjacent_find(left, std::greater_equal()) == left.end();
    }
    return same;
  }

 private:
  const Time* lastLeft = nullptr;
  const Time* lastRight = nullptr;
  bool same = false;
};

class Execution {
 public:
  Execution(std::string_view refID, const Vars& vars, Budget& budget) : refID(refID), vars(vars), budget(budget) {}

  Result<Results> Run(const Context& ctx, std::span<const parse::Node> nodes) {
    for (const parse::Node& node : nodes) {
      TRY(ctx.Check());
      switch (node.Type) {
        case NodeType::Number:
          computed.push_back({{Scalar{refID, node.Number}}, {}});
          break;
        case NodeType::Variable: {
          const auto found = vars.find(node.Variable);
          computed.push_back({found != vars.end() ? found->second.Values : std::vector<Value>(), {}});
          break;
        }
        case NodeType::Unary:
          TRY(Apply(node.Operator == ItemType::Minus ? Negate : Not));
          break;
        case NodeType::Binary: {
          Computed right = Pop();
          Computed left = Pop();
          computed.push_back(TRY(Binary(node, std::move(left), std::move(right))));
          break;
        }
        case NodeType::Func:
          if (node.Function->HasArgument) {
            TRY(Apply(node.Function->Apply));
          } else {
            computed.push_back({{Scalar{refID, ToNullable(node.Function->Apply(0))}}, {}});
          }
          break;
        case NodeType::String:
          break;  // No function takes one.
      }
    }
    if (computed.back().Taken.Total() == 0) {
      TRY(TakeRoom(computed.back()));  // The answer has the values of a variable once more.
    }
    return Results{Pop().Values};
  }

 private:
  struct Computed {
    std::vector<Value> Values;
    Budget::Room Taken;  // A variable's own values take none.
  };

  Computed Pop() {
    Computed last = std::move(computed.back());
    computed.pop_back();
    return last;
  }

  Result<> TakeRoom(Computed& results) {
    const Budget::Room before = budget.Taken();
    for (const Value& value : results.Values) {
      TRY_OR(budget.Take(value.Len()), errors::Format("computing %d values %w", results.Values.size(), error));
    }
    results.Taken = budget.Taken() - before;
    return {};
  }

  /// Puts a new value in the place of each of the last results.
  Result<> Apply(double (*function)(double)) {
    Computed& results = computed.back();
    if (results.Taken.Total() == 0) {
      TRY(TakeRoom(results));
    }
    NumberSupply numbers(results.Taken.Total());
    for (Value& value : results.Values) {
      if (const auto* series = value.As<Series>()) {
        std::shared_ptr<double[]> applied = series->ReuseValues();
        if (!applied) {
          applied = numbers.Take(series->Len());
        }
        std::ranges::transform(series->Values(), applied.get(), function);
        value = Series(refID, series->GetLabels(), series->TimeField(), applied);
      } else if (value.As<NoData>() != nullptr) {
        value = NoData();
      } else {
        value = Single(value.GetLabels(), function(Read(value)), value.As<Scalar>() != nullptr);
      }
    }
    return {};
  }

  Result<Computed> Binary(const parse::Node& node, Computed leftSide, Computed rightSide) {
    budget.GiveBack(leftSide.Taken);
    budget.GiveBack(rightSide.Taken);
    const Budget::Room before = budget.Taken();
    std::vector<Value>& left = leftSide.Values;
    std::vector<Value>& right = rightSide.Values;
    const std::vector<Union> unions = TRY(Unite(left, right, budget));
    std::vector<size_t> leftUses(left.size());
    std::vector<size_t> rightUses(right.size());
    for (const Union& pair : unions) {
      ++leftUses[pair.Left];
      ++rightUses[pair.Right];
    }
    Computed results{{}, budget.Taken() - before};
    results.Values.reserve(unions.size());
    TimeComparison times;
    NumberSupply numbers(results.Taken.Total());
    for (const Union& pair : unions) {
      Value& a = left[pair.Left];
      Value& b = right[pair.Right];
      if (a.As<NoData>() != nullptr || b.As<NoData>() != nullptr) {
        return errors::Format("not implemented: binary %v on %s and %s", node.Text, KindName(a), KindName(b));
      }
      const bool leftHasServed = --leftUses[pair.Left] == 0;
      const bool rightHasServed = --rightUses[pair.Right] == 0;
      // The result takes the memory of an operand that isn't needed any more: new memory costs more than computing.
      std::shared_ptr<double[]> room = leftHasServed ? ReuseValues(a) : nullptr;
      if (!room && rightHasServed) {
        room = ReuseValues(b);
      }
      results.Values.push_back(Combine(node.Operator, a, b, pair.Labels, times, std::move(room), numbers));
      if (leftHasServed) {
        a = Scalar();
      }
      if (rightHasServed) {
        b = Scalar();
      }
    }
    return results;
  }

  static std::shared_ptr<double[]> ReuseValues(const Value& value) {
    const auto* series = value.As<Series>();
    return series != nullptr ? series->ReuseValues() : nullptr;
  }

  /// `room` is memory for the numbers of the result; null when none can be reused.
  Value Combine(ItemType symbol, const Value& a, const Value& b, const SharedLabels& labels, TimeComparison& times,
                std::shared_ptr<double[]> room, NumberSupply& numbers) {
    const auto* left = a.As<Series>();
    const auto* right = b.As<Series>();
    const double leftNumber = left == nullptr ? Read(a) : 0;
    const double rightNumber = right == nullptr ? Read(b) : 0;
    if (left == nullptr && right == nullptr) {
      double result = 0;
      CombineWith(symbol, {&leftNumber, 0}, {&rightNumber, 0}, {&result, 1});
      return Single(labels, result, a.As<Scalar>() != nullptr && b.As<Scalar>() != nullptr);
    }
    if (left != nullptr && right != nullptr && !times.AreSame(left->Times(), right->Times())) {
      return Join(symbol, *left, *right, labels);
    }
    const Series& series = left != nullptr ? *left : *right;
    if (!room) {
      room = numbers.Take(series.Len());
    }
    CombineWith(symbol, left != nullptr ? Operand{left->Values().data(), 1} : Operand{&leftNumber, 0},
                right != nullptr ? Operand{right->Values().data(), 1} : Operand{&rightNumber, 0},
                {room.get(), series.Len()});
    return Series(refID, labels, series.TimeField(), std::move(room));
  }

  /// Combines the points that have a partner at the same time. Of several on the right side the last one counts.
  Series Join(ItemType symbol, const Series& left, const Series& right, const SharedLabels& labels) {
    const SortedPoints partners(right);
    std::vector<Time> times;
    std::vector<double> leftValues;
    std::vector<double> rightValues;
    auto after = partners.Times.begin();  // The first partner behind the point.
    for (size_t i = 0; i < left.Len(); ++i) {
      const Time& time = left.Times()[i];
      if (i > 0 && time < left.Times()[i - 1]) {
        after = std::ranges::upper_bound(partners.Times, time);
      }
      while (after != partners.Times.end() && *after <= time) {
        ++after;
      }
      if (after != partners.Times.begin() && after[-1] == time) {
        times.push_back(time);
        leftValues.push_back(left.Values()[i]);
        rightValues.push_back(partners.Values[after - partners.Times.begin() - 1]);
      }
    }
    const std::shared_ptr<double[]> values = std::make_shared_for_overwrite<double[]>(times.size());
    CombineWith(symbol, {leftValues.data(), 1}, {rightValues.data(), 1}, {values.get(), times.size()});
    return Series(refID, labels, data::NewField<Time>("Time", {}, std::move(times)), values);
  }

  Value Single(const SharedLabels& labels, double value, bool isScalar) const {
    if (isScalar) {
      return Scalar{refID, ToNullable(value)};
    }
    return Number{refID, labels, ToNullable(value)};
  }

  /// The one number of a Scalar or a Number.
  static double Read(const Value& value) {
    const auto* scalar = value.As<Scalar>();
    return FromNullable(scalar != nullptr ? scalar->Value : value.As<Number>()->Value);
  }

  static std::string_view KindName(const Value& value) {
    switch (value.Type()) {
      case ReturnType::Scalar:
        return "mathexp.Scalar";
      case ReturnType::NumberSet:
        return "mathexp.Number";
      case ReturnType::SeriesSet:
        return "mathexp.Series";
      default:
        return "mathexp.NoData";
    }
  }

  const std::string refID;
  const Vars& vars;
  Budget& budget;
  std::vector<Computed> computed;  // Operands that no operator has taken yet.
};

}  // namespace

Result<Expr> Expr::New(std::string_view text) {
  return Expr(TRY(parse::Tree::Parse(text, Functions)));
}

Result<Results> Expr::Execute(const Context& ctx, std::string_view refID, const Vars& vars, Budget& budget) const {
  return Execution(refID, vars, budget).Run(ctx, tree.Nodes());
}

}  // namespace lumeris::mathexp
