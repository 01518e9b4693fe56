/*
 * Decides disjunctions by trial. Decide meets them while a node is evaluated: it follows picks
 * that were already made and leaves the first one without a pick as undecided. Choose then
 * evaluates one trial node per alternative, each with one more pick, and a trial may meet a
 * further disjunction and choose again. What survives is gathered in the node's flat list of
 * alternatives, from which DefaultOf takes the default. Picks are matched to disjunctions only by
 * the order of arrival, so evaluation must meet them in the same order each time.
 */
#include <algorithm>
#include <functional>

#include "base/cue/graph.h"

namespace lumeris::cue {

// Nested disjunctions become one list in source order: `(*1 | 2) | *3` gives 1 marked, 2 unmarked
// and 3 marked. Each option is a copy of the conjunct with only its expression replaced, so it
// keeps scope, closedness and choices.
std::vector<Graph::Option> Graph::OptionsOf(const Conjunct& disjunction) {
  std::vector<Option> options;
  const std::function<void(const Expr&, bool)> collect = [&](const Expr& expr, bool isMarked) {
    if (expr.Type == Type::Or) {
      for (const Expr& item : expr.Items()) {
        collect(item, isMarked);
      }
    } else if (expr.Type == Type::Marked) {
      collect(*expr.Parts, true);
    } else {
      options.push_back({.Of = disjunction, .IsMarked = isMarked});
      options.back().Of.Expr = &expr;
    }
  };
  if (disjunction.Expr->Type == Type::Or) {
    collect(*disjunction.Expr, false);
    return options;
  }
  if (Node* list = Resolve(disjunction.Expr->Items()[0], disjunction.Scope)) {
    list = Settle(*list);
    for (const Node* element : list == nullptr ? List<Node*>() : list->Arcs) {
      options.push_back({.Of = disjunction});
      options.back().Of.Expr = ConjunctOf(*element).Expr;
    }
  }
  return options;
}

void Graph::Decide(Node& node, const Conjunct& disjunction) {
  // The same disjunction may arrive by several references. Deciding it each time would multiply the alternatives.
  const bool isKnown = std::ranges::any_of(node.Disjunctions, [&](const Conjunct& known) {
    // An open copy that came earlier can't stand in for a closed one, or the closedness would be
    // lost.
    return known.Expr == disjunction.Expr && known.Scope == disjunction.Scope && known.Choices == disjunction.Choices &&
           (known.Closed || !disjunction.Closed);
  });
  if (isKnown) {
    return;
  }
  node.Disjunctions.Push(Memory, disjunction);
  cue::Choices* choices = disjunction.Choices;
  // Goes outwards past every set of choices whose picks are used up.
  while (choices != nullptr && choices->Next == choices->Made.size()) {
    choices = choices->Outer;
  }
  if (choices == nullptr) {
    AddPart(node, {.Of = disjunction});
    // Only the first is kept for Choose. Later ones arrive again in its trials, where the first
    // already has its pick.
    if (node.Undecided == nullptr) {
      node.Undecided = Memory.New<Conjunct>(disjunction);
    }
    return;
  }
  Add(node, OptionsOf(disjunction)[choices->Made[choices->Next++]].Of);
}

/// Tries each alternative of the first undecided disjunction, in a node of its own that decides the later ones.
void Graph::Choose(Node& node) {
  const Conjunct disjunction = *node.Undecided;
  const std::vector<Option> options = OptionsOf(disjunction);
  const bool hasMarks = std::ranges::any_of(options, &Option::IsMarked);
  struct Survivor {
    Node* Of;
    bool IsMarked;
  };
  std::vector<Survivor> survivors;
  Kind kinds = Kind::Bottom;
  for (size_t i = 0; i < options.size(); ++i) {
    Node* trial = NewNode(node.Parent, node.Label);
    trial->Given = node.Given.Fork();
    // A trial repeats the node's picks and adds its own: after {1}, the third alternative gives
    // {1, 2}.
    auto* chosen = Memory.Array<uint16_t>(node.Chosen.size() + 1);
    *std::ranges::copy(node.Chosen, chosen).out = static_cast<uint16_t>(i);
    trial->Chosen = {chosen, node.Chosen.size() + 1};
    if (Fails(*trial)) {
      continue;
    }
    kinds = kinds | trial->Kinds;
    survivors.push_back({.Of = trial, .IsMarked = options[i].IsMarked});
  }
  if (survivors.empty()) {
    const Part* other = std::ranges::find_if(node.Parts, [&](const Part& part) {
      return part.Of.Expr != disjunction.Expr && part.Of.Expr->Type != Type::Top;
    });
    const Part* choice =
        std::ranges::find_if(node.Parts, [&](const Part& part) { return part.Of.Expr == disjunction.Expr; });
    if (other == node.Parts.end()) {
      return Fail(node, {.First = disjunction, .Message = "no alternative holds"});
    }
    const Conjunct last = node.Parts[node.Parts.Size() - 1].Of;
    // The order of the parts is kept in the message. For `"dark" | "light"` and then 5, the
    // disjunction is named first and the last part, 5, second.
    const bool isFirst = choice < other;
    return Fail(node, {.Why = Failure::Reason::Conflict,
                       .First = isFirst ? disjunction : other->Of,
                       .Second = isFirst ? last : disjunction});
  }
  const bool anyInnerMarks = std::ranges::any_of(survivors, [](const Survivor& one) { return one.Of->HasMarks; });
  const auto add = [&](Node* found, const Survivor& from, bool isInnerDefault) {
    // A default must be one on every level that has marks. In `(*1 | 2) & (1 | *2)` each value is
    // marked on one side only, so neither is the default.
    const bool isDefault =
        hasMarks ? from.IsMarked && (!from.Of->HasMarks || isInnerDefault) : from.Of->HasMarks && isInnerDefault;
    // Equal results are merged and keep a mark from either, so `*1 | 1` ends as one alternative
    // that is the default.
    for (Alternative& known : node.Alternatives) {
      if (Same(*known.Node, *found)) {
        known.IsDefault |= isDefault;
        return;
      }
    }
    node.Alternatives.Push(Memory, {.Node = found, .IsDefault = isDefault});
  };
  for (const Survivor& survivor : survivors) {
    if (survivor.Of->Alternatives.IsEmpty()) {
      add(survivor.Of, survivor, false);
    }
    for (const Alternative& inner : survivor.Of->Alternatives) {
      add(inner.Node, survivor, inner.IsDefault);
    }
  }
  node.HasMarks = hasMarks || anyInnerMarks;
  node.Kinds = kinds;
}

/// Breadth first: what tells alternatives apart, such as a type, lies near the top.
bool Graph::Fails(Node& root) {
  std::vector<Node*> queue = {&root};
  for (size_t i = 0; i < queue.size(); ++i) {
    Node& node = *queue[i];
    Evaluate(node);
    if (node.Problem != nullptr || !Charge()) {
      return true;
    }
    // The alternatives of such a node have passed their own trials in Choose, so its fields need
    // no visit.
    if (node.Alternatives.IsEmpty()) {
      queue.insert(queue.end(), node.Arcs.begin(), node.Arcs.end());
    }
  }
  return false;
}

// A single alternative counts even without a mark. Among several, exactly one must be the default:
// `*1 | *2` gives null.
Node* Graph::DefaultOf(const Node& node) {
  if (node.Alternatives.Size() == 1) {
    return node.Alternatives[0].Node;
  }
  const auto isDefault = [](const Alternative& one) { return one.IsDefault; };
  return std::ranges::count_if(node.Alternatives, isDefault) == 1
             ? std::ranges::find_if(node.Alternatives, isDefault)->Node
             : nullptr;
}

bool Same(const Node& left, const Node& right) {
  const Node* one = Graph::Settled(left);
  const Node* other = Graph::Settled(right);
  if (one == nullptr || other == nullptr || one->Scalar != nullptr || other->Scalar != nullptr) {
    return one != nullptr && other != nullptr && one->Scalar != nullptr && other->Scalar != nullptr &&
           SameScalar(*one->Scalar, *other->Scalar);
  }
  if (one->Kinds != other->Kinds || one->Arcs.Size() != other->Arcs.Size()) {
    return false;
  }
  // Values that may still grow are the same only if they come from the same expressions.
  const auto mayGrow = [](const Part& part) { return part.IsOpen || part.HasRules || part.Inner == nullptr; };
  if (std::ranges::any_of(one->Parts, mayGrow) || std::ranges::any_of(other->Parts, mayGrow)) {
    return std::ranges::equal(one->Parts, other->Parts, [](const Part& part, const Part& same) {
      return part.Of.Expr == same.Of.Expr && part.Of.Scope == same.Of.Scope;
    });
  }
  return std::ranges::all_of(one->Arcs, [&](const Node* arc) {
    const Node* same = Graph::Find(*other, arc->Label);
    return same != nullptr && Same(*arc, *same);
  });
}

}  // namespace lumeris::cue
