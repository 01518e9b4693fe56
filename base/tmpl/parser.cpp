/*
 * Builds template trees by recursive descent over the tokens. `ParseBody` collects nodes,
 * `ParseAction` picks the form of a node, and below it pipelines split into commands, operands and
 * terms, with parentheses leading back to `ParsePipeline`. The methods share the position `next`
 * and the scope state in `variables`, `loops` and `nesting`; a block restores what it changed when
 * it succeeds. The first error ends the whole parse, so nothing is restored then. Definitions are
 * added to `trees` as they finish, and the tree named after the source comes last.
 */
#include <algorithm>
#include <utility>

#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/quote.h"
#include "base/text/utf8.h"
#include "base/tmpl/lexer.h"
#include "base/tmpl/tree.h"

namespace lumeris::tmpl {
namespace {

/// How deep blocks and parentheses may nest.
constexpr int MaxNesting = 100;

/// How many variables may be in scope at once; they are searched one by one.
constexpr size_t MaxVariables = 1000;

// The order of attempts matters. 9223372036854775808 is too large for the signed type and becomes
// unsigned. 18446744073709551616 fits neither and has no sign of a float, so it is refused rather
// than silently rounded to one.
Result<Value> NumberOf(std::string_view literal) {
  if (Result<int64_t> integer = text::ParseInt(literal, text::BaseFromPrefix)) {
    return Value(*integer);
  }
  if (Result<uint64_t> large = text::ParseUint(literal, text::BaseFromPrefix)) {
    return Value(*large);
  }
  if (literal.find_first_of(".eEpP") == std::string_view::npos) {
    return errors::Format("not an integer of 64 bits");
  }
  return Value(TRY(text::ParseFloat(literal)));
}

// Serves for one `Run`, which moves `trees` out. `tokens` is never empty, because the lexer ends
// it with `End` or `Invalid`; `Peek` and `Run` rely on that.
class Parser {
 public:
  Parser(std::string_view name, std::string_view source, const Syntax& syntax)
      : name(name), syntax(syntax), tokens(Tokenize(source, syntax.LeftDelimiter, syntax.RightDelimiter)) {}

  Result<std::vector<Tree>> Run() {
    if (tokens.back().Kind == TokenKind::Invalid) {
      // `Problem` takes the line from the present token, so the position moves to the failure. A
      // lexical error is thus reported ahead of a syntax error that stands earlier.
      next = tokens.size() - 1;
      return Problem(Peek().Text);
    }
    Body nodes = TRY(ParseBody());
    if (Peek().Kind != TokenKind::End) {
      // `ParseBody` stopped at a stray "else" or "end". Stepping over the delimiter makes the
      // message name that word.
      ++next;
      return Unexpected("the top level");
    }
    AddTree(std::string(name), std::move(nodes));
    return std::move(trees);
  }

 private:
  void AddTree(std::string defined, Body nodes) {
    // True for an empty body too. Definitions leave no node, so a source with nothing but
    // definitions and spaces between them gives a blank main tree.
    const bool blank = std::ranges::all_of(nodes, [](const Node& node) {
      return node.Kind == Node::Form::Text && node.Text.find_first_not_of(" \t\r\n") == std::string::npos;
    });
    trees.push_back({std::move(defined), std::string(name), std::move(nodes), blank});
  }

  // Clamped to the last token, so looking ahead near the end is harmless and keeps giving that
  // token.
  const Token& Peek(size_t ahead = 0) const { return tokens[std::min(next + ahead, tokens.size() - 1)]; }

  bool Take(TokenKind kind) {
    bool found = Peek().Kind == kind;
    next += found ? 1 : 0;
    return found;
  }

  bool TakeWord(std::string_view word) { return Peek().Text == word && Take(TokenKind::Word); }

  bool AtAction(std::string_view keyword) const {
    return Peek().Kind == TokenKind::Open && Peek(1).Kind == TokenKind::Word && Peek(1).Text == keyword;
  }

  bool TakeAction(std::string_view keyword) {
    return AtAction(keyword) && Take(TokenKind::Open) && Take(TokenKind::Word);
  }

  Error Problem(std::string_view message) const {
    // The line is that of the token at `next`, so callers report before they move past the
    // offending token.
    return errors::Format("template: %s:%d: %s", name, Peek().Line, message);
  }

  Error Unexpected(std::string_view where) const {
    if (Peek().Kind == TokenKind::End) {
      return Problem(text::Format("unexpected end of text in %s", where));
    }
    return Problem(text::Format("unexpected %q in %s", Peek().Text, where));
  }

  Result<> ExpectClose(std::string_view where) {
    if (!Take(TokenKind::Close)) {
      return Unexpected(where);
    }
    return {};
  }

  Result<> ExpectEnd(std::string_view where) {
    if (!TakeAction("end")) {
      // Skips the delimiter so that the message names the word behind it. At the end of the text
      // nothing is taken and `Unexpected` says so.
      Take(TokenKind::Open);
      return Unexpected(where);
    }
    return ExpectClose("end");
  }

  Result<> Descend() {
    // Bounds the recursion, for bodies and parentheses together. The caller lowers `nesting` again
    // when it is done.
    if (++nesting > MaxNesting) {
      return Problem("nested too deeply");
    }
    return {};
  }

  /// The nodes up to an "else", an "end" or the end of the text.
  Result<Body> ParseBody() {
    TRY(Descend());
    Body nodes;
    while (Peek().Kind != TokenKind::End && !AtAction("else") && !AtAction("end")) {
      if (Peek().Kind == TokenKind::Text) {
        nodes.emplace_back().Text = tokens[next++].Text;
      } else if (nesting == 1 && TakeAction("define")) {
        std::string defined = TRY(ParseName("define"));
        TRY(ExpectClose("define"));
        TRY(ParseDefinition(std::move(defined)));
      } else {
        // Between actions the tokens are `Text`, `Open` or `End`, and the other two are handled
        // above, so this takes an `Open`.
        Take(TokenKind::Open);
        TRY(ParseAction(nodes.emplace_back()));
      }
    }
    --nesting;
    return nodes;
  }

  Result<> ParseAction(Node& node) {
    if (TakeWord("if")) {
      return ParseControl(node, Node::Form::If, "if");
    }
    if (TakeWord("with")) {
      return ParseControl(node, Node::Form::With, "with");
    }
    if (TakeWord("range")) {
      return ParseControl(node, Node::Form::Range, "range");
    }
    if (TakeWord("template")) {
      return ParseCall(node, "template");
    }
    if (TakeWord("block")) {
      TRY(ParseCall(node, "block"));
      // A block is a call and a definition in one: `ParseCall` has put the name into `node.Text`,
      // and the body that follows becomes the tree of that name.
      return ParseDefinition(node.Text);
    }
    if (TakeWord("break")) {
      return ParseJump(node, Node::Form::Break, "break");
    }
    if (TakeWord("continue")) {
      return ParseJump(node, Node::Form::Continue, "continue");
    }
    node.Kind = Node::Form::Action;
    // A variable declared by a plain action stays in scope until the enclosing body's owner cuts
    // `variables` back.
    node.Subject = TRY(ParsePipeline("command"));
    return ExpectClose("command");
  }

  Result<> ParseJump(Node& node, Node::Form kind, std::string_view keyword) {
    if (loops == 0) {
      return Problem(text::Format("%s outside range", keyword));
    }
    node.Kind = kind;
    return ExpectClose(keyword);
  }

  Result<> ParseControl(Node& node, Node::Form kind, std::string_view keyword) {
    node.Kind = kind;
    // Noted before the first subject and restored after the last branch, so a variable declared in
    // the subject of an "if" is also visible in its "else" parts.
    size_t outerVariables = variables.size();
    TRY(ParseBranch(node, keyword));
    while (TakeAction("else")) {
      // "else if" continues an "if" and "else with" a "with", adding a branch under the same
      // "end". After a range, or with another keyword, "else" must be closed at once.
      if (kind == Node::Form::Range || !TakeWord(keyword)) {
        TRY(ExpectClose("else"));
        node.Otherwise = TRY(ParseBody());
        break;
      }
      TRY(ParseBranch(node, keyword));
    }
    variables.resize(outerVariables);
    return ExpectEnd(keyword);
  }

  Result<> ParseBranch(Node& node, std::string_view keyword) {
    Branch& branch = node.Branches.emplace_back();
    branch.Subject = TRY(ParsePipeline(keyword));
    TRY(ExpectClose(keyword));

    // Taken after the subject was parsed, so the subject's variables outlive this branch while
    // those declared in its body do not.
    size_t outerVariables = variables.size();
    // Raised for the body alone. The "else" of a range is parsed with the outer count, so a
    // "break" there needs another range around it.
    int outerLoops = std::exchange(loops, loops + (node.Kind == Node::Form::Range ? 1 : 0));
    branch.Nodes = TRY(ParseBody());
    loops = outerLoops;
    variables.resize(outerVariables);
    return {};
  }

  Result<> ParseCall(Node& node, std::string_view keyword) {
    node.Kind = Node::Form::Call;
    // Set here because a call without an argument never reaches `ParsePipeline`, which would set
    // it.
    node.Subject.Line = Peek().Line;
    node.Text = TRY(ParseName(keyword));
    if (Peek().Kind != TokenKind::Close) {
      node.Subject = TRY(ParsePipeline(keyword));
    }
    return ExpectClose(keyword);
  }

  /// A definition sees neither the variables nor the loops around it.
  Result<> ParseDefinition(std::string defined) {
    // "$" stays declared in the new scope. `nesting` is not reset, so a "define" inside a
    // definition is not recognised.
    auto outerVariables = std::exchange(variables, {"$"});
    int outerLoops = std::exchange(loops, 0);
    Body nodes = TRY(ParseBody());
    AddTree(std::move(defined), std::move(nodes));
    variables = std::move(outerVariables);
    loops = outerLoops;
    return ExpectEnd("definition");
  }

  Result<std::string> ParseName(std::string_view where) {
    if (Peek().Kind != TokenKind::String && Peek().Kind != TokenKind::RawString) {
      return Unexpected(where);
    }
    return TakeQuoted();
  }

  Result<std::string> TakeQuoted() {
    // The token still has its quotes, which tell `Unquote` what kind of literal it is.
    Result<std::string> unquoted = text::Unquote(Peek().Text);
    if (!unquoted) {
      return Problem(text::Format("invalid quoted text %s", Peek().Text));
    }
    ++next;
    return unquoted;
  }

  Result<> CheckDeclared(std::string_view variable) const {
    if (std::find(variables.rbegin(), variables.rend(), variable) == variables.rend()) {
      return Problem(text::Format("undefined variable %q", variable));
    }
    return {};
  }

  /// The variables before ":=" or "=", if any; only a range may have two.
  std::vector<std::string_view> TakeTargets(Pipeline& pipeline, bool twoAllowed) {
    // In "$i, $v := ..." the sign is token 3, in "$v := ..." token 1. Without a sign there nothing
    // is consumed, and the variable is parsed as an operand.
    bool two = twoAllowed && Peek(1).Kind == TokenKind::Comma && Peek(2).Kind == TokenKind::Variable;
    size_t sign = two ? 3 : 1;
    if (Peek().Kind != TokenKind::Variable ||
        (Peek(sign).Kind != TokenKind::Declare && Peek(sign).Kind != TokenKind::Assign)) {
      return {};
    }
    std::vector<std::string_view> targets{Peek().Text};
    if (two) {
      targets.push_back(Peek(2).Text);
    }
    pipeline.Assigns = Peek(sign).Kind == TokenKind::Assign;
    next += sign + 1;
    return targets;
  }

  Result<Pipeline> ParsePipeline(std::string_view where) {
    Pipeline pipeline;
    pipeline.Line = Peek().Line;
    std::vector<std::string_view> targets = TakeTargets(pipeline, where == "range");
    do {
      pipeline.Commands.push_back(TRY(ParseCommand(where, !pipeline.Commands.empty())));
    } while (Take(TokenKind::Pipe));

    // Targets are declared after the commands are parsed, so in "$x := $x" the right side means an
    // outer variable and fails if there is none.
    for (std::string_view target : targets) {
      if (pipeline.Assigns) {
        TRY(CheckDeclared(target));
      } else if (variables.size() == MaxVariables) {
        return Problem("too many variables");
      } else {
        variables.push_back(target);
      }
      pipeline.Variables.emplace_back(target);
    }
    return pipeline;
  }

  bool AtCommandEnd() const {
    TokenKind kind = Peek().Kind;
    // The end of the text needs no test: `Run` refuses a failed token list, so an `Open` has its
    // `Close` ahead.
    return kind == TokenKind::Close || kind == TokenKind::CloseParen || kind == TokenKind::Pipe;
  }

  Result<Command> ParseCommand(std::string_view where, bool piped) {
    if (AtCommandEnd()) {
      return Problem(text::Format("missing value for %s", where));
    }
    Command command;
    do {
      // Operands need a space between them: "f (x)" is a call with one argument, while "f(x)" is
      // refused at the parenthesis.
      if (!command.empty() && !Peek().AfterSpace) {
        return Unexpected("operand");
      }
      TRY(ParseOperand(command.emplace_back()));
    } while (!AtCommandEnd());

    // The piped value needs something to receive it. A function, a field such as ".Name" or a
    // selection such as "$x.Name" passes; a bare "$x" or a constant does not.
    if (piped && command[0].Term != Operand::Form::Function && command[0].Selections.empty()) {
      return Problem("only a function or a method can follow \"|\"");
    }
    return command;
  }

  Result<> ParseOperand(Operand& operand) {
    bool startsWithField = Peek().Kind == TokenKind::Field;
    if (startsWithField) {
      operand.Selections.emplace_back(tokens[next++].Text.substr(1));
    } else {
      TRY(ParseTerm(operand));
    }
    // A field directly after a constant or a lone dot is not taken here; `ParseCommand` then
    // refuses it for want of a space.
    bool selectable =
        startsWithField || (operand.Term != Operand::Form::Constant && operand.Term != Operand::Form::Dot);
    // The space decides: "$x.Name" is one operand, "$x .Name" is two.
    while (selectable && Peek().Kind == TokenKind::Field && !Peek().AfterSpace) {
      operand.Selections.emplace_back(tokens[next++].Text.substr(1));
    }
    return {};
  }

  Result<> ParseTerm(Operand& operand) {
    std::string_view word = Peek().Text;
    if (Take(TokenKind::Dot)) {
      operand.Term = Operand::Form::Dot;
    } else if (Take(TokenKind::Variable)) {
      TRY(CheckDeclared(word));
      operand.Term = Operand::Form::Variable;
      operand.Name = word;
    } else if (Take(TokenKind::OpenParen)) {
      operand.Term = Operand::Form::Parenthesized;
      operand.Inner = std::make_unique<Pipeline>(TRY(ParseParenthesized()));
    } else if (Peek().Kind == TokenKind::Word && syntax.IsFunction(word)) {
      ++next;
      operand.Term = Operand::Form::Function;
      operand.Name = word;
    } else {
      operand.Term = Operand::Form::Constant;
      operand.Constant = TRY(ParseConstant());
    }
    return {};
  }

  Result<Pipeline> ParseParenthesized() {
    TRY(Descend());
    Pipeline inner = TRY(ParsePipeline("parentheses"));
    --nesting;
    if (!Take(TokenKind::CloseParen)) {
      return Problem("unclosed left parenthesis");
    }
    return inner;
  }

  Result<Value> ParseConstant() {
    std::string_view word = Peek().Text;
    switch (Peek().Kind) {
      case TokenKind::String:
      case TokenKind::RawString:
        return Value(TRY(TakeQuoted()));
      case TokenKind::Character: {
        std::string character = TRY(TakeQuoted());
        // A single byte is taken as it is, through unsigned so that 0x80 and above do not turn
        // negative. Longer text is decoded to its code point.
        return Value(static_cast<int64_t>(character.size() == 1 ? static_cast<unsigned char>(character[0])
                                                                : text::DecodeRune(character).Rune));
      }
      case TokenKind::Number:
        // The token is taken only if the number is good, so the error below still stands at it.
        if (Result<Value> number = NumberOf(word); number && Take(TokenKind::Number)) {
          return number;
        }
        return Problem(text::Format("bad number syntax: %q", word));
      case TokenKind::Word:
        // `word` was read before `TakeWord` moves on, so it still tells which of the two it was.
        if (TakeWord("true") || TakeWord("false")) {
          return Value(word == "true");
        }
        if (TakeWord("nil")) {
          return Value(nullptr);
        }
        return Problem(text::Format("function %q not defined", word));
      default:
        return Unexpected("operand");
    }
  }

  std::string_view name;
  const Syntax& syntax;
  std::vector<Token> tokens;
  size_t next = 0;
  std::vector<Tree> trees;
  // Used as a stack with "$" at the bottom. Declaring a name again pushes it again, and cutting
  // back to a noted size ends the inner scopes.
  std::vector<std::string_view> variables{"$"};
  // How many range bodies enclose the present token within the present definition.
  int loops = 0;
  // How many bodies and parentheses are open; 1 is the top level.
  int nesting = 0;
};

}  // namespace

Result<std::vector<Tree>> ParseTrees(std::string_view name, std::string_view source, const Syntax& syntax) {
  return Parser(name, source, syntax).Run();
}

}  // namespace lumeris::tmpl
