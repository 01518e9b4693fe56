/*
 * Unifies conjuncts into nodes, lazily and within a budget of work. Evaluate feeds each conjunct a
 * node was given to Add, which follows references and sends literals, structs, lists and bounds to
 * their own methods; these record Parts, narrow Kinds and Give conjuncts to the Arcs, which wait
 * for an evaluation of their own. Comprehensions come next, then the checks on the finished node
 * or the choice between alternatives. The work, the depth and the chain of references being
 * followed are shared by the whole graph, so one thread evaluates until Finish has published the
 * result; other graphs then read it or evaluate copies.
 */
#include "base/cue/graph.h"

#include <algorithm>
#include <utility>

#include "base/cue/prepared.h"
#include "base/json/reader.h"

namespace lumeris::cue {
namespace {

/// A struct with more fields than this finds them by a table.
constexpr size_t WideStruct = 16;

/// Evaluations within evaluations: a limit for the stack. It leaves room for documents as deep as JSON may be.
constexpr size_t MaxDepth = json::MaxDepth + 100;

// What is left after `...`, `for` and `if` is a value written straight into the struct, such as a
// reference to a definition.
bool IsEmbedding(const Decl& decl) {
  const Type type = decl.Value.Type;
  return decl.Is == Decl::Form::Other && type != Type::Ellipsis && type != Type::For && type != Type::If;
}

/// Whether a definition lies on the way to what a reference means.
bool NamesDefinition(const Expr& reference) {
  // In `#A.b` the selected label is no definition, but the recursion into the left side finds
  // `#A`, so the reference still closes. For an index just the operand counts, not the expression
  // in the brackets.
  switch (reference.Type) {
    case Type::Reference:
      return IsDefinition(reference.Kind);
    case Type::Selector:
      return IsDefinition(reference.Items()[1].Kind) || NamesDefinition(reference.Items()[0]);
    case Type::Index:
      return NamesDefinition(reference.Items()[0]);
    default:
      return false;
  }
}

}  // namespace

Graph::Graph(const cue::Context& context) : Context(context), work(context.MaxWork()) {}
Graph::~Graph() = default;

// Leaves out the label's kind: labels with one name and different kinds merely collide, and the
// equality of WideKey tells them apart.
size_t Graph::WideHash::operator()(const WideKey& key) const {
  return std::hash<const void*>()(key.Struct) * 31 + std::hash<std::string_view>()(key.Label.Name);
}

// Stops at 0 instead of wrapping round. The call that takes the last unit already returns false:
// with 1 left, work becomes 0 and the step is not done.
bool Graph::Charge() {
  work -= work == 0 ? 0 : 1;
  return work != 0;
}

// Going too deep spends the whole budget, so each later Charge fails and the recursion unwinds,
// leaving the graph exhausted rather than a node with a problem. Callers take depth back
// themselves.
void Graph::Descend() {
  if (++depth > MaxDepth) {
    work = 0;
  }
}

// The deque never moves its elements when it grows, so pointers to nodes stay valid for the life
// of the graph.
Node* Graph::NewNode(Node* parent, const Label& label) {
  return &nodes.emplace_back(Node{.Owner = this, .Parent = parent, .Label = label});
}

Node* Graph::NewNode(Node* parent, const Label& label, const Conjunct& only) {
  Node* node = NewNode(parent, label);
  node->Given.Push(Memory, only);
  return node;
}

Conjunct Graph::ConjunctOf(const Node& node) {
  Expr* expr = NewExpr({.Type = Type::Given});
  // Whatever is done through the pointer leaves nodes of other graphs alone.
  expr->Node = const_cast<Node*>(&node);
  // The new group has no parent, so this conjunct stands apart from any closed struct until
  // AddGiven hangs the value's own groups below it.
  return {.Expr = expr, .Group = Memory.New<Group>()};
}

Node* Graph::BuildPackage(const Parsed& package) {
  // The entry is filled before the imports are built, so a package reached again gets the same
  // node instead of another round of recursion. References into an unordered_map survive the
  // insertions that the recursion makes.
  Node*& built = packages[&package];
  if (built != nullptr) {
    return built;
  }
  Node* root = built = NewNode(nullptr, {});
  HasScopes = true;
  // One group for all files of the package, so that none of them counts as foreign to another; the
  // scopes differ, since each file has its own imports.
  const Group* group = Memory.New<Group>();
  for (const PackageFile& file : package.Files) {
    Node** imports = Memory.Array<Node*>(file.Imports.size());
    std::ranges::transform(file.Imports, imports, [&](const Parsed* import) { return BuildPackage(*import); });
    root->Given.Push(Memory,
                     {.Expr = &file.Body, .Scope = Memory.New<Scope>(nullptr, nullptr, imports), .Group = group});
  }
  return root;
}

void Graph::Finish() {
  std::call_once(finishing, [this] {
    // In the order of the text, as elements of a list may each continue the one before.
    std::vector<Node*> queue = {Root};
    // The queue grows while it is walked. With alternatives left, those are visited in place of
    // the node's own fields. The flag is set even if the work ran out, so IsExhausted has to be
    // asked as well.
    for (size_t i = 0; i < queue.size() && !IsExhausted(); ++i) {
      Node& node = *queue[i];
      Evaluate(node);
      for (const Alternative& alternative : node.Alternatives) {
        queue.push_back(alternative.Node);
      }
      if (node.Alternatives.IsEmpty()) {
        queue.insert(queue.end(), node.Arcs.begin(), node.Arcs.end());
      }
    }
    // Pairs with the acquire in IsFinished: a thread that sees true also sees everything written
    // to the nodes before.
    isFinished.store(true, std::memory_order_release);
  });
}

const Prepared& Graph::PreparedFor(const Node& node) {
  // Held while the value is built, so that two threads never build it twice. The result lives
  // behind a pointer and is not removed, which keeps the returned reference valid after the lock
  // is gone.
  const std::lock_guard lock(preparing);
  std::unique_ptr<const Prepared>& known = prepared[&node];
  if (known == nullptr) {
    known = std::make_unique<const Prepared>(Context, node);
  }
  return *known;
}

void Graph::Evaluate(Node& node) {
  // A Busy node returns at once, so a cycle sees what has been gathered so far. Without work the
  // node stays New.
  if (node.Is != Node::State::New || !Charge()) {
    return;
  }
  node.Is = Node::State::Busy;
  // The chain of references belongs to the node evaluated outside. Kept here, it would make a
  // reference that this node follows for the first time look like one leading back to itself.
  const Following* outside = std::exchange(following, nullptr);
  Descend();
  Choices choices{.Made = node.Chosen};
  // By index and with a copy, since Given may grow and move while a conjunct is being added.
  for (size_t i = 0; i < node.Given.Size(); ++i) {
    Conjunct conjunct = node.Given[i];
    conjunct.Choices = &choices;
    Add(node, conjunct);
  }
  // Runs after everything given, so that a comprehension can look at the fields declared beside
  // it. A nested comprehension is pushed to the same list, and the size is read anew each time.
  for (size_t i = 0; i < node.Deferred.Size(); ++i) {
    const Conjunct comprehension = node.Deferred[i];
    node.IsUnresolved |= !Expand(comprehension, [&](const Conjunct& body) { Add(node, body); });
  }
  // Has to wait until all parts are in, as a bound may follow the scalar it applies to. Length and
  // closedness are left unchecked here while a disjunction is undecided.
  CheckScalar(node);
  if (node.Problem == nullptr && node.Undecided != nullptr) {
    Choose(node);
  } else {
    CheckLength(node);
    CheckClosed(node);
  }
  --depth;
  following = outside;
  node.Is = Node::State::Done;
}

void Graph::Fail(Node& node, const Problem& problem) {
  // The first problem is kept. Add does nothing on a node that has one, so what is reported does
  // not depend on later conjuncts.
  if (node.Problem == nullptr) {
    node.Problem = Memory.New<Problem>(problem);
  }
}

void Graph::Add(Node& node, const Conjunct& conjunct) {
  if (node.Problem != nullptr || !Charge()) {
    return;
  }
  const Expr& expr = *conjunct.Expr;
  switch (expr.Type) {
    case Type::Null:
    case Type::Bool:
    case Type::Integer:
    case Type::Float:
    case Type::String:
      return AddScalar(node, conjunct);
    case Type::Struct:
      return AddStruct(node, conjunct);
    case Type::List:
      return AddList(node, conjunct);
    case Type::Bottom:
      return Fail(node, {.First = conjunct, .Message = expr.Count == 0 ? "explicit error" : expr.Text()});
    case Type::Top:
    case Type::Ellipsis:
    case Type::Pattern:
      return;
    case Type::Basic:
      return Restrict(node, {.Of = conjunct}, BasicTypes()[expr.Up].Kind);
    case Type::Reference:
    case Type::Selector:
    case Type::Index: {
      // Expression and scope must both agree, as the same text in another scope is another
      // reference. In `a: a` with `a: 1`, following `a` meets itself, which is dropped, and then
      // 1, so the node is 1.
      for (const Following* one = following; one != nullptr; one = one->Outer) {
        if (one->Reference == &expr && one->Where == conjunct.Scope) {
          return;  // The reference leads back to itself and says nothing.
        }
      }
      const Following here{.Reference = &expr, .Where = conjunct.Scope, .Outer = following};
      const Node* referent = Resolve(expr, conjunct.Scope);
      if (referent == nullptr) {
        node.IsUnresolved = true;
        return AddPart(node, {.Of = conjunct});
      }
      Descend();
      // Set after Resolve, so that it covers just the conjuncts of the referent. It points into
      // this stack frame and must be taken back before returning.
      following = &here;
      AddReferent(node, conjunct, *referent);
      following = here.Outer;
      --depth;
      return;
    }
    case Type::Given:
      return AddGiven(node, conjunct);
    case Type::And: {
      Conjunct side = conjunct;
      // In `{#A & #B}` each side thus gets a group of its own in AddReferent, and a field has to
      // be allowed by both definitions.
      side.Embedded = false;
      for (const Expr& item : expr.Items()) {
        side.Expr = &item;
        Add(node, side);
      }
      return;
    }
    case Type::Or:
      return Decide(node, conjunct);
    case Type::Marked: {
      Conjunct inner = conjunct;
      inner.Expr = expr.Parts;
      return Add(node, inner);
    }
    case Type::Bound:
      return AddBound(node, conjunct);
    case Type::For:
    case Type::If:
      return node.Deferred.Push(Memory, conjunct);
    case Type::Call:
      if (expr.Op == Op::MinRunes) {
        return AddBound(node, conjunct);
      }
      if (expr.Op == Op::OneOf) {
        return Decide(node, conjunct);
      }
      [[fallthrough]];
    case Type::Unary:
    case Type::Binary: {
      // The computed expression goes through Add like a written one, in the same scope and group.
      // A null result leaves the expression as a part, so that the node still shows what it waits
      // for.
      Conjunct result = conjunct;
      result.Expr = Compute(expr, conjunct.Scope);
      if (result.Expr != nullptr) {
        return Add(node, result);
      }
      node.IsUnresolved = true;
      return AddPart(node, {.Of = conjunct});
    }
  }
}

/// Everything that the node referred to was given, as if it stood here. Whether it is closed depends on the reference.
void Graph::AddReferent(Node& node, const Conjunct& reference, const Node& referent) {
  Conjunct conjunct = reference;
  // In `#A & {b: 1}` the definition gets a group below the outer one. The field b comes from the
  // outer group, which doesn't lie within the new one, so RefusalOf refuses it. An embedded
  // definition shares the group of the struct around it, whose fields are therefore allowed.
  if (NamesDefinition(*reference.Expr)) {
    conjunct.Closed = true;
    conjunct.Group = reference.Embedded ? reference.Group : Memory.New<Group>(reference.Group);
  }
  conjunct.Choices = ChoicesFor(referent, reference);
  // Adding may push to the referent's list, for instance if it is this very node; the fork keeps
  // its length and its items.
  const List<Conjunct> given = referent.Given.Fork();
  for (const Conjunct& one : given) {
    conjunct.Expr = one.Expr;
    conjunct.Scope = one.Scope;
    Add(node, conjunct);
  }
}

/// A whole value from elsewhere, which stays as closed as it is.
void Graph::AddGiven(Node& node, const Conjunct& conjunct) {
  const Node& value = *conjunct.Expr->Node;
  std::vector<std::pair<const Group*, const Group*>> groups;
  // Each closed group is mirrored by a new one below the conjunct's group, so the value refuses
  // the same fields as before. Conjuncts that shared a group still do: a group listed twice is
  // found at its first entry.
  for (const Conjunct& one : value.Given) {
    if (one.Closed) {
      groups.emplace_back(one.Group, Memory.New<Group>(conjunct.Group));
    }
  }
  Conjunct inner = conjunct;
  inner.Choices = ChoicesFor(value, conjunct);
  for (const Conjunct& one : value.Given) {
    const auto own = std::ranges::find(groups, one.Group, &std::pair<const Group*, const Group*>::first);
    inner.Expr = one.Expr;
    inner.Scope = one.Scope;
    inner.Group = own == groups.end() ? conjunct.Group : own->second;
    inner.Closed = one.Closed || conjunct.Closed;
    Add(node, inner);
  }
}

/// An alternative that is added to another node brings its choices with it.
Choices* Graph::ChoicesFor(const Node& added, const Conjunct& by) {
  // Counts from 0 again, since the added node's choices are replayed in the order its disjunctions
  // are met; those of the node around it follow as Outer.
  return added.Chosen.empty() ? by.Choices : Memory.New<Choices>(added.Chosen, size_t{0}, by.Choices);
}

void Graph::AddPart(Node& node, const Part& part) {
  node.Parts.Push(Memory, part);
  // The choices live on the stack of Evaluate, while parts outlast it.
  node.Parts[node.Parts.Size() - 1].Of.Choices = nullptr;
}

void Graph::Restrict(Node& node, const Part& part, Kind kinds) {
  AddPart(node, part);
  // A conflict is reported just at the step that leaves no kind. For `int & "a"` the search stops
  // at `int`, the earliest part that excludes a text. If each part alone would fit, it ends at the
  // new part, which AddPart has already stored.
  const Kind before = std::exchange(node.Kinds, node.Kinds & kinds);
  if (node.Kinds != Kind::Bottom || before == Kind::Bottom) {
    return;
  }
  const Part* other = node.Parts.begin();
  while (other->Of.Expr != part.Of.Expr && (KindsOf(other->Of) & kinds) != Kind::Bottom) {
    ++other;
  }
  Fail(node, {.Why = Failure::Reason::Conflict, .First = other->Of, .Second = part.Of});
}

void Graph::AddScalar(Node& node, const Conjunct& conjunct) {
  Restrict(node, {.Of = conjunct}, KindOf(conjunct.Expr->Type));
  if (node.Scalar == nullptr) {
    node.Scalar = conjunct.Expr;
    return;
  }
  // Equal scalars may meet any number of times. The search below finds a part, as Restrict stored
  // one when the scalar was set.
  if (!SameScalar(*node.Scalar, *conjunct.Expr)) {
    const Part* first = std::ranges::find_if(node.Parts, [&](const Part& part) { return part.Of.Expr == node.Scalar; });
    Fail(node, {.Why = Failure::Reason::Conflict, .First = first->Of, .Second = conjunct});
  }
}

void Graph::AddBound(Node& node, const Conjunct& conjunct) {
  const Expr& bound = *conjunct.Expr;
  const Expr& written = bound.Items()[0];
  const Expr* operand = written.Type == Type::Pattern ? &written : Concrete(written, conjunct.Scope);
  if (operand == nullptr) {
    node.IsUnresolved = true;
    return AddPart(node, {.Of = conjunct});
  }
  Part part{.Of = conjunct};
  // The operand is replaced by its value in a copy, so that Fulfils can judge the bound without a
  // scope.
  if (operand != &written) {
    Expr* computed = NewExpr(bound);
    computed->Parts = NewExpr(*operand);
    part.Of.Expr = computed;
  }
  Restrict(node, part, KindsOf(part.Of));
}

void Graph::AddStruct(Node& node, const Conjunct& conjunct) {
  const std::span<const Decl> decls = conjunct.Expr->Decls();
  const bool embeds = std::ranges::any_of(decls, IsEmbedding);
  Part part{.Of = conjunct};
  // The same text in the same scope can arrive by two ways, and adds nothing if group and
  // closedness agree too. With embeddings the part was given a new group, so its parent is
  // compared. Otherwise the inner scope is reused, so that structs and references further in can
  // also be recognised as the same.
  for (const Part& known : node.Parts) {
    if (known.Of.Expr == conjunct.Expr && known.Of.Scope == conjunct.Scope) {
      if (known.Of.Closed == conjunct.Closed && (embeds ? known.Of.Group->Parent : known.Of.Group) == conjunct.Group) {
        return;
      }
      part.Inner = known.Inner;
    }
  }
  if (part.Inner == nullptr) {
    // The scope looks names up in this node, not where the struct was written. With `a: {x: int,
    // y: x}` and `b: a & {x: 1}`, the x behind b.y is the one in b, so b.y is 1.
    part.Inner = Memory.New<Scope>(conjunct.Scope, &node);
  }
  if (embeds) {
    part.Of.Group = Memory.New<Group>(conjunct.Group);
  }
  // Gathered before Restrict, which stores a copy of the part.
  for (const Decl& decl : decls) {
    part.IsOpen |= decl.Is == Decl::Form::Other && decl.Value.Type == Type::Ellipsis;
    part.HasRules |= decl.Is == Decl::Form::Optional || decl.Is == Decl::Form::Pattern;
  }
  // A struct that only embeds is what it embeds, which may be a text.
  const bool isStruct =
      !embeds || std::ranges::any_of(decls, [](const Decl& decl) { return decl.Is != Decl::Form::Other; });
  Restrict(node, part, isStruct ? Kind::Struct : Kind::Top);
  if (node.Problem != nullptr) {
    return;
  }
  // Fields that exist already get the rules here; those made below get them from Member, which
  // goes through the stored parts. Swapping the two steps would apply the rules twice to new
  // fields.
  if (part.HasRules) {
    for (Node* arc : node.Arcs) {
      ApplyRules(part, *arc);
    }
  }
  // Carries no choices: a field is a node of its own and makes its choices when it is evaluated.
  Conjunct inner{.Scope = part.Inner, .Group = part.Of.Group, .Closed = conjunct.Closed};
  for (const Decl& decl : decls) {
    if (decl.Is == Decl::Form::Field) {
      inner.Expr = &decl.Value;
      inner.Closed = conjunct.Closed || IsDefinition(decl.Kind);
      Give(*Arc(node, {.Name = decl.Name, .Kind = decl.Kind}), inner);
    }
  }
  // Embeddings and comprehensions belong to this node, not to a field, so they take its choices
  // along. They come after the fields, which they may refer to.
  inner.Closed = conjunct.Closed;
  inner.Choices = conjunct.Choices;
  for (const Decl& decl : decls) {
    if (decl.Is == Decl::Form::Other) {
      inner.Expr = &decl.Value;
      inner.Embedded = IsEmbedding(decl);
      Add(node, inner);
    }
  }
}

void Graph::AddList(Node& node, const Conjunct& conjunct) {
  Part part{.Of = conjunct, .Inner = conjunct.Scope};
  const auto add = [&](const Conjunct& element) {
    Conjunct inner = element;
    inner.Choices = nullptr;
    inner.Embedded = false;
    Give(*Arc(node, {.Index = part.Count++, .Kind = LabelKind::Element}), inner);
  };
  // An index, since the list of parts may move before the part is written back.
  const size_t place = node.Parts.Size();
  Restrict(node, part, Kind::List);
  if (node.Problem != nullptr) {
    return;
  }
  for (const Expr& item : conjunct.Expr->Items()) {
    Conjunct element = conjunct;
    element.Expr = &item;
    if (item.Type == Type::Ellipsis) {
      part.IsOpen = true;
      // `[...int]` has a rule for further elements, a bare `...` has none.
      part.HasRules = item.Count != 0;
    } else if (item.Type == Type::For || item.Type == Type::If) {
      // How many elements will come is unknown, so the list counts as open and CheckLength doesn't
      // hold its present length against others.
      if (!Expand(element, add)) {
        node.IsUnresolved = true;
        part.IsOpen = true;
      }
    } else {
      add(element);
    }
  }
  // The part stood there without its length so far, since its elements may look at those before them.
  part.Of.Choices = nullptr;
  node.Parts[place] = part;
  // In `[1, 2, 3] & [1, ...int]` the second list has a count of 1, so elements 1 and 2, counted
  // from 0, get `int`. Elements that a later list adds get it from Member.
  for (size_t i = part.Count; i < node.Arcs.Size(); ++i) {
    ApplyRules(part, *node.Arcs[i]);
  }
}

Node* Graph::Find(const Node& node, const Label& label) {
  if (label.Kind == LabelKind::Element) {
    // Elements are stored in order, so the index is the place; comparing the label rules out a
    // field of a struct.
    return label.Index < node.Arcs.Size() && node.Arcs[label.Index]->Label == label ? node.Arcs[label.Index] : nullptr;
  }
  if (node.Arcs.Size() > WideStruct) {
    const auto found = node.Owner->wide.find({&node, label});
    return found == node.Owner->wide.end() ? nullptr : found->second;
  }
  const auto* found = std::ranges::find(node.Arcs, label, &Node::Label);
  return found == node.Arcs.end() ? nullptr : *found;
}

Node* Graph::Arc(Node& node, const Label& label) {
  if (Node* known = Find(node, label)) {
    return known;
  }
  Node* arc = Member(node, label);
  node.Arcs.Push(Memory, arc);
  if (label.Kind != LabelKind::Element && node.Arcs.Size() > WideStruct) {
    // The 17th field enters all fields so far, later ones just themselves. Find relies on the
    // table being complete as soon as the limit is passed.
    if (node.Arcs.Size() == WideStruct + 1) {
      for (Node* one : node.Arcs) {
        wide.emplace(WideKey{&node, one->Label}, one);
      }
    } else {
      wide.emplace(WideKey{&node, label}, arc);
    }
  }
  return arc;
}

Node* Graph::Member(Node& node, const Label& label) {
  Node* member = NewNode(&node, label);
  for (const Part& part : node.Parts) {
    // An element within the list's length has its own expression there; the rule after `...` is
    // for those beyond it.
    if (part.HasRules && (label.Kind != LabelKind::Element || label.Index >= part.Count)) {
      ApplyRules(part, *member);
    }
  }
  return member;
}

void Graph::ApplyRules(const Part& part, Node& arc) {
  if (!part.HasRules) {
    return;
  }
  Conjunct rule{.Scope = part.Inner, .Group = part.Of.Group, .Closed = part.Of.Closed};
  if (part.Of.Expr->Type == Type::List) {
    // Relies on the ellipsis being the last item of the list.
    rule.Expr = part.Of.Expr->Items().back().Parts;
    return Give(arc, rule);
  }
  for (const Decl& decl : part.Of.Expr->Decls()) {
    rule.Expr = decl.Is == Decl::Form::Pattern ? &decl.Value.Items()[1] : &decl.Value;
    // Set anew for each declaration, as a named pattern before it may have left its own scope
    // here.
    rule.Scope = part.Inner;
    if (decl.Is == Decl::Form::Optional && decl.Name == arc.Label.Name && decl.Kind == arc.Label.Kind) {
      Give(arc, rule);
    } else if (decl.Is == Decl::Form::Pattern && arc.Label.Kind == LabelKind::Regular &&
               Matches(decl.Value.Items()[0], part.Inner, arc.Label.Name)) {
      // The rule may refer to the label by the pattern's name: for a field `web` the one slot
      // holds the text "web", in a scope inside the struct's.
      if (!decl.Name.empty()) {
        Expr* name = NewExpr({.Type = Type::String, .Source = decl.Value.Source});
        name->SetText(arc.Label.Name);
        Node** slot = Memory.New<Node*>(NewNode(nullptr, {}, {.Expr = name, .Group = part.Of.Group}));
        rule.Scope = Memory.New<Scope>(part.Inner, nullptr, slot);
      }
      Give(arc, rule);
    }
  }
}

bool Graph::Matches(const Expr& pattern, const Scope* scope, std::string_view label) {
  // These two accept every label, which saves a trial node for each field.
  if (pattern.Type == Type::Top || (pattern.Type == Type::Basic && BasicTypes()[pattern.Up].Kind == Kind::String)) {
    return true;
  }
  // Otherwise label and pattern are unified in a node of their own, which hangs in no struct, and
  // a problem there means no match.
  Expr* name = NewExpr({.Type = Type::String, .Source = pattern.Source});
  name->SetText(label);
  const Group* group = Memory.New<Group>();
  Node* both = NewNode(nullptr, {}, {.Expr = &pattern, .Scope = scope, .Group = group});
  both->Given.Push(Memory, {.Expr = name, .Group = group});
  Evaluate(*both);
  return both->Problem == nullptr;
}

void Graph::Give(Node& node, const Conjunct& conjunct) {
  node.Given.Push(Memory, conjunct);
  if (node.Is != Node::State::Done) {
    return;
  }
  // A comprehension adds to a field that it has looked at before, which is therefore evaluated anew.
  node = Node{.Owner = this, .Parent = node.Parent, .Label = node.Label, .Given = node.Given, .Chosen = node.Chosen};
}

void Graph::CheckScalar(Node& node) {
  if (node.Scalar == nullptr || node.Problem != nullptr) {
    return;
  }
  const Part* scalar = std::ranges::find_if(node.Parts, [&](const Part& part) { return part.Of.Expr == node.Scalar; });
  for (const Part& part : node.Parts) {
    if (!Fulfils(*node.Scalar, *part.Of.Expr)) {
      // Tells the two in the order in which they were added: in `>5 & 3` the bound is First.
      const bool isFirst = &part < scalar;
      return Fail(node, {.Why = Failure::Reason::Conflict,
                         .First = isFirst ? part.Of : scalar->Of,
                         .Second = isFirst ? scalar->Of : part.Of});
    }
  }
}

void Graph::CheckLength(Node& node) {
  if (node.Kinds != Kind::List || node.Problem != nullptr) {
    return;
  }
  for (const Part& part : node.Parts) {
    // For `[1, 2] & [1, 2, 3]` there are 3 arcs, and the first list, closed with a count of 2,
    // conflicts with the longer one.
    if (part.Of.Expr->Type == Type::List && !part.IsOpen && part.Count < node.Arcs.Size()) {
      const Part* longer = std::ranges::find_if(node.Parts, [&](const Part& one) { return one.Count > part.Count; });
      const bool isFirst = &part < longer;
      return Fail(node, {.Why = Failure::Reason::Conflict,
                         .First = isFirst ? part.Of : longer->Of,
                         .Second = isFirst ? longer->Of : part.Of});
    }
  }
}

const Part* Graph::RefusalOf(const Node& node, const Node& field) {
  if (IsHidden(field.Label.Kind) || field.Label.Kind == LabelKind::Element) {
    return nullptr;
  }
  for (const Part& part : node.Parts) {
    if (!part.Of.Closed || part.Of.Expr->Type != Type::Struct) {
      continue;
    }
    const Group* group = part.Of.Group;
    // Optional fields and patterns allow a field through the conjunct that ApplyRules gave it,
    // which carries the struct's group. With `#A: {x?: int}`, `#A & {x: 1}` passes, while a field
    // y has no conjunct from within that group and is refused, unless some part of the group is
    // open.
    const bool isAllowed =
        std::ranges::any_of(field.Given, [&](const Conjunct& given) { return given.Group->IsWithin(group); }) ||
        std::ranges::any_of(node.Parts, [&](const Part& one) { return one.IsOpen && one.Of.Group->IsWithin(group); });
    if (!isAllowed) {
      return &part;
    }
  }
  return nullptr;
}

void Graph::CheckClosed(Node& node) {
  if (node.Problem != nullptr || std::ranges::none_of(node.Parts, [](const Part& part) { return part.Of.Closed; })) {
    return;
  }
  for (Node* field : node.Arcs) {
    if (const Part* refusal = RefusalOf(node, *field)) {
      // The problem goes to the refused field, not to the struct, and names the conjunct that the
      // field was given last.
      Fail(*field,
           {.Why = Failure::Reason::NotAllowed, .First = refusal->Of, .Second = field->Given[field->Given.Size() - 1]});
    }
  }
}

const Node* Graph::Settled(const Node& node) {
  // Evaluates nothing, so the node has to be evaluated before.
  return node.Alternatives.IsEmpty() ? &node : DefaultOf(node);
}

Node* Graph::Evaluated(Node& node) {
  if (node.Owner == this) {
    Evaluate(node);
    return &node;
  }
  // The flag comes first: until it is set, another thread may still be writing the node's state. A
  // finished graph can hold nodes that were never evaluated, which is why the state is asked too.
  if (node.Owner->IsFinished() && node.Is == Node::State::Done) {
    return &node;
  }
  // Stored before it is evaluated, so a cycle that comes back to the foreign node finds this copy.
  Node*& copy = copies[&node];
  if (copy == nullptr) {
    copy = NewNode(node.Parent, node.Label);
    // With a fork, conjuncts pushed to the copy go to new memory of this graph and leave the other
    // graph's list as it is.
    copy->Given = node.Given.Fork();
    copy->Chosen = node.Chosen;
    Evaluate(*copy);
  }
  return copy;
}

Node* Graph::Settle(Node& node) {
  Node* evaluated = Evaluated(node);
  return evaluated->Alternatives.IsEmpty() ? evaluated : DefaultOf(*evaluated);
}

bool IsOpenList(const Node& node) {
  // One list without `...` is enough to fix the length. A node that may still be something other
  // than a list doesn't count.
  return node.Kinds == Kind::List && std::ranges::none_of(node.Parts, [](const Part& part) {
           return part.Of.Expr->Type == Type::List && !part.IsOpen;
         });
}

}  // namespace lumeris::cue
