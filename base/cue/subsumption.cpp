/*
 * Decides whether one evaluated node takes in all instances of another, and describes the first
 * place where it doesn't. Comparison walks both nodes side by side: Covers settles problems,
 * alternatives, kinds, scalars and requirements, then goes down into fields or elements, which
 * lead back to Covers. Differ records the first difference in Found, which Escape returns. The set
 * of compared pairs is shared by the whole walk and ends recursion; Try restores both when an
 * alternative fails.
 */
#include "base/cue/subsumption.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/text/format.h"

namespace lumeris::cue {
namespace {

struct Interval {
  long double Least = -HUGE_VALL;
  long double Greatest = HUGE_VALL;
  bool WithoutLeast = false;
  bool WithoutGreatest = false;

  // At equal limits, the side that leaves out its limit is the smaller one: >=5 includes >5, but
  // >5 doesn't include >=5.
  bool Includes(const Interval& other) const {
    return (other.Least > Least || (other.Least == Least && (!WithoutLeast || other.WithoutLeast))) &&
           (other.Greatest < Greatest || (other.Greatest == Greatest && (!WithoutGreatest || other.WithoutGreatest)));
  }
};

/// The numbers that a type or bound allows.
std::optional<Interval> IntervalOf(const Expr& requirement) {
  if (requirement.Type == Type::Basic && BasicTypes()[requirement.Up].Bounded) {
    const BasicType& basic = BasicTypes()[requirement.Up];
    return Interval{.Least = basic.Least, .Greatest = basic.Greatest};
  }
  // The range test needs Less, LessEqual, Greater and GreaterEqual to stay together in this order
  // in the enum. Other operators and bounds on strings have no interval.
  if (requirement.Type != Type::Bound || requirement.Op < Op::Less || requirement.Op > Op::GreaterEqual ||
      KindOf(requirement.Items()[0].Type) == Kind::String) {
    return std::nullopt;
  }
  const long double limit = NumberOf(requirement.Items()[0]);
  const bool without = requirement.Op == Op::Less || requirement.Op == Op::Greater;
  // For <10 this gives minus infinity up to 10, with 10 itself left out; the side not named keeps
  // its infinite default.
  return requirement.Op <= Op::LessEqual ? Interval{.Greatest = limit, .WithoutGreatest = without}
                                         : Interval{.Least = limit, .WithoutLeast = without};
}

class Comparison {
 public:
  Comparison(const Context& context, Subsumption how) : graph(context), how(how) {}

  bool Covers(Node& wide, Node& narrow) {
    Node* wider = Evaluated(wide);
    Node* narrower = Evaluated(narrow);
    // A narrow node with a problem has no instances, so there is nothing to cover, even if the
    // wide one has a problem too. A wide node without parts asks for nothing.
    if (narrower->Problem != nullptr || (wider->Parts.IsEmpty() && wider->Problem == nullptr)) {
      return true;
    }
    if (wider->Problem != nullptr) {
      return Differ(*wider, *narrower);
    }
    // A pair that recurs within itself, as in recursive schemas, adds no difference of its own.
    if (!compared.emplace(KeyOf(*wider), KeyOf(*narrower)).second) {
      return true;
    }
    const auto isCovered = [&](const Alternative& one) { return Covers(*wider, *one.Node); };
    // The narrow side must be split first, since each of its alternatives may be covered by a
    // different wide one. For 1 | 2 within 2 | 3 | 1, no single wide alternative covers both.
    if (!narrower->Alternatives.IsEmpty()) {
      return std::ranges::all_of(narrower->Alternatives, isCovered);
    }
    if (!wider->Alternatives.IsEmpty()) {
      const bool covers =
          std::ranges::any_of(wider->Alternatives, [&](const Alternative& one) { return Try(*one.Node, *narrower); });
      // Try has dropped the differences of the single alternatives, so the disjunction is reported
      // as a whole.
      return covers || Differ(*wider, *narrower);
    }
    // Kinds are bit sets, and the narrow one must be a subset: int is covered by number, but not
    // the reverse.
    const bool isKindCovered = (narrower->Kinds & wider->Kinds) == narrower->Kinds;
    const bool isScalarCovered =
        wider->Scalar == nullptr || (narrower->Scalar != nullptr && SameScalar(*wider->Scalar, *narrower->Scalar));
    if (!isKindCovered || !isScalarCovered ||
        !std::ranges::all_of(wider->Parts, [&](const Part& part) { return Implies(*narrower, part); })) {
      return Differ(*wider, *narrower);
    }
    return (wider->Kinds != Kind::Struct || CoversFields(*wider, *narrower)) &&
           (wider->Kinds != Kind::List || CoversElements(*wider, *narrower));
  }

  std::optional<Failure> Found;

 private:
  using Key = std::vector<std::pair<const Expr*, const Scope*>>;

  // Identifies a node by the expressions and scopes of its parts, not by its address, so that a
  // schema that refers to itself yields a known key again further down.
  static Key KeyOf(const Node& node) {
    Key key;
    for (const Part& part : node.Parts) {
      key.emplace_back(part.Of.Expr, part.Of.Scope);
    }
    return key;
  }

  /// Compares without recording where it fails.
  bool Try(Node& wide, Node& narrow) {
    // Pairs noted during a failed attempt must go, or they would count as covered when met again.
    // After a success they stay, as they do hold.
    const std::set<std::pair<Key, Key>> before = compared;
    const std::optional<Failure> found = Found;
    const bool covers = Covers(wide, narrow);
    if (!covers) {
      compared = before;
      Found = found;
    }
    return covers;
  }

  // In Plain mode a node with a default is compared as that default, on either side.
  Node* Evaluated(Node& node) {
    Node* evaluated = graph.Evaluated(node);
    Node* chosen = how == Subsumption::Plain ? Graph::DefaultOf(*evaluated) : nullptr;
    return chosen == nullptr ? evaluated : chosen;
  }

  /// Whether all that the node may be fulfils the requirement.
  static bool Implies(const Node& node, const Part& part) {
    const Expr& requirement = *part.Of.Expr;
    // Needs List to be the last of the literal types in the enum.
    if (requirement.Type <= Type::List || (requirement.Type == Type::Basic && !BasicTypes()[requirement.Up].Bounded)) {
      return true;  // Compared by kinds, fields and elements.
    }
    if (node.Scalar != nullptr) {
      return Fulfils(*node.Scalar, requirement);
    }
    const std::optional<Interval> allowed = IntervalOf(requirement);
    // The parts of a node hold together, so one that implies the requirement is enough: uint8
    // implies >=0, as 0 to 255 lies within 0 to infinity. Without intervals, only the same
    // expression or one of equal type and text counts.
    return std::ranges::any_of(node.Parts, [&](const Part& own) {
      const std::optional<Interval> interval = IntervalOf(*own.Of.Expr);
      return own.Of.Expr == &requirement || (allowed && interval && allowed->Includes(*interval)) ||
             (own.Of.Expr->Type == requirement.Type && TextOf(*own.Of.Expr) == TextOf(requirement));
    });
  }

  bool CoversFields(Node& wide, Node& narrow) {
    for (Node* field : wide.Arcs) {
      if (field->Label.Kind != LabelKind::Regular) {
        continue;
      }
      Node* other = Graph::Find(narrow, field->Label);
      // An instance without the field gets its default.
      if (other == nullptr ? Graph::DefaultOf(*field) == nullptr : !Covers(*field, *other)) {
        // Changes nothing if Covers has already recorded a deeper difference, as Found keeps the
        // first.
        return Differ(*field, narrow);
      }
    }
    std::set<std::string_view> names;
    for (const Node* field : narrow.Arcs) {
      if (field->Label.Kind == LabelKind::Regular) {
        names.insert(field->Label.Name);
      }
    }
    for (const Part& part : narrow.Parts) {
      for (const Decl& decl : part.Of.Expr->Type == Type::Struct ? part.Of.Expr->Decls() : std::span<const Decl>()) {
        // Optional fields are no arcs of the node, yet an instance may have them, so the wide side
        // must accept them too.
        if (decl.Is == Decl::Form::Optional && decl.Kind == LabelKind::Regular) {
          names.insert(decl.Name);
        }
      }
    }
    for (const std::string_view name : names) {
      const Label label{.Name = name};
      if (Graph::Find(wide, label) != nullptr) {
        continue;
      }
      Node* member = graph.Member(wide, label);
      Node* field = Graph::Find(narrow, label);
      field = field == nullptr ? graph.Member(narrow, label) : field;
      // Outside Plain mode a refused name is no difference in itself; only the values are
      // compared.
      const bool isRefused = how == Subsumption::Plain && Graph::RefusalOf(wide, *member) != nullptr;
      if (isRefused || !Covers(*member, *field)) {
        return Differ(*member, *field);
      }
    }
    return true;
  }

  bool CoversElements(Node& wide, Node& narrow) {
    const bool isWideOpen = IsOpenList(wide);
    const size_t count = narrow.Arcs.Size();
    // A wide list of two elements that is open takes two or more; a closed one takes exactly two,
    // and only from a closed list, since an open one could grow.
    const bool isLengthCovered =
        isWideOpen ? count >= wide.Arcs.Size() : count == wide.Arcs.Size() && !IsOpenList(narrow);
    if (!isLengthCovered) {
      return Differ(wide, narrow);
    }
    // In an open list, one more index stands for all further elements.
    for (uint32_t i = 0; i < count + (IsOpenList(narrow) ? 1 : 0); ++i) {
      const Label label{.Index = i, .Kind = LabelKind::Element};
      Node* element = Graph::Find(wide, label);
      Node* other = Graph::Find(narrow, label);
      if (!Covers(element == nullptr ? *graph.Member(wide, label) : *element,
                  other == nullptr ? *graph.Member(narrow, label) : *other)) {
        // Covers has recorded the difference already.
        return false;
      }
    }
    return true;
  }

  bool Differ(const Node& wide, const Node& narrow) {
    if (!Found) {
      const auto conjunctOf = [&](const Node& node) {
        return node.Parts.IsEmpty() ? graph.ConjunctOf(node) : node.Parts[0].Of;
      };
      Found = graph.Describe(
          {.Why = Failure::Reason::Conflict, .First = conjunctOf(wide), .Second = conjunctOf(narrow)}, PathOf(wide));
      Found->Message = text::Format("%s does not include %s", Found->Schema, Found->Data);
    }
    return false;
  }

  Graph graph;
  Subsumption how;
  std::set<std::pair<Key, Key>> compared;
};

}  // namespace

std::optional<Failure> Escape(const Context& context, const Node& wide, const Node& narrow, Subsumption how) {
  Comparison comparison(context, how);
  // Finished nodes are only read.
  comparison.Covers(const_cast<Node&>(wide), const_cast<Node&>(narrow));
  // The result of Covers isn't needed: whenever it is false, Found has been set.
  return comparison.Found;
}

}  // namespace lumeris::cue
