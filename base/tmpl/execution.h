#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/tmpl/html_scanner.h"
#include "base/tmpl/template.h"
#include "base/tmpl/tree.h"

namespace lumeris::tmpl {

/// One run of a template, with its variables, its place in the page and what is left of its allowances.
class Execution {
 public:
  Execution(const Context& ctx, const Set& set, std::string& out);

  Result<> Run(std::string_view name, const Value& data);

 private:
  enum class Flow : uint8_t { Next, Break, Continue };

  struct Variable {
    std::string_view name;
    Value value;
  };

  /// What a function or method is given: the operands after it, then the value piped in.
  struct Call {
    const Value& dot;
    std::span<const Operand> operands = {};
    const Value* piped = nullptr;

    bool HasArguments() const { return !operands.empty() || piped != nullptr; }
  };

  Result<> RunTemplate(std::string_view name, const Value& data);
  Result<Flow> RunBody(const Body& nodes, const Value& dot);
  Result<Flow> RunNode(const Node& node, const Value& dot);
  Result<Flow> RunCondition(const Node& node, const Value& dot);
  Result<Flow> RunRange(const Node& node, const Value& dot);
  Result<> Print(const Value& value);
  Result<> Write(std::string_view text, bool isDocument = false);
  Result<> EndEmptyAttribute();

  Result<Value> Evaluate(const Pipeline& pipeline, const Value& dot);
  Result<Value> EvaluateOperand(const Operand& operand, const Call& call);
  Result<Value> EvaluateTerm(const Operand& operand, const Call& call);
  Result<Value> Select(const Value& from, std::string_view name, const Call& call);
  Result<Value> ShortCircuit(bool decidingTruth, const Call& call);
  Result<Value> Invoke(std::string_view name, const Function& function, List arguments, const Call& call);

  Result<> Assign(std::string_view name, const Value& value);
  Result<Value*> FindVariable(std::string_view name);
  Result<> Descend();

  const Set& set;
  std::string& out;
  size_t outputLeft;
  Budget budget;
  std::optional<HtmlScanner> page;
  /// An empty value stands where an attribute's value begins, without quotes, and nothing has followed it yet.
  bool attributeIsEmpty = false;
  std::vector<Variable> variables;
  int depth = 0;

  // Where it is, and after a failure where that happened.
  const Tree* tree = nullptr;
  int line = 0;
};

}  // namespace lumeris::tmpl
