/*
 * Runs a parsed template by walking its tree and appending to the caller's string. Bodies run node
 * by node; pipelines are evaluated to values, which `Print` turns into text, and all output passes
 * through `Write`. For HTML, `Write` also moves the scanner along, and the escaping of the next
 * value depends on where that has arrived, so output must be written strictly in order. Work,
 * depth and output size are limited across the whole run. A failure returns at once without
 * restoring the depth, the variables or the current tree, so an execution can't go on after one.
 */
#include "base/tmpl/execution.h"

#include <algorithm>
#include <utility>

#include "base/text/ascii.h"
#include "base/tmpl/escape.h"
#include "base/tmpl/print.h"

namespace lumeris::tmpl {
namespace {

/// How deep calls of templates, blocks and parentheses may nest, all counted together.
constexpr int MaxDepth = 300;

/// Comparing the names of variables is this much cheaper than other work.
constexpr size_t NamesPerUnitOfWork = 16;

}  // namespace

// The scanner exists only for HTML output, and its presence is what later switches on escaping.
Execution::Execution(const Context& ctx, const Set& set, std::string& out)
    : set(set), out(out), outputLeft(set.options.MaxOutput), budget(set.options.MaxWork, ctx) {
  if (set.options.Produces == Output::Html) {
    page.emplace();
  }
}

Result<> Execution::Run(std::string_view name, const Value& data) {
  Result<> outcome = RunTemplate(name, data.AsGiven());
  if (outcome) {
    // No text follows to settle an empty value at the very end, so its quotes are written here.
    outcome = EndEmptyAttribute();
  }
  if (outcome) {
    return {};
  }
  // There is no tree if the failure came before the first template was entered or after it had
  // returned.
  if (tree == nullptr) {
    return errors::Format("template: %w", outcome.Err());
  }
  return errors::Format("template: %s:%d: executing %q: %w", tree->Source, line, tree->Name, outcome.Err());
}

// Whoever calls this lowers `depth` again on success. Level 300 is still allowed and 301 fails.
// The unit charged makes even an empty loop body cost something.
Result<> Execution::Descend() {
  if (++depth > MaxDepth) {
    return errors::Format("nested deeper than %d levels", MaxDepth);
  }
  return budget.Charge(1);
}

Result<> Execution::RunTemplate(std::string_view name, const Value& data) {
  TRY(budget.ChargeBytes(name.size()));
  const auto found = set.trees->find(name);
  if (found == set.trees->end()) {
    return errors::Format("no template %q is defined", name);
  }
  // From here on errors name the called template. The caller is put back only on success, so that
  // `Run` can report where a failure happened.
  const Tree* caller = std::exchange(tree, found->second.get());
  variables.push_back({"$", data});
  // The flow is dropped, so a break can't reach a loop around the call. The body removes its own
  // variables, which leaves "$" as the last one for `pop_back`.
  TRY(RunBody(tree->Nodes, data));
  variables.pop_back();
  tree = caller;
  return {};
}

// A break or continue ends the body early and is handed upwards until `RunRange` takes it.
Result<Execution::Flow> Execution::RunBody(const Body& nodes, const Value& dot) {
  TRY(Descend());
  const size_t outerVariables = variables.size();
  Flow flow = Flow::Next;
  for (auto node = nodes.begin(); node != nodes.end() && flow == Flow::Next; ++node) {
    flow = TRY(RunNode(*node, dot));
  }
  variables.resize(outerVariables);
  --depth;
  return flow;
}

Result<Execution::Flow> Execution::RunNode(const Node& node, const Value& dot) {
  switch (node.Kind) {
    case Node::Form::Text:
      TRY(Write(node.Text));
      break;
    case Node::Form::Action: {
      const Value value = TRY(Evaluate(node.Subject, dot));
      // A pipeline that declares or assigns variables prints nothing.
      if (node.Subject.Variables.empty()) {
        TRY(Print(value));
      }
      break;
    }
    case Node::Form::Call:
      // The argument is evaluated before the callee's "$" is added, so "$" in it still means the
      // caller's.
      TRY(RunTemplate(node.Text, TRY(Evaluate(node.Subject, dot))));
      break;
    case Node::Form::If:
    case Node::Form::With:
    case Node::Form::Range: {
      // Variables declared in the head are added outside any body, and so are visible in every
      // branch. They have to be removed here, whatever the outcome.
      const size_t outerVariables = variables.size();
      Result<Flow> flow = node.Kind == Node::Form::Range ? RunRange(node, dot) : RunCondition(node, dot);
      variables.resize(outerVariables);
      return flow;
    }
    case Node::Form::Break:
      return Flow::Break;
    case Node::Form::Continue:
      return Flow::Continue;
  }
  return Flow::Next;
}

// Branches are tried in order and the first true subject wins; later ones aren't evaluated. Only
// `With` changes the dot, and its alternative keeps the old one.
Result<Execution::Flow> Execution::RunCondition(const Node& node, const Value& dot) {
  for (const Branch& branch : node.Branches) {
    const Value subject = TRY(Evaluate(branch.Subject, dot));
    if (subject.IsTrue()) {
      return RunBody(branch.Nodes, node.Kind == Node::Form::With ? subject : dot);
    }
  }
  return RunBody(node.Otherwise, dot);
}

Result<Execution::Flow> Execution::RunRange(const Node& node, const Value& dot) {
  const Branch& loop = node.Branches.front();
  const Value collection = TRY(Evaluate(loop.Subject, dot));
  const bool isMap = collection.GetKind() == Value::Kind::Map;
  // An absent value or a text that counts as false is no error but leads to the alternative,
  // whereas any other text can't be iterated over.
  const bool isNothing = collection.IsAbsent() || (collection.GetKind() == Value::Kind::Text && !collection.IsTrue());
  if (!isMap && !isNothing && collection.GetKind() != Value::Kind::List) {
    return errors::Format("range can't iterate over %s", collection.TypeName());
  }
  const size_t length = collection.Length();
  if (length == 0) {
    return RunBody(node.Otherwise, dot);
  }

  std::vector<std::pair<Value, Value>> entries;
  if (isMap) {
    entries = TRY(collection.Entries(budget));
  }
  const std::vector<std::string>& names = loop.Subject.Variables;
  for (size_t i = 0; i < length; ++i) {
    Value element = isMap ? std::move(entries[i].second) : collection.At(i);
    TRY(element.ChargeTo(budget));
    // Evaluating the head has already declared these variables, holding the whole collection. Each
    // pass overwrites them: over the list "a", "b", two names get 0 and "a", then 1 and "b". A
    // single name gets the element.
    if (names.size() == 2) {
      TRY(Assign(names.front(), isMap ? entries[i].first : Value(i)));
    }
    if (!names.empty()) {
      TRY(Assign(names.back(), element));
    }
    // Continue needs no case of its own, as it has already ended the body. Returning `Next` below
    // keeps a break from ending an outer loop too.
    if (TRY(RunBody(loop.Nodes, element)) == Flow::Break) {
      break;
    }
  }
  return Flow::Next;
}

Result<> Execution::Print(const Value& value) {
  if (value.GetKind() == Value::Kind::Function) {
    return errors::Format("can't print a function");
  }
  if (page) {
    const std::string escaped = TRY(EscapeForPlace(*page, value, budget));
    // Whether quotes are needed isn't known yet, so `Write` decides when the next text arrives.
    if (escaped.empty() && page->Current() == HtmlScanner::Place::BeforeAttributeValue) {
      attributeIsEmpty = true;
    }
    // Only JSON strings, lists and maps in a script element qualify. Numbers and words begin with
    // a space here, so they go through the ordinary `Advance`.
    const bool isDocument = page->Current() == HtmlScanner::Place::RawText && IsWrittenAsJSON(*page, value) &&
                            escaped.find_first_of("\"[{") == 0;
    return Write(escaped, isDocument);
  }
  if (value.GetKind() == Value::Kind::Missing) {
    return Write(set.options.OnMissingKey == MissingKey::Zero ? "" : "<no value>");
  }
  if (value.GetKind() == Value::Kind::Text && !value.HasOwnText()) {
    TRY(budget.ChargeBytes(value.Length()));
    return Write(value.Text());
  }
  std::string printed;
  TRY(AppendPrinted(printed, value, budget));
  return Write(printed);
}

/// Writes an empty value. Without any, the next attribute would be taken for it.
Result<> Execution::EndEmptyAttribute() {
  // The flag is cleared first, so that `Write` doesn't take these quotes for the text that follows
  // the value.
  return std::exchange(attributeIsEmpty, false) ? Write(R"("")") : Result<>();
}

Result<> Execution::Write(std::string_view text, bool isDocument) {
  // Only what follows an empty value tells whether it was all of the attribute or just its beginning.
  if (attributeIsEmpty && !text.empty()) {
    // The flag survives only if the attribute ends here. Before " title" the quotes are written,
    // but before "/login" the value simply goes on.
    attributeIsEmpty = text::IsAsciiSpace(text.front()) || text.front() == '>';
    TRY(EndEmptyAttribute());
  }
  // Comparing first keeps the subtraction from wrapping around. Text that doesn't fit is left out
  // entirely, but what was written earlier stays in `out`.
  if (text.size() > outputLeft) {
    return errors::Format("output is longer than %d bytes", set.options.MaxOutput);
  }
  outputLeft -= text.size();
  out += text;
  if (isDocument) {
    page->AdvanceDocument(text);
  } else if (page) {
    page->Advance(text);
  }
  return {};
}

// The search runs from the newest variable, so inner ones hide outer ones of the same name. The
// pointer holds only until `variables` next grows or shrinks.
Result<Value*> Execution::FindVariable(std::string_view name) {
  const auto found = std::find_if(variables.rbegin(), variables.rend(),
                                  [name](const Variable& variable) { return variable.name == name; });
  // The parser has seen a declaration, but it may stand in an argument that "and" or "or" passed over.
  if (found == variables.rend()) {
    return errors::Format("undefined variable %q", name);
  }
  // The cost depends on how far the search went: 40 comparisons with a name of 8 bytes cost 40 /
  // 16 = 2 units, plus the charge for 40 * 8 / 16 = 20 bytes.
  const size_t compared = static_cast<size_t>(found - variables.rbegin()) + 1;
  TRY(budget.Charge(compared / NamesPerUnitOfWork));
  TRY(budget.ChargeBytes(compared * name.size() / NamesPerUnitOfWork));
  return &found->value;
}

Result<> Execution::Assign(std::string_view name, const Value& value) {
  *TRY(FindVariable(name)) = value;
  return {};
}

Result<Value> Execution::Evaluate(const Pipeline& pipeline, const Value& dot) {
  // Set before anything can fail, so that an error carries this pipeline's line.
  line = pipeline.Line;
  TRY(Descend());
  Value value;
  const Value* piped = nullptr;
  for (const Command& command : pipeline.Commands) {
    value = TRY(EvaluateOperand(command.front(), {dot, std::span(command).subspan(1), piped}));
    // The next command reads the previous result through this pointer. That works because `value`
    // is replaced only after the command has been evaluated.
    piped = &value;
  }
  --depth;

  for (const std::string& name : pipeline.Variables) {
    if (pipeline.Assigns) {
      TRY(Assign(name, value));
    } else {
      // The variable keeps only a view of its name, so the tree must outlive it.
      variables.push_back({name, value});
    }
  }
  return value;
}

Result<Value> Execution::EvaluateOperand(const Operand& operand, const Call& call) {
  // The arguments belong to the last thing named.
  const Call bare{call.dot};
  const std::vector<std::string>& selections = operand.Selections;
  Value value = TRY(EvaluateTerm(operand, selections.empty() ? call : bare));
  TRY(value.ChargeTo(budget));
  for (const std::string& name : selections) {
    // In `.a.b x`, only `b` receives `x`. Addresses are compared because in `.a.a` both names are
    // equal.
    value = TRY(Select(value, name, &name == &selections.back() ? call : bare));
    TRY(value.ChargeTo(budget));
  }
  if (!selections.empty() && value.GetKind() == Value::Kind::Missing && set.options.OnMissingKey == MissingKey::Zero) {
    return "";
  }
  return value;
}

Result<Value> Execution::EvaluateTerm(const Operand& operand, const Call& call) {
  if (operand.Term == Operand::Form::Function) {
    const Function* function = set.FindFunction(operand.Name);
    // Only "and" and "or" may arrive without a function, since any name but "or" is run as "and".
    return function != nullptr ? Invoke(operand.Name, *function, {}, call) : ShortCircuit(operand.Name == "or", call);
  }
  if (call.HasArguments()) {
    return errors::Format("can't give arguments to what is no function");
  }
  switch (operand.Term) {
    case Operand::Form::Dot:
      return call.dot;
    case Operand::Form::Variable:
      return *TRY(FindVariable(operand.Name));
    case Operand::Form::Parenthesized:
      return Evaluate(*operand.Inner, call.dot);
    default:
      return operand.Constant;
  }
}

// Methods come before fields and entries of the same name, and only they accept arguments.
Result<Value> Execution::Select(const Value& from, std::string_view name, const Call& call) {
  TRY(budget.ChargeBytes(name.size()));
  Value receiver;
  if (const Function* method = from.FindMethod(name, receiver)) {
    return Invoke(name, *method, {receiver}, call);
  }
  std::optional<Value> found = from.Find(name);
  // A missing value may be selected from again, so `.a.b` with no `a` follows the option for
  // missing keys instead of failing on the type.
  if (!found && from.GetKind() != Value::Kind::Map && from.GetKind() != Value::Kind::Missing) {
    return errors::Format("can't evaluate field %s in type %s", name, from.TypeName());
  }
  if (call.HasArguments()) {
    return errors::Format("%s is not a method but has arguments", name);
  }
  if (found) {
    return std::move(*found);
  }
  if (set.options.OnMissingKey == MissingKey::Error) {
    return errors::Format("map has no entry for key %q", name);
  }
  return set.options.OnMissingKey == MissingKey::Zero ? from.ZeroElement() : Value();
}

// For "or", the operands "", "x" and a call yield "x", and the call is never made. If no operand
// decides, the piped value is the answer, or else the last operand.
Result<Value> Execution::ShortCircuit(bool decidingTruth, const Call& call) {
  if (!call.HasArguments()) {
    return errors::Format("%s needs an argument", decidingTruth ? "or" : "and");
  }
  Value value;
  for (const Operand& operand : call.operands) {
    value = TRY(EvaluateOperand(operand, {call.dot}));
    if (value.IsTrue() == decidingTruth) {
      return value;
    }
  }
  return call.piped != nullptr ? *call.piped : value;
}

// Arguments are ordered as receiver, operands, piped value: `x | .M y` passes the receiver, `y`
// and `x`. Operands are evaluated with the dot alone, so none of them takes its neighbours as
// arguments.
Result<Value> Execution::Invoke(std::string_view name, const Function& function, List arguments, const Call& call) {
  const size_t receivers = arguments.size();
  for (const Operand& operand : call.operands) {
    arguments.push_back(TRY(EvaluateOperand(operand, {call.dot})));
  }
  if (call.piped != nullptr) {
    arguments.push_back(*call.piped);
  }
  return TRY_OR(function(budget, arguments, receivers), errors::Format("error calling %s: %w", name, error));
}

}  // namespace lumeris::tmpl
