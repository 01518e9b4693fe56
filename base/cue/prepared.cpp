/*
 * Evaluates a schema once into linked Shapes, so that fitting documents can be checked without
 * unifying. The constructor walks the schema with ShapeOf, which gives nodes of equal key the same
 * Shape. Where the schema doesn't suit this form Root stays null, and Check must not be called.
 * Check first asks Fits for a plain yes or no. Only after a no does it walk again with Explain,
 * which lets the evaluator word the failures.
 */
#include "base/cue/prepared.h"

#include <algorithm>

#include "base/text/numbers.h"

namespace lumeris::cue {
namespace {

/// Schemas that unfold without end are left to unification.
constexpr size_t MaxShapes = 10'000;
// Bounds the recursion of ShapeOf through Fill as well.
constexpr size_t MaxShapeDepth = 100;

// These say more than Kinds and Scalar can hold, so Accepts tests them one by one.
bool IsRequirement(const Expr& expr) {
  return expr.Type == Type::Bound || expr.Type == Type::Call ||
         (expr.Type == Type::Basic && BasicTypes()[expr.Up].Bounded);
}

}  // namespace

Prepared::Prepared(const Context& context, const Node& schema) : nodes(context) {
  Node* root = nodes.NewNode(schema.Parent, schema.Label, nodes.ConjunctOf(schema));
  const Shape* shape = ShapeOf(*root);
  known.clear();
  // Asked only after the walk, since ShapeOf evaluates nodes and may set isGeneral on its way.
  Root = isGeneral || nodes.HasInnerReferences || nodes.IsExhausted() ? nullptr : shape;
}

// Groups are numbered by first appearance, so nodes that differ only in their Group objects share
// a key. Parts of groups G, H and G, of which only the second is closed, get 0, 3 and 0.
Prepared::Key Prepared::KeyOf(const Node& node) {
  Key key;
  std::vector<const Group*> groups;
  for (const Part& part : node.Parts) {
    const auto group = std::ranges::find(groups, part.Of.Group);
    // Taken before push_back, which may invalidate the iterator.
    const auto number = static_cast<size_t>(group - groups.begin());
    if (group == groups.end()) {
      groups.push_back(part.Of.Group);
    }
    key.push_back({{part.Of.Expr, part.Of.Scope}, number * 2 + (part.Of.Closed ? 1 : 0)});
  }
  return key;
}

const Shape* Prepared::ShapeOf(Node& node) {
  nodes.Evaluate(node);
  const auto [place, isNew] = known.try_emplace(KeyOf(node));
  if (!isNew) {
    return place->second;
  }
  Shape& shape = shapes.emplace_back();
  // Entered before Fill, so a schema that contains itself finds this Shape instead of recursing
  // for ever. The reference is held while more shapes are added, so their container must not move
  // them.
  place->second = &shape;
  // Stays set once it is: shapes met later are left empty, and the constructor drops the result.
  isGeneral |= node.Problem != nullptr || node.IsUnresolved || shapes.size() > MaxShapes || depth > MaxShapeDepth;
  if (!isGeneral) {
    ++depth;
    Fill(shape, node);
    --depth;
  }
  return &shape;
}

void Prepared::Fill(Shape& shape, Node& node) {
  // ExplainOne unifies from this node, so the graph has to live as long as the shapes.
  shape.Template = &node;
  shape.Kinds = node.Kinds;
  shape.Scalar = node.Scalar;
  if (!node.Alternatives.IsEmpty()) {
    for (const Alternative& alternative : node.Alternatives) {
      shape.Alternatives.push_back(ShapeOf(*alternative.Node));
    }
    // The alternatives carry the rest, which is why Accepts looks at them before anything else.
    return;
  }
  for (const Part& part : node.Parts) {
    if (IsRequirement(*part.Of.Expr)) {
      shape.Requirements.push_back(part.Of.Expr);
    }
  }
  shape.AllowsAll = node.Parts.IsEmpty();
  if (shape.AllowsAll) {
    return;
  }
  if ((shape.Kinds & Kind::Struct) != Kind::Bottom) {
    AddFields(shape, node);
  }
  if ((shape.Kinds & Kind::List) != Kind::Bottom) {
    AddElements(shape, node);
  }
}

void Prepared::AddFields(Shape& shape, Node& node) {
  const auto add = [&](Node& field) {
    const Shape* value = ShapeOf(field);
    // A Refusal that isn't null means the node doesn't allow the field.
    shape.Fields[field.Label.Name] = {.Value = value, .Refusal = Graph::RefusalOf(node, field)};
    if (value->Scalar != nullptr) {
      // Fields with a fixed value let Likeness tell alternatives apart.
      shape.Constants.emplace_back(field.Label.Name, value);
    }
  };
  for (Node* arc : node.Arcs) {
    if (arc->Label.Kind == LabelKind::Regular) {
      add(*arc);
    } else {
      ShapeOf(*arc);  // No document has such a field, but it may depend on fields that documents have.
    }
  }
  const Decl* pattern = nullptr;
  const Part* patternPart = nullptr;
  for (const Part& part : node.Parts) {
    if (!part.HasRules || part.Of.Expr->Type != Type::Struct) {
      continue;
    }
    for (const Decl& decl : part.Of.Expr->Decls()) {
      // A field that one part declares and another makes optional is in Fields already.
      if (decl.Is == Decl::Form::Optional && decl.Kind == LabelKind::Regular && !shape.Fields.contains(decl.Name)) {
        add(*nodes.Member(node, {.Name = decl.Name}));
      } else if (decl.Is == Decl::Form::Pattern) {
        // A Shape has room for one pattern only, and an alias makes the value depend on the label.
        // Both cases are left to unification.
        isGeneral |= pattern != nullptr || !decl.Name.empty();
        pattern = &decl;
        patternPart = &part;
      }
    }
  }
  // A member without a name stands for the fields that have no entry of their own.
  Node* other = nodes.NewNode(&node, {});
  shape.Others = {.Value = ShapeOf(*other), .Refusal = Graph::RefusalOf(node, *other)};
  shape.AllowsAllFields =
      shape.Fields.empty() && pattern == nullptr && shape.Others.Refusal == nullptr && shape.Others.Value->AllowsAll;
  if (pattern != nullptr) {
    Conjunct conjunct{.Expr = &pattern->Value.Items()[0], .Scope = patternPart->Inner, .Group = patternPart->Of.Group};
    shape.Pattern = ShapeOf(*nodes.NewNode(&node, {}, conjunct));
    // The conjunct serves twice, for the label's pattern and then for the value, in the order in
    // which PatternDeclaration stored them.
    conjunct.Expr = &pattern->Value.Items()[1];
    conjunct.Closed = patternPart->Of.Closed;
    Node* matching = nodes.NewNode(&node, {}, conjunct);
    shape.Matching = {.Value = ShapeOf(*matching), .Refusal = Graph::RefusalOf(node, *matching)};
  }
}

void Prepared::AddElements(Shape& shape, Node& node) {
  for (Node* element : node.Arcs) {
    if (element->Label.Kind == LabelKind::Element) {
      shape.Elements.push_back(ShapeOf(*element));
    }
  }
  // `[int, string]` gets two Elements and no Further. `[int, ...string]` gets one Element, and
  // Further is the shape at index 1.
  const bool isClosed = std::ranges::any_of(
      node.Parts, [](const Part& part) { return part.Of.Expr->Type == Type::List && !part.IsOpen; });
  if (!isClosed) {
    const auto next = static_cast<uint32_t>(shape.Elements.size());
    shape.Further = ShapeOf(*nodes.Member(node, {.Index = next, .Kind = LabelKind::Element}));
  }
}

// The order decides: a field with an entry wins over the pattern, and Others takes what is left.
const Shape::Field& Shape::FieldOf(std::string_view name) const {
  if (const auto found = Fields.find(name); found != Fields.end()) {
    return found->second;
  }
  if (Pattern != nullptr) {
    Expr label{.Type = Type::String};
    label.SetText(name);
    if (Accepts(*Pattern, label)) {
      return Matching;
    }
  }
  return Others;
}

// The index must lie within a length that AllowsLength accepts, or Further may be null.
const Shape& Shape::ElementAt(size_t index) const {
  return index < Elements.size() ? *Elements[index] : *Further;
}

// With two Elements, a length of 2 fits, 3 fits only with Further, and 1 never does.
bool Shape::AllowsLength(size_t count) const {
  return count == Elements.size() || (count > Elements.size() && Further != nullptr);
}

bool Accepts(const Shape& shape, const Expr& scalar) {
  if (!shape.Alternatives.empty()) {
    return std::ranges::any_of(shape.Alternatives, [&](const Shape* one) { return Accepts(*one, scalar); });
  }
  return (shape.Kinds & KindOf(scalar.Type)) != Kind::Bottom &&
         (shape.Scalar == nullptr || SameScalar(*shape.Scalar, scalar)) &&
         std::ranges::all_of(shape.Requirements, [&](const Expr* one) { return Fulfils(scalar, *one); });
}

namespace {

class Inspection {
 public:
  Inspection(const Context& context, std::vector<std::string> path) : context(context), path(std::move(path)) {}

  // Stops at the first misfit. Only members that the document has are looked at, so leaving one
  // out never makes it unfit.
  bool Fits(const Shape& shape, const Expr& value) {
    if (shape.AllowsAll) {
      return true;
    }
    if (value.IsScalar()) {
      return Accepts(shape, value);
    }
    if (!shape.Alternatives.empty()) {
      return FitsAny(shape, value);
    }
    if ((shape.Kinds & KindOf(value.Type)) == Kind::Bottom) {
      return false;
    }
    if (value.Type == Type::Struct) {
      return shape.AllowsAllFields || std::ranges::all_of(value.Decls(), [&](const Decl& member) {
               const Shape::Field& field = shape.FieldOf(member.Name);
               return field.Refusal == nullptr && Fits(*field.Value, member.Value);
             });
    }
    // An item's distance from Parts is its index. The length is tested first, as ElementAt needs
    // that.
    return shape.AllowsLength(value.Count) && std::ranges::all_of(value.Items(), [&](const Expr& item) {
             return Fits(shape.ElementAt(static_cast<size_t>(&item - value.Parts)), item);
           });
  }

  /// Collects what is wrong.
  void Explain(const Shape& shape, const Expr& value) {
    if (failures.size() == Failures::MaxFailures || shape.AllowsAll) {
      return;
    }
    const bool isKindRight = (shape.Kinds & KindOf(value.Type)) != Kind::Bottom;
    // Scalars come here even if they fit. The evaluator then finds no Problem, and nothing is
    // added.
    if (value.IsScalar() || !isKindRight) {
      return ExplainOne(shape, value);
    }
    if (!shape.Alternatives.empty()) {
      if (!FitsAny(shape, value)) {
        // Explains only the likeliest alternative, the first among equals. For `{type: "b"}` and
        // alternatives with the types "a" and "b", the first is Contradicted and the second Named,
        // so the second is explained.
        Explain(
            **std::ranges::max_element(shape.Alternatives, {}, [&](const Shape* one) { return Likeness(*one, value); }),
            value);
      }
      return;
    }
    if (value.Type == Type::Struct) {
      for (const Decl& member : value.Decls()) {
        const Shape::Field& field = shape.FieldOf(member.Name);
        // Taken off again below, so that path leads to the value at hand whenever a failure is
        // described.
        path.emplace_back(member.Name);
        if (field.Refusal == nullptr) {
          Explain(*field.Value, member.Value);
        } else if (failures.size() < Failures::MaxFailures) {
          const Problem problem{
              .Why = Failure::Reason::NotAllowed, .First = field.Refusal->Of, .Second = {.Expr = &member.Value}};
          failures.push_back(Graph(context).Describe(problem, path));
        }
        path.pop_back();
      }
      return;
    }
    if (!shape.AllowsLength(value.Count)) {
      return ExplainOne(shape, value);
    }
    for (size_t i = 0; i < value.Count; ++i) {
      path.push_back(text::FormatUint(i));
      Explain(shape.ElementAt(i), value.Items()[i]);
      path.pop_back();
    }
  }

  std::vector<Failure> Take() { return std::move(failures); }

 private:
  /// How well the constant fields of an alternative, such as its type, go with the value.
  enum class Match : uint8_t { OtherKind, Contradicted, Open, Named };

  // Callers compare results by the order of Match. A constant that the value lacks leaves it Open,
  // one that agrees makes it Named, and one that differs settles the matter at once.
  static Match Likeness(const Shape& alternative, const Expr& value) {
    if ((alternative.Kinds & KindOf(value.Type)) == Kind::Bottom) {
      return Match::OtherKind;
    }
    Match match = Match::Open;
    for (const auto& [name, constant] : alternative.Constants) {
      const std::span<const Decl> members = value.Type == Type::Struct ? value.Decls() : std::span<const Decl>();
      const auto member = std::ranges::find(members, name, &Decl::Name);
      if (member != members.end()) {
        if (!Accepts(*constant, member->Value)) {
          return Match::Contradicted;
        }
        match = Match::Named;
      }
    }
    return match;
  }

  bool FitsAny(const Shape& shape, const Expr& value) {
    // Alternatives within alternatives are tried once for each value, or their number would multiply.
    const bool isInner = disjunctions != 0;
    if (const auto known = isInner ? verdicts.find({&shape, &value}) : verdicts.end(); known != verdicts.end()) {
      return known->second;
    }
    ++disjunctions;
    const bool fits = std::ranges::any_of(shape.Alternatives, [&](const Shape* one) {
      // Likeness looks only at the kind and the constants, and so spares a full comparison where
      // these already disagree.
      return Likeness(*one, value) >= Match::Open && Fits(*one, value);
    });
    --disjunctions;
    if (isInner) {
      // Keyed by address, so shape and value must stay in place during the inspection.
      verdicts[{&shape, &value}] = fits;
    }
    return fits;
  }

  /// The evaluator says what is wrong with this very value.
  void ExplainOne(const Shape& shape, const Expr& value) {
    Graph graph(context);
    Node* both = graph.NewNode(nullptr, {}, graph.ConjunctOf(*shape.Template));
    both->Given.Push(graph.Memory, {.Expr = &value, .Group = graph.Memory.New<Group>()});
    graph.Evaluate(*both);
    if (both->Problem != nullptr) {
      failures.push_back(graph.Describe(*both->Problem, path));
    }
  }

  // The standard library has no hash for pairs. The factor makes the order of the two pointers
  // count.
  struct PairHash {
    size_t operator()(const std::pair<const Shape*, const Expr*>& pair) const {
      return std::hash<const void*>()(pair.first) * 31 + std::hash<const void*>()(pair.second);
    }
  };

  const Context& context;
  std::vector<std::string> path;
  size_t disjunctions = 0;  ///< whose alternatives are being tried
  std::unordered_map<std::pair<const Shape*, const Expr*>, bool, PairHash> verdicts;
  std::vector<Failure> failures;
};

}  // namespace

std::vector<Failure> Prepared::Check(const Expr& document) const {
  Inspection inspection(nodes.Context, PathOf(*Root->Template));
  if (inspection.Fits(*Root, document)) {
    return {};
  }
  inspection.Explain(*Root, document);
  return inspection.Take();
}

}  // namespace lumeris::cue
