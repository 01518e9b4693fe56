#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/tmpl/value.h"

/// The parsed form of templates. Trees never change, so sets and their clones share them.
namespace lumeris::tmpl {

struct Pipeline;

/// A term and the names selected on it: `$alert.Labels.team`, `(index . 0).Name`, `len`, `"text"`.
struct Operand {
  enum class Form : uint8_t { Constant, Dot, Variable, Function, Parenthesized };

  Form Term = Form::Dot;
  Value Constant;
  std::string Name;  ///< of the variable or the function
  std::unique_ptr<Pipeline> Inner;
  std::vector<std::string> Selections;
};

/// What is called or read, followed by its arguments.
using Command = std::vector<Operand>;

struct Pipeline {
  int Line = 0;
  std::vector<std::string> Variables;  ///< those that take the result
  bool Assigns = false;                ///< they exist already
  std::vector<Command> Commands;
};

struct Node;
using Body = std::vector<Node>;

struct Branch {
  Pipeline Subject;
  Body Nodes;
};

struct Node {
  enum class Form : uint8_t { Text, Action, If, With, Range, Call, Break, Continue };

  Form Kind = Form::Text;
  std::string Text;              ///< the text, or the name of the template called
  Pipeline Subject;              ///< of an action or a call; a call may have no commands
  std::vector<Branch> Branches;  ///< one, and one more for each "else if"
  Body Otherwise;
};

struct Tree {
  std::string Name;
  std::string Source;  ///< the name of the text it stands in, for messages
  Body Nodes;
  bool IsBlank = false;  ///< It holds nothing but white space.
};

struct Syntax {
  std::string_view LeftDelimiter;
  std::string_view RightDelimiter;
  std::function<bool(std::string_view name)> IsFunction;
};

/// The definitions in a text, followed by its top level under the given name.
Result<std::vector<Tree>> ParseTrees(std::string_view name, std::string_view source, const Syntax& syntax);

}  // namespace lumeris::tmpl
