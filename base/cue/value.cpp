/*
 * Builds values from packages, sources, JSON texts or other values, and answers questions about
 * them. A value is a node in a shared graph, and building one only sets up the node and what is
 * given to it. Queries go through `Evaluated`, which finishes the graph and yields null for a
 * value that is missing or took too much work; `Settled` also yields null for one with a problem.
 * A value made of others gets a graph of its own, which keeps the graphs and sources that its
 * expressions point into.
 */
#include <algorithm>
#include <ranges>
#include <set>

#include "base/cue/document.h"
#include "base/cue/lexer.h"
#include "base/cue/parser.h"
#include "base/cue/prepared.h"
#include "base/cue/subsumption.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/quote.h"

namespace lumeris::cue {
namespace {

/// The labels point into the source.
std::vector<Label> LabelsOf(Source& path) {
  return MUST(ParsePath(path));
}

// An empty list is success. Otherwise all failures travel as one `Failures` payload, which
// `As<Failures>` finds again.
Result<> ResultOf(std::vector<Failure> failures) {
  if (failures.empty()) {
    return {};
  }
  return errors::Of(Failures{std::move(failures)});
}

/// A value of a document as it was read, or null.
const Expr* DocumentOf(const Node& node) {
  // A value that was joined with another has more than one conjunct and so no longer counts as a
  // plain document.
  const Expr* expr = node.Given.Size() == 1 ? node.Given[0].Expr : nullptr;
  return expr != nullptr && expr->Source != nullptr && expr->Source->IsDocument() ? expr : nullptr;
}

/// Walks a finished value and collects what is wrong, in its order.
std::vector<Failure> FailuresIn(const Context& context, const Node& root, Completeness completeness) {
  struct Place {
    const Node* Of;
    bool MustBeConcrete;
  };
  Graph graph(context);
  std::vector<Failure> failures;
  std::vector<Place> open = {{&root, completeness == Completeness::Concrete}};
  while (!open.empty() && failures.size() < Failures::MaxFailures) {
    const Place place = open.back();
    open.pop_back();
    // What lies below a node with a problem is not visited, so only the problem itself is
    // reported.
    if (place.Of->Problem != nullptr) {
      failures.push_back(graph.Describe(*place.Of->Problem, PathOf(*place.Of)));
      continue;
    }
    const Node* node = Graph::Settled(*place.Of);
    // `Kinds` is a set, so the comparisons hold only if a struct or a list is all that the value
    // can still be.
    const bool isConcrete = node != nullptr && !node->IsUnresolved &&
                            (node->Scalar != nullptr || node->Kinds == Kind::Struct || node->Kinds == Kind::List);
    if (place.MustBeConcrete && !isConcrete) {
      const Node& vague = node == nullptr ? *place.Of : *node;
      // The failure points at the first part that the vague value was made of, or at a new top
      // expression if it has none.
      const Conjunct what =
          vague.Parts.IsEmpty() ? Conjunct{.Expr = graph.NewExpr({.Type = Type::Top})} : vague.Parts[0].Of;
      failures.push_back(graph.Describe({.Why = Failure::Reason::Incomplete, .First = what}, PathOf(*place.Of)));
      continue;
    }
    const size_t begin = open.size();
    for (const Node* arc : node == nullptr ? List<Node*>() : node->Arcs) {
      // Definitions and hidden fields may stay incomplete, and so may everything below them, since
      // the flag is handed down and never set again. Their problems are still reported.
      const bool isData = arc->Label.Kind == LabelKind::Regular || arc->Label.Kind == LabelKind::Element;
      open.push_back({arc, place.MustBeConcrete && isData});
    }
    // The stack gives back the last entry first. With the arcs `a` and `b` reversed, `a` is on top
    // and is visited with all its content before `b`, which keeps the failures in order.
    std::reverse(open.begin() + static_cast<ptrdiff_t>(begin), open.end());
  }
  return failures;
}

// Collects the labels from the node up to the root, which has none itself, and writes them in
// reverse. The field `b-c` in the first element of `a` becomes `a[0]."b-c"`.
std::string PathTextOf(const Node& node) {
  std::vector<const Node*> nodes;
  for (const Node* one = &node; one->Parent != nullptr; one = one->Parent) {
    nodes.push_back(one);
  }
  std::string path;
  for (const Node* one : nodes | std::views::reverse) {
    if (one->Label.Kind == LabelKind::Element) {
      path += "[" + TextOf(one->Label) + "]";
      continue;
    }
    const std::string name = TextOf(one->Label);
    // A regular label is quoted if it is empty, starts with a digit or "_", or has other
    // characters than ASCII letters, digits and "_". Without the quotes, a regular `_x` would read
    // like a hidden field.
    const bool isPlain =
        one->Label.Kind != LabelKind::Regular ||
        (!name.empty() && !text::IsAsciiDigit(name[0]) && name[0] != '_' &&
         std::ranges::all_of(name, [](char byte) { return text::IsAsciiAlphanumeric(byte) || byte == '_'; }));
    path += path.empty() ? "" : ".";
    path += isPlain ? name : text::Quote(name);
  }
  return path;
}

// Recurses through the arcs, and the first one that is not concrete ends the whole conversion with
// an error that names its own path, not that of the outer value.
Result<json::Value> DataOf(const Node& place) {
  const Node* node = place.Problem != nullptr ? nullptr : Graph::Settled(place);
  if (node == nullptr || (node->Scalar == nullptr && node->Kinds != Kind::Struct && node->Kinds != Kind::List)) {
    return errors::Format("%s is not concrete", PathTextOf(place));
  }
  if (node->Scalar != nullptr) {
    const Expr& scalar = *node->Scalar;
    switch (scalar.Type) {
      case Type::Null:
        return json::Value();
      case Type::Bool:
        return json::Value(scalar.Flag != 0);
      case Type::String:
        return json::Value(scalar.Text());
      // Integers and floats are handed on as their text, without a detour through a machine
      // number.
      default:
        return json::Value::Number(scalar.Text());
    }
  }
  std::vector<json::Value> items;
  json::Value object = json::Value::Object();
  for (const Node* arc : node->Arcs) {
    // Definitions and hidden fields are left out without being looked at, so they can't make the
    // conversion fail.
    if (arc->Label.Kind == LabelKind::Element) {
      items.push_back(TRY(DataOf(*arc)));
    } else if (arc->Label.Kind == LabelKind::Regular) {
      object.Set(arc->Label.Name, TRY(DataOf(*arc)));
    }
  }
  return node->Kinds == Kind::List ? json::Value::TakeItems(items) : object;
}

}  // namespace

// ---- Context

Value Context::Build(const Instance& instance) const {
  auto graph = std::make_shared<Graph>(*this);
  // The nodes refer to expressions of the parsed files, so the graph has to share ownership of
  // them.
  graph->Keep(instance.parsed);
  Node* root = graph->BuildPackage(*instance.parsed);
  return Value(std::move(graph), root);
}

Result<Value> Context::Compile(std::string_view file, std::string_view source) const {
  auto parsed = std::make_shared<Parsed>();
  // The source has its own place on the heap. Pointers to it from expressions stay valid when the
  // package is moved into the instance.
  PackageFile& only = parsed->Files.emplace_back(std::make_unique<Source>(file, source));
  ParsedFile body = TRY(Parse(*only.Source));
  if (!body.Imports.empty()) {
    return SyntaxError(*only.Source, body.Imports[0].Place, "nothing can be imported here");
  }
  TRY(Resolve(*only.Source, body, {}));
  only.Body = body.Body;
  return Build(Instance(std::move(parsed)));
}

Result<Value> Context::ReadJSON(std::string_view file, std::string_view text) const {
  // The form is what `DocumentOf` recognises later, and with it `Check` and `Find` choose their
  // shorter ways.
  auto source = std::make_shared<Source>(file, text, Source::Form::Document);
  const Expr document = TRY(ReadDocument(*source));
  auto graph = std::make_shared<Graph>(*this);
  Node* root = graph->NewNode(nullptr, {}, {.Expr = graph->NewExpr(document), .Group = graph->Memory.New<Group>()});
  graph->Keep(std::move(source));
  return Value(std::move(graph), root);
}

Value Context::List(std::span<const Value> items) const {
  auto graph = std::make_shared<Graph>(*this);
  Expr list{.Type = Type::List, .Count = static_cast<uint32_t>(items.size())};
  list.Parts = graph->Memory.Array<Expr>(items.size());
  // `JoinTo` also makes the new graph keep the graph of each item, so the copied expressions may
  // go on pointing into it.
  std::ranges::transform(items, list.Parts, [&](const Value& item) { return *item.JoinTo(*graph).Expr; });
  Node* root = graph->NewNode(nullptr, {}, {.Expr = graph->NewExpr(list), .Group = graph->Memory.New<Group>()});
  return Value(std::move(graph), root);
}

Value Context::Struct(std::span<const std::pair<std::string, Value>> fields) const {
  auto graph = std::make_shared<Graph>(*this);
  Expr body{.Type = Type::Struct, .Count = static_cast<uint32_t>(fields.size())};
  body.Fields = graph->Memory.Array<Decl>(fields.size());
  std::ranges::transform(fields, body.Fields, [&](const std::pair<std::string, Value>& field) {
    // A `Decl` only views its name, so the name is copied to the graph's memory, where it outlives
    // the caller's `fields`.
    return Decl{.Name = graph->Memory.Copy(field.first), .Value = *field.second.JoinTo(*graph).Expr};
  });
  Node* root = graph->NewNode(nullptr, {}, {.Expr = graph->NewExpr(body), .Group = graph->Memory.New<Group>()});
  return Value(std::move(graph), root);
}

// ---- Value

Value::Value(std::shared_ptr<Graph> owner, Node* node) : graph(std::move(owner)), node(node) {
  // The first value made for a graph sets its root. Values for inner nodes, such as those from
  // `Items`, share the graph and leave the root as it is.
  if (graph->Root == nullptr) {
    graph->Root = node;
  }
}

/// Null for a value that doesn't exist or took too much work.
const Node* Value::Evaluated() const {
  if (node == nullptr) {
    return nullptr;
  }
  // Exhaustion belongs to the graph, so it makes every value that shares the graph null here, not
  // just the one that caused it.
  graph->Finish();
  return graph->IsExhausted() ? nullptr : node;
}

const Node* Value::Settled() const {
  const Node* evaluated = Evaluated();
  return evaluated == nullptr || evaluated->Problem != nullptr ? nullptr : Graph::Settled(*evaluated);
}

/// This value as a part of a new one.
Conjunct Value::JoinTo(Graph& other) const {
  // Joining a missing value is a mistake of the program, so it throws instead of returning a
  // failure. Callers that accept missing values, such as `Fill` and `Unify`, test for them first.
  if (node == nullptr) {
    errors::Fail("a value that doesn't exist was made part of another");
  }
  other.Keep(graph);
  // In a graph with scopes, such as one from `Find`, perhaps only the way to one node has been
  // evaluated. It is finished before the node becomes part of another graph.
  if (graph->HasScopes) {
    graph->Finish();
  }
  return other.ConjunctOf(*node);
}

// A missing value has no node and answers with the path that `Missing` recorded.
std::string Value::Path() const {
  return node == nullptr ? missingPath : PathTextOf(*node);
}

const Context* Value::Origin() const {
  return graph == nullptr ? nullptr : &graph->Context;
}

Kind Value::Kinds() const {
  const Node* evaluated = Evaluated();
  return evaluated == nullptr || evaluated->Problem != nullptr ? Kind::Bottom : evaluated->Kinds;
}

Value Value::Lookup(std::string_view path) const {
  Source source("path", path);
  return Find(LabelsOf(source), path);
}

// The name is taken as one regular label and not parsed: `Get("a.b")` looks for a field called
// `a.b`, while `Lookup("a.b")` looks for `b` in `a`.
Value Value::Get(std::string_view name) const {
  const Label label{.Name = name};
  return Find({&label, 1}, name);
}

Value Value::Find(std::span<const Label> labels, std::string_view path) const {
  // The whole graph is evaluated if that has been done already, if the value is a plain document,
  // or if the graph has scopes. A missing value comes this way too and ends in `Missing`.
  if (node == nullptr || graph->HasScopes || graph->IsFinished() || DocumentOf(*node) != nullptr) {
    const Node* found = Evaluated();
    if (found == nullptr && node != nullptr) {
      return *this;  // It took too much work, which is what every later step should say.
    }
    // Every step needs a settled value without a problem to search in, and once `found` is null it
    // stays null. The last node found may have a problem itself; it is returned so that the caller
    // can ask what is wrong.
    for (const Label& label : labels) {
      const Node* settled = found == nullptr || found->Problem != nullptr ? nullptr : Graph::Settled(*found);
      found = settled == nullptr ? nullptr : Graph::Find(*settled, label);
    }
    return found == nullptr ? Missing(path) : Value(graph, const_cast<Node*>(found));
  }
  // Often only one field of a value that was just put together is wanted, so only the way to it is evaluated.
  auto way = std::make_shared<Graph>(graph->Context);
  // The new graph works on nodes of the old one, so it has to keep it. `HasScopes` makes later
  // calls of `Find` and `JoinTo` finish this graph instead of starting yet another partial one.
  way->Keep(graph);
  way->HasScopes = true;
  Node* found = way->Evaluated(*node);
  for (const Label& label : labels) {
    found = found == nullptr ? nullptr : way->Settle(*found);
    found = found == nullptr ? nullptr : Graph::Find(*found, label);
  }
  // Running out of work must not look like a missing field. An empty node in the exhausted graph
  // lets `Validate` report too much work, where a null node would be reported as a value that does
  // not exist.
  if (way->IsExhausted()) {
    found = way->NewNode(nullptr, {});
  }
  return found == nullptr ? Missing(path) : Value(std::move(way), found);
}

// Appends to the path of this value, which may be missing itself: looking up `b` in a missing `a`
// gives `a.b`. An element such as `[0]` follows without a dot.
Value Value::Missing(std::string_view path) const {
  Value missing;
  missing.missingPath = Path();
  missing.missingPath += missing.missingPath.empty() || path.starts_with('[') ? "" : ".";
  missing.missingPath += path;
  return missing;
}

// Only the first label of the path is considered. Anything that can't be a struct allows no field.
bool Value::Allows(std::string_view path) const {
  const Node* settled = Settled();
  if (settled == nullptr || (settled->Kinds & Kind::Struct) == Kind::Bottom) {
    return false;
  }
  Source source("path", path);
  const std::vector<Label> labels = LabelsOf(source);
  // A field that is not there yet is tried out as a member made in a scratch graph, which is
  // dropped on return, and not in the graph of this value.
  Graph scratch(graph->Context);
  const Node* field = Graph::Find(*settled, labels.at(0));
  return Graph::RefusalOf(
             *settled, field != nullptr ? *field : *scratch.Member(const_cast<Node&>(*settled), labels[0])) == nullptr;
}

// Wraps the value from the last label to the first and joins the result with this value as a
// second conjunct. For the path `a[1]` that is first a list with the value as its second element,
// then a struct with that list as `a`. Conflicts show only when the result is evaluated.
Value Value::Fill(std::string_view path, const Value& value) const {
  if (node == nullptr || value.node == nullptr) {
    return Missing(path);
  }
  auto filled = std::make_shared<Graph>(graph->Context);
  auto source = std::make_shared<Source>("path", path);
  Expr wrapped = *value.JoinTo(*filled).Expr;
  for (const Label& label : LabelsOf(*source) | std::views::reverse) {
    Expr outer{.Type = Type::Struct, .Count = 1};
    if (label.Kind == LabelKind::Element) {
      // Anything stands before the element, and behind it.
      outer.Type = Type::List;
      // For index 1 the count is 3: one top before the value, the value itself, and the ellipsis
      // that leaves the list open.
      outer.Count = label.Index + 2;
      outer.Parts = filled->Memory.Array<Expr>(outer.Count);
      std::uninitialized_fill_n(outer.Parts, outer.Count, Expr{.Type = Type::Top});
      outer.Parts[label.Index] = wrapped;
      outer.Parts[label.Index + 1].Type = Type::Ellipsis;
    } else {
      outer.Fields = filled->Memory.New<Decl>(Decl{.Kind = label.Kind, .Name = label.Name, .Value = wrapped});
    }
    wrapped = outer;
  }
  // The new node keeps the parent and label of the old one, so its path reads the same in
  // messages. The parent lies in the old graph, which `JoinTo` makes the new one keep.
  Node* both = filled->NewNode(node->Parent, node->Label, JoinTo(*filled));
  both->Given.Push(filled->Memory, {.Expr = filled->NewExpr(wrapped), .Group = filled->Memory.New<Group>()});
  // The names in the wrapping structs are views into the path's source, so it must live as long as
  // the graph.
  filled->Keep(std::move(source));
  return {std::move(filled), both};
}

// Puts both values on one node as conjuncts without evaluating them. A missing side gives a
// missing value without a path.
Value Value::Unify(const Value& data) const {
  if (node == nullptr || data.node == nullptr) {
    return {};
  }
  auto unified = std::make_shared<Graph>(graph->Context);
  Node* both = unified->NewNode(node->Parent, node->Label, JoinTo(*unified));
  both->Given.Push(unified->Memory, data.JoinTo(*unified));
  return {std::move(unified), both};
}

Result<> Value::Validate(Completeness completeness) const {
  const Node* evaluated = Evaluated();
  if (evaluated == nullptr) {
    return ResultOf({{.Message = node == nullptr ? "the value does not exist" : "the evaluation takes too much work"}});
  }
  return ResultOf(FailuresIn(graph->Context, *evaluated, completeness));
}

Result<> Value::Check(const Value& data) const {
  const Node* schema = Evaluated();
  const Expr* document = data.node == nullptr ? nullptr : DocumentOf(*data.node);
  if (schema != nullptr && document != nullptr) {
    // A prepared schema checks the document's expression directly, so no graph is built for the
    // two together. Without a prepared root, or if the data is not a plain document, both are
    // unified and validated.
    const Prepared& prepared = graph->PreparedFor(*schema);
    if (prepared.Root != nullptr) {
      return ResultOf(prepared.Check(*document));
    }
  }
  return Unify(data).Validate();
}

Result<> Value::Subsumes(const Value& other, Subsumption how) const {
  const Node* wide = Evaluated();
  const Node* narrow = other.Evaluated();
  if (wide == nullptr || narrow == nullptr) {
    return ResultOf({{.Message = "the value does not exist"}});
  }
  const std::optional<Failure> escape = Escape(graph->Context, *wide, *narrow, how);
  return escape ? ResultOf({*escape}) : Result<>();
}

// A value without alternatives that is not an open list has no default, even if it is concrete.
std::optional<Value> Value::Default() const {
  const Node* evaluated = Evaluated();
  if (evaluated == nullptr || evaluated->Problem != nullptr) {
    return std::nullopt;
  }
  if (!evaluated->Alternatives.IsEmpty()) {
    // Alternatives without marks have no default, so nothing is chosen among them.
    Node* chosen = evaluated->HasMarks ? Graph::DefaultOf(*evaluated) : nullptr;
    return chosen == nullptr ? std::nullopt : std::optional(Value(graph, chosen));
  }
  // An open list defaults to the elements it has so far: `[1, ...int]` becomes `[1]`.
  return IsOpenList(*evaluated) ? std::optional(graph->Context.List(Items())) : std::nullopt;
}

// Empty unless there are at least two alternatives.
std::vector<Value> Value::Alternatives() const {
  const Node* evaluated = Evaluated();
  std::vector<Value> alternatives;
  if (evaluated != nullptr && evaluated->Alternatives.Size() > 1) {
    for (const Alternative& alternative : evaluated->Alternatives) {
      alternatives.push_back(Value(graph, alternative.Node));
    }
  }
  return alternatives;
}

// Finds what further elements must be by making the one after the last: for `[1, ...int]` that is
// the element with index 1. If nothing is given to it, there is no demand to return.
std::optional<Value> Value::Element() const {
  const Node* settled = Settled();
  if (settled == nullptr || !IsOpenList(*settled)) {
    return std::nullopt;
  }
  auto made = std::make_shared<Graph>(graph->Context);
  made->Keep(graph);
  const auto next = static_cast<uint32_t>(settled->Arcs.Size());
  Node* element = made->Member(const_cast<Node&>(*settled), {.Index = next, .Kind = LabelKind::Element});
  return element->Given.IsEmpty() ? std::nullopt : std::optional(Value(std::move(made), element));
}

std::vector<Value> Value::Items() const {
  std::vector<Value> items;
  const Node* settled = Settled();
  for (Node* arc : settled == nullptr ? cue::List<Node*>() : settled->Arcs) {
    if (arc->Label.Kind == LabelKind::Element) {
      items.push_back(Value(graph, arc));
    }
  }
  return items;
}

std::vector<Field> Value::Fields(bool withOptional) const {
  std::vector<Field> fields;
  const Node* settled = Settled();
  if (settled == nullptr) {
    return fields;
  }
  for (Node* arc : settled->Arcs) {
    if (arc->Label.Kind == LabelKind::Regular) {
      fields.push_back({.Label = std::string(arc->Label.Name), .Value = Value(graph, arc)});
    }
  }
  if (!withOptional) {
    return fields;
  }
  // Optional fields have no arcs in the settled struct. Nodes for them are made in a separate
  // graph, which keeps this one because they are built from its parts.
  auto made = std::make_shared<Graph>(graph->Context);
  made->Keep(graph);
  // The root is set before the first `Value` is made, which would otherwise make its own field the
  // root. All optional fields hang below this one.
  made->Root = made->NewNode(nullptr, {});
  std::set<std::string_view> names;
  for (const Part& part : settled->Parts) {
    for (const Decl& decl :
         part.HasRules&& part.Of.Expr->Type == Type::Struct ? part.Of.Expr->Decls() : std::span<const Decl>()) {
      const Label label{.Name = decl.Name, .Kind = decl.Kind};
      // An optional field is left out if the struct already has the field, and listed once if
      // several parts declare it.
      if (decl.Is == Decl::Form::Optional && decl.Kind == LabelKind::Regular &&
          Graph::Find(*settled, label) == nullptr && names.insert(decl.Name).second) {
        Node* field = made->Member(const_cast<Node&>(*settled), label);
        made->Root->Arcs.Push(made->Memory, field);
        fields.push_back({.Label = std::string(decl.Name), .Optional = true, .Value = Value(made, field)});
      }
    }
  }
  return fields;
}

Result<std::string> Value::AsString() const {
  const Node* settled = Settled();
  if (settled == nullptr || settled->Scalar == nullptr || settled->Scalar->Type != Type::String) {
    return errors::Format("%s is not a concrete string", Path());
  }
  return std::string(settled->Scalar->Text());
}

// A float is refused even if it is whole, such as `1.0`. The range is left to `ParseInt`, whose
// result is returned as it is.
Result<int64_t> Value::AsInt64() const {
  const Node* settled = Settled();
  if (settled == nullptr || settled->Scalar == nullptr || settled->Scalar->Type != Type::Integer) {
    return errors::Format("%s is not a concrete integer", Path());
  }
  return text::ParseInt(settled->Scalar->Text());
}

Result<json::Value> Value::ToJSON() const {
  const Node* evaluated = Evaluated();
  if (evaluated == nullptr) {
    return errors::Format("%s does not exist", Path());
  }
  return DataOf(*evaluated);
}

}  // namespace lumeris::cue
