/*
 * Turns tokens into expression trees by recursive descent, then binds the names in them. Parser
 * reads a file's clauses and declarations, or a look-up path, and keeps the nodes' items in the
 * memory of the Source. Resolver runs afterwards, once the package's files are parsed, and writes
 * into a reference how many scopes up its target lies and, for names that aren't fields, in which
 * slot. Both must agree on the order of items in For and pattern nodes, which are read by index.
 */
#include "base/cue/parser.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/cue/lexer.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/path.h"

namespace lumeris::cue {
namespace {

// `_#` has to be tested first, since such names also begin with `_`. So `_#D` is a
// HiddenDefinition, `#D` a Definition and `_d` Hidden.
LabelKind KindOfName(std::string_view name) {
  if (name.starts_with("_#")) {
    return LabelKind::HiddenDefinition;
  }
  if (name.starts_with('#')) {
    return LabelKind::Definition;
  }
  return name.starts_with('_') ? LabelKind::Hidden : LabelKind::Regular;
}

// A higher Precedence binds tighter. Op stays None where Type alone says what the operator does.
struct BinaryOperator {
  std::string_view Symbol;
  int Precedence;
  cue::Type Type = cue::Type::Binary;
  cue::Op Op = cue::Op::None;
};

// Prefixes are looked up here too: UnaryExpression finds its symbol in this table and then goes by
// Op.
constexpr BinaryOperator BinaryOperators[] = {
    {"|", 1, Type::Or},
    {"&", 2, Type::And},
    {"||", 3, Type::Binary, Op::Either},
    {"&&", 4, Type::Binary, Op::Both},
    {"==", 5, Type::Binary, Op::Equal},
    {"!=", 5, Type::Binary, Op::Unequal},
    {"<", 5, Type::Binary, Op::Less},
    {"<=", 5, Type::Binary, Op::LessEqual},
    {">", 5, Type::Binary, Op::Greater},
    {">=", 5, Type::Binary, Op::GreaterEqual},
    {"=~", 5, Type::Binary, Op::Matches},
    {"+", 6, Type::Binary, Op::Add},
    {"-", 6, Type::Binary, Op::Subtract},
    {"*", 7, Type::Binary, Op::Multiply},
    {"/", 7, Type::Binary, Op::Divide},
};

// Null for anything but an operator. The token's kind is tested first, so a string with the text
// `+` isn't taken for one.
const BinaryOperator* FindOperator(const Token& token) {
  if (token.Is != Token::Kind::Symbol) {
    return nullptr;
  }
  const auto* found = std::ranges::find(BinaryOperators, token.Text, &BinaryOperator::Symbol);
  return found == std::end(BinaryOperators) ? nullptr : found;
}

// Looks through nested Or nodes, as `a | *b | c` is Or(Or(a, *b), c). An And node stops the
// search, which is how Operand shields marks in parentheses.
bool HasMarks(const Expr& expr) {
  return expr.Type == Type::Marked || (expr.Type == Type::Or && std::ranges::any_of(expr.Items(), HasMarks));
}

class Parser {
 public:
  Parser(Source& source, std::vector<Token> tokens) : source(source), tokens(std::move(tokens)) {}

  Result<ParsedFile> File() {
    ParsedFile file;
    if (TakeName("package")) {
      file.Package = Next().Text;
      TRY(ExpectComma());
    }
    while (TakeName("import")) {
      if (!TakeSymbol("(")) {
        TRY(Import(file));
        TRY(ExpectComma());
        continue;
      }
      // Line ends give the commas between grouped imports. Behind `(` there is none, so the first
      // import may stand on a line of its own.
      while (!TakeSymbol(")")) {
        TRY(Import(file));
        TRY(ExpectComma());
      }
      TRY(ExpectComma());
    }
    file.Body = TRY(StructUntil(Peek(), Token::Kind::End, ""));
    return file;
  }

  // In `a[0].b` an index follows without a point, while a label needs one unless it comes first.
  // The lexer puts a comma behind the last label or bracket, so the loop ends on that as well as
  // on End.
  Result<std::vector<Label>> Path() {
    std::vector<Label> path;
    while (Peek().Is != Token::Kind::Comma && Peek().Is != Token::Kind::End) {
      if (TakeSymbol("[")) {
        const Token index = Next();
        // The limit of 32 bits keeps the cast below from losing anything.
        const Result<uint64_t> number = text::ParseUint(index.Text, 10, 32);
        if (index.Is != Token::Kind::Integer || !number.Ok() || !TakeSymbol("]")) {
          return Unexpected(index, "an index");
        }
        path.push_back({.Index = static_cast<uint32_t>(*number), .Kind = LabelKind::Element});
        continue;
      }
      if (!path.empty() && !TakeSymbol(".")) {
        return Unexpected(Peek(), "a point");
      }
      const Token name = Next();
      if (name.Is != Token::Kind::Name && name.Is != Token::Kind::String) {
        return Unexpected(name, "a label");
      }
      path.push_back(LabelOf(name));
    }
    return path;
  }

 private:
  // Looking too far gives the last token, an End, so callers need no bounds check. The list must
  // therefore never be empty.
  const Token& Peek(size_t ahead = 0) const { return tokens[std::min(at + ahead, tokens.size() - 1)]; }

  Token Next() {
    Token token = Peek();
    ++at;
    return token;
  }

  bool TakeSymbol(std::string_view symbol) {
    const bool found = Peek().IsSymbol(symbol);
    at += found ? 1 : 0;
    return found;
  }

  // A keyword in front of `:` or `?` is a label, so `import: 1` declares a field and isn't taken
  // for a clause.
  bool TakeName(std::string_view name) {
    const bool found = Peek().IsName(name) && !Peek(1).IsSymbol(":") && !Peek(1).IsSymbol("?");
    at += found ? 1 : 0;
    return found;
  }

  Error Unexpected(const Token& token, std::string_view expected) const {
    return SyntaxError(source, token.Place,
                       token.Is == Token::Kind::End ? text::Format("expected %s, found the end", expected)
                                                    : text::Format("expected %s, found %q", expected, token.Text));
  }

  Result<> Expect(std::string_view symbol) {
    if (!TakeSymbol(symbol)) {
      return Unexpected(Peek(), symbol);
    }
    return {};
  }

  Result<> ExpectComma() {
    if (Peek().Is != Token::Kind::Comma) {
      return Unexpected(Peek(), "a comma or a new line");
    }
    ++at;
    return {};
  }

  // The node keeps the source's address, so the Source must neither move nor go before the tree
  // does.
  Expr Make(Type type, const Token& token, Op op = Op::None) const {
    return {.Type = type, .Op = op, .Place = token.Place, .Source = &source};
  }

  Expr Make(Type type, const Token& token, Op op, std::initializer_list<Expr> items) {
    return WithItems(Make(type, token, op), {items.begin(), items.size()});
  }

  // The items are copied into the source's memory, so callers may pass locals and temporaries.
  Expr WithItems(Expr expr, std::span<const Expr> items) {
    expr.Parts = source.Memory.Copy(items);
    expr.Count = static_cast<uint32_t>(items.size());
    return expr;
  }

  // Only an unquoted name gets its Kind from its first characters: `#a` is a Definition, but
  // `"#a"` is Regular.
  Expr Text(Type type, const Token& token) const {
    Expr expr = Make(type, token);
    expr.SetText(token.Text);
    expr.Kind = token.Is == Token::Kind::Name ? KindOfName(token.Text) : LabelKind::Regular;
    return expr;
  }

  static Label LabelOf(const Token& token) {
    return {.Name = token.Text, .Kind = token.Is == Token::Kind::Name ? KindOfName(token.Text) : LabelKind::Regular};
  }

  // `import x "a/b"` is known as x, and without the alias as b. For `strings` the local name is
  // kept for Call and no slot is taken, so the slots stay in step with the packages that get
  // loaded.
  Result<> Import(ParsedFile& file) {
    ParsedFile::Import import{.Place = Peek().Place};
    const std::optional<Token> alias = Peek().Is == Token::Kind::Name ? std::optional(Next()) : std::nullopt;
    const Token path = Next();
    if (path.Is != Token::Kind::String) {
      return Unexpected(path, "an import path");
    }
    import.Path = path.Text;
    import.Name = alias ? alias->Text : path::Base(path.Text);
    if (import.Path == "strings") {
      strings = import.Name;
    } else {
      file.Imports.push_back(import);
    }
    return {};
  }

  /// The lines of a struct as far as the token that closes it, which is taken.
  Result<Expr> StructUntil(const Token& opening, Token::Kind closing, std::string_view symbol) {
    Expr body = Make(Type::Struct, opening);
    std::vector<Decl> decls;
    while (Peek().Is != closing || Peek().Text != symbol) {
      decls.push_back(TRY(Declaration()));
      // The closing token may follow the last declaration directly, as in `{a: 1}`, but two
      // declarations need a comma or a line's end between them.
      if (Peek().Is != closing || Peek().Text != symbol) {
        TRY(ExpectComma());
      }
    }
    ++at;
    // Copied only now, since the vector moves its elements while it grows.
    body.Fields = source.Memory.Copy(std::span<const Decl>(decls));
    body.Count = static_cast<uint32_t>(decls.size());
    return body;
  }

  /// Whether a field begins here: a label, perhaps a question mark, and a colon.
  bool AtField() const {
    return (Peek().Is == Token::Kind::Name || Peek().Is == Token::Kind::String) &&
           (Peek(1).IsSymbol(":") || (Peek(1).IsSymbol("?") && Peek(2).IsSymbol(":")));
  }

  Result<Decl> Declaration() {
    // Tested first, so that `if: 1` is a field and not a comprehension.
    if (AtField()) {
      return FieldDeclaration();
    }
    Decl decl{.Is = Decl::Form::Other};
    if (Peek().IsSymbol("[")) {
      // In `[Name=string]: int` the alias is read by looking ahead, and ListExpression then skips
      // its two tokens.
      const std::optional<Token> alias =
          Peek(1).Is == Token::Kind::Name && Peek(2).IsSymbol("=") ? std::optional(Peek(1)) : std::nullopt;
      const Expr bracket = TRY(ListExpression(alias ? 2 : 0));
      // Only the colon tells a pattern from a list that stands here as a value.
      if (!Peek().IsSymbol(":")) {
        decl.Value = bracket;
        return decl;
      }
      return PatternDeclaration(bracket, alias ? alias->Text : "");
    }
    if (Peek().IsSymbol("...")) {
      decl.Value = Make(Type::Ellipsis, Next());
      return decl;
    }
    decl.Value = Peek().IsName("for") || Peek().IsName("if") ? TRY(Comprehension()) : TRY(Expression());
    return decl;
  }

  Result<Decl> FieldDeclaration() {
    const Token name = Next();
    const Label label = LabelOf(name);
    Decl decl{
        .Is = Decl::Form::Field, .Kind = label.Kind, .IsQuoted = name.Is == Token::Kind::String, .Name = label.Name};
    if (TakeSymbol("?")) {
      decl.Is = Decl::Form::Optional;
    }
    TRY(Expect(":"));
    decl.Value = TRY(FieldValue());
    return decl;
  }

  Result<Decl> PatternDeclaration(const Expr& bracket, std::string_view alias) {
    // `[string]: int` was parsed as a list of one item. `[]`, `[a, b]` and `[...]` can't serve as
    // a pattern.
    if (bracket.Count != 1 || bracket.Items()[0].Type == Type::Ellipsis) {
      return SyntaxError(source, bracket.Place, "expected one pattern for labels");
    }
    TRY(Expect(":"));
    const Expr value = TRY(FieldValue());
    // Label pattern first, value second: Resolver::VisitStruct and Prepared::AddFields read them
    // by index.
    const Expr rule[] = {bracket.Items()[0], value};
    return Decl{.Is = Decl::Form::Pattern, .Name = alias, .Value = WithItems(bracket, rule)};
  }

  /// `a: b: 1` is short for `a: {b: 1}`.
  Result<Expr> FieldValue() {
    const Token first = Peek();
    if (AtField()) {
      return StructOf(first, TRY(FieldDeclaration()));
    }
    if (first.IsSymbol("[")) {
      // Whether `[` opens a pattern or a list shows only behind its end. For a list the position
      // goes back, because it may just begin a longer expression such as `[1, 2] & x`.
      const size_t begin = at;
      const Expr bracket = TRY(ListExpression());
      if (Peek().IsSymbol(":")) {
        return StructOf(first, TRY(PatternDeclaration(bracket, "")));
      }
      at = begin;
    }
    return Expression();
  }

  Expr StructOf(const Token& token, const Decl& only) {
    Expr body = Make(Type::Struct, token);
    body.Fields = source.Memory.New<Decl>(only);
    body.Count = 1;
    return body;
  }

  // A For holds range, rest, key and value in this order, and an If holds condition and rest.
  // Resolver relies on the places in a For to know which items are names.
  Result<Expr> Comprehension() {
    const Token clause = Next();
    if (clause.Text == "if") {
      const Expr condition = TRY(Expression());
      const Expr rest = TRY(ComprehensionRest());
      return Make(Type::If, clause, Op::None, {condition, rest});
    }
    Expr key = Text(Type::String, Token{});
    Expr value = Text(Type::String, Next());
    if (Peek().Is == Token::Kind::Comma) {
      ++at;
      // In `for k, v in m` the name read first was the key: k moves from value to key, and v takes
      // its place. With a single name, value keeps it.
      key = std::exchange(value, Text(Type::String, Next()));
    }
    if (!TakeName("in")) {
      return Unexpected(Peek(), "in");
    }
    const Expr range = TRY(Expression());
    const Expr rest = TRY(ComprehensionRest());
    return Make(Type::For, clause, Op::None, {range, rest, key, value});
  }

  // Clauses nest: `for x in a if x > 1 {b: x}` becomes a For whose rest is an If whose rest is the
  // struct. A line break between clauses gives a comma, which is skipped.
  Result<Expr> ComprehensionRest() {
    if (Peek().Is == Token::Kind::Comma) {
      ++at;
    }
    if (Peek().IsName("for") || Peek().IsName("if")) {
      return Comprehension();
    }
    const Token opening = Peek();
    TRY(Expect("{"));
    return StructUntil(opening, Token::Kind::Symbol, "}");
  }

  /// `skip` tokens behind the bracket are a label's alias.
  Result<Expr> ListExpression(size_t skip = 0) {
    const Token bracket = Next();
    at += skip;
    std::vector<Expr> items;
    while (!TakeSymbol("]")) {
      if (Peek().IsSymbol("...")) {
        Expr further = Make(Type::Ellipsis, Next());
        // `...` may stand alone or with a constraint, as in `[...int]`, which then becomes its
        // only item.
        if (Peek().Is != Token::Kind::Comma && !Peek().IsSymbol("]")) {
          const Expr constraint = TRY(Expression());
          further = WithItems(further, {&constraint, 1});
        }
        items.push_back(further);
      } else if (Peek().IsName("for") || Peek().IsName("if")) {
        items.push_back(TRY(Comprehension()));
      } else {
        items.push_back(TRY(Expression()));
      }
      // The loop tests for the bracket again after a comma, so `[1, 2,]` is allowed.
      if (!Peek().IsSymbol("]")) {
        TRY(ExpectComma());
      }
    }
    return WithItems(Make(Type::List, bracket), items);
  }

  // Takes operators that bind at least as tightly as `precedence`. The right side is read one
  // level higher, which groups equals to the left: in `1 - 2 - 3` the right side of the first
  // minus ends at 2, and the loop goes on with (1 - 2) on its left. In `1 + 2 * 3` the right side
  // is read at level 7 and takes the whole product.
  Result<Expr> Expression(int precedence = 1) {
    Expr left = TRY(UnaryExpression());
    while (true) {
      const Token token = Peek();
      const BinaryOperator* found = FindOperator(token);
      if (found == nullptr || found->Precedence < precedence) {
        return left;
      }
      ++at;
      Expr right = TRY(Expression(found->Precedence + 1));
      if (found->Op == Op::Matches) {
        // Changes the node, so it has to run before Make copies it.
        TRY(Compile(right));
      }
      left = Make(found->Type, token, found->Op, {left, right});
    }
  }

  // Prefixes bind tighter than binary operators, so `>=0 & <=9` is an And of two Bounds. The
  // operand is unary again: `>-1` is a Bound on a negated 1. Operators that can't be a prefix,
  // such as `/`, end in the default case.
  Result<Expr> UnaryExpression() {
    const Token token = Peek();
    const BinaryOperator* found = FindOperator(token);
    if (found == nullptr) {
      return PrimaryExpression();
    }
    ++at;
    Expr operand = TRY(UnaryExpression());
    switch (found->Op) {
      case Op::Multiply:
        return Make(Type::Marked, token, Op::None, {operand});
      case Op::Add:
      case Op::Subtract:
        return Make(Type::Unary, token, found->Op, {operand});
      case Op::Matches:
        TRY(Compile(operand));
        break;
      case Op::Unequal:
      case Op::Less:
      case Op::LessEqual:
      case Op::Greater:
      case Op::GreaterEqual:
        break;
      default:
        return Unexpected(token, "a value");
    }
    return Make(Type::Bound, token, found->Op, {operand});
  }

  // Compiling here reports a bad regular expression with its place while parsing. Only a plain
  // string will do: `"a" + "b"` is a Binary by now and refused.
  Result<> Compile(Expr& pattern) {
    if (pattern.Type != Type::String) {
      return SyntaxError(source, pattern.Place, "expected a regular expression in quotes");
    }
    source.Patterns.push_back(
        TRY_OR(regex::Regex::Compile(pattern.Text()), SyntaxError(source, pattern.Place, error.Text())));
    pattern.Type = Type::Pattern;
    // Points into the list, whose elements must stay where they are when later patterns are added.
    pattern.Regex = &source.Patterns.back();
    return {};
  }

  // Each suffix wraps what came before it, so `a.b[0]` is an Index on a Selector on a. A line's
  // end behind a value gives a comma, so a bracket on the next line isn't taken for an index.
  Result<Expr> PrimaryExpression() {
    Expr expr = TRY(Operand());
    while (true) {
      const Token token = Peek();
      if (TakeSymbol(".")) {
        const Token name = Next();
        if (name.Is != Token::Kind::Name && name.Is != Token::Kind::String) {
          return Unexpected(name, "a label");
        }
        // The label carries its Kind along, which keeps `.#D` apart from `."#D"`.
        expr = Make(Type::Selector, token, Op::None, {expr, Text(Type::String, name)});
      } else if (TakeSymbol("[")) {
        const Expr index = TRY(Expression());
        expr = Make(Type::Index, token, Op::None, {expr, index});
        TRY(Expect("]"));
      } else if (TakeSymbol("(")) {
        expr = TRY(Call(expr));
      } else {
        return expr;
      }
    }
  }

  // Accepts built-in functions only, with exactly one argument. The function's name isn't among
  // the items of the call, so Resolver never looks for a field called `len`.
  Result<Expr> Call(const Expr& function) {
    const auto isName = [](const Expr& expr, std::string_view name) {
      return expr.Type == Type::Reference && expr.Text() == name;
    };
    Expr call = function;
    call.Type = Type::Call;
    if (isName(function, "len")) {
      call.Op = Op::Len;
    } else if (isName(function, "or")) {
      call.Op = Op::OneOf;
    } else if (function.Type == Type::Selector && !strings.empty() && isName(function.Items()[0], strings) &&
               function.Items()[1].Text() == "MinRunes") {
      // Goes by the local name that Import kept: after `import s "strings"` this is `s.MinRunes`.
      call.Op = Op::MinRunes;
    } else {
      return SyntaxError(source, function.Place, "unknown function");
    }
    const Expr argument = TRY(Expression());
    TRY(Expect(")"));
    return WithItems(call, {&argument, 1});
  }

  Result<Expr> Operand() {
    const Token token = Next();
    switch (token.Is) {
      case Token::Kind::Integer:
        return Text(Type::Integer, token);
      case Token::Kind::Float:
        return Text(Type::Float, token);
      case Token::Kind::String:
        return Text(Type::String, token);
      case Token::Kind::Name:
        return Named(token);
      default:
        break;
    }
    if (token.IsSymbol("{")) {
      return StructUntil(token, Token::Kind::Symbol, "}");
    }
    if (token.IsSymbol("[")) {
      // ListExpression takes the bracket itself.
      --at;
      return ListExpression();
    }
    if (token.IsSymbol("(")) {
      const Expr inner = TRY(Expression());
      TRY(Expect(")"));
      // Marks in parentheses count only where none outside does, so the alternatives must not run together.
      return HasMarks(inner) ? Make(Type::And, token, Op::None, {inner}) : inner;
    }
    if (token.IsSymbol("_|_")) {
      return Make(Type::Bottom, token);
    }
    return Unexpected(token, "a value");
  }

  // Names of basic types such as `int` become a Reference as well. Resolver tries those last, so a
  // field of that name hides the type.
  Expr Named(const Token& token) const {
    if (token.Text == "_") {
      return Make(Type::Top, token);
    }
    if (token.Text == "null") {
      return Make(Type::Null, token);
    }
    if (token.Text == "true" || token.Text == "false") {
      Expr value = Make(Type::Bool, token);
      value.Flag = token.Text == "true" ? 1 : 0;
      return value;
    }
    return Text(Type::Reference, token);
  }

  Source& source;
  std::vector<Token> tokens;
  size_t at = 0;
  std::string_view strings;
};

/// Walks the scopes as evaluation will nest them.
class Resolver {
 public:
  Resolver(const Source& source, const ParsedFile& file, std::span<const ParsedFile> package)
      : source(source), package(package) {
    // Has to be the first scope: Find counts on the file's own struct being level 1. As the
    // outermost scope it is searched last, so a field hides an import of the same name.
    Scope& imports = scopes.emplace_back();
    for (const ParsedFile::Import& import : file.Imports) {
      imports.Slots.push_back(import.Name);
    }
  }

  Result<> Visit(Expr& expr) {
    switch (expr.Type) {
      case Type::Struct:
        return VisitStruct(expr);
      case Type::Reference:
        return Find(expr);
      case Type::For: {
        TRY(Visit(expr.Items()[0]));
        // Opened only after the range was visited, which therefore can't see the loop's names.
        // Slot 0 is the key and slot 1 the value.
        scopes.push_back({.Slots = {expr.Items()[2].Text(), expr.Items()[3].Text()}});
        TRY(Visit(expr.Items()[1]));
        scopes.pop_back();
        return {};
      }
      case Type::List:
      case Type::Selector:
      case Type::Index:
      case Type::Call:
      case Type::Unary:
      case Type::Binary:
      case Type::And:
      case Type::Or:
      case Type::Marked:
      case Type::Bound:
      case Type::Ellipsis:
      case Type::If:
        // None of these opens a scope, so their items are visited in the present one.
        for (Expr& item : expr.Items()) {
          TRY(Visit(item));
        }
        return {};
      default:
        return {};
    }
  }

 private:
  // Holds either the fields of a struct or numbered names: imports, loop variables or the alias of
  // a pattern.
  struct Scope {
    std::span<const Decl> Fields;
    std::vector<std::string_view> Slots;
  };

  Result<> VisitStruct(Expr& body) {
    // Pushed for an empty struct too, since Up counts each struct on the way.
    scopes.push_back({.Fields = body.Decls()});
    for (Decl& decl : body.Decls()) {
      if (decl.Is != Decl::Form::Pattern) {
        TRY(Visit(decl.Value));
        continue;
      }
      // The label's pattern can't see the alias, only the value can. A pattern without an alias
      // adds no scope and so doesn't count in Up.
      TRY(Visit(decl.Value.Items()[0]));
      if (!decl.Name.empty()) {
        scopes.push_back({.Slots = {decl.Name}});
      }
      TRY(Visit(decl.Value.Items()[1]));
      if (!decl.Name.empty()) {
        scopes.pop_back();
      }
    }
    scopes.pop_back();
    return {};
  }

  // A quoted label can't be referred to by name: `"a": 1` doesn't declare `a`. The comparison
  // leans on the enum's order, in which Optional must be the last form that counts.
  static bool Declares(std::span<const Decl> decls, std::string_view name) {
    return std::ranges::any_of(decls, [&](const Decl& decl) {
      return decl.Is <= Decl::Form::Optional && decl.Name == name && !decl.IsQuoted;
    });
  }

  // Goes from the innermost scope outwards, so inner names hide outer ones. For c in `a: {b: c}`,
  // next to a field `c: 1` of the file, the scopes are imports, file and the struct of a. The last
  // doesn't declare c, the file does, so Up is 1.
  Result<> Find(Expr& reference) const {
    const std::string_view name = reference.Text();
    for (size_t up = 0; up < scopes.size(); ++up) {
      const size_t level = scopes.size() - 1 - up;
      const Scope& scope = scopes[level];
      reference.Up = static_cast<uint32_t>(up);
      // Set anew at each level, so that a hit among fields carries no slot.
      reference.Flag = Expr::NoSlot;
      if (const auto slot = std::ranges::find(scope.Slots, name); slot != scope.Slots.end()) {
        reference.Flag = static_cast<uint8_t>(slot - scope.Slots.begin());
        return {};
      }
      const bool isPackage = level == 1;
      if (Declares(scope.Fields, name) || (isPackage && std::ranges::any_of(package, [&](const ParsedFile& file) {
                                             return Declares(file.Body.Decls(), name);
                                           }))) {
        return {};
      }
    }
    const std::span<const BasicType> basics = BasicTypes();
    if (const auto found = std::ranges::find(basics, name, &BasicType::Name); found != basics.end()) {
      reference.Type = Type::Basic;
      // Up has a second meaning here, the index into BasicTypes, and IsRequirement in prepared.cpp
      // reads it that way.
      reference.Up = static_cast<uint32_t>(found - basics.begin());
      return {};
    }
    return SyntaxError(source, reference.Place, text::Format("reference %q not found", name));
  }

  const Source& source;
  std::span<const ParsedFile> package;
  std::vector<Scope> scopes;
};

}  // namespace

// The result holds views and pointers into the source, which must outlive it.
Result<ParsedFile> Parse(Source& source) {
  return Parser(source, TRY(Tokenize(source))).File();
}

// Writes into the nodes in place. The bodies of all files in `package` must be parsed by now, as
// their fields are searched too.
Result<> Resolve(Source& source, ParsedFile& file, std::span<const ParsedFile> package) {
  return Resolver(source, file, package).Visit(file.Body);
}

Result<std::vector<Label>> ParsePath(Source& source) {
  return Parser(source, TRY(Tokenize(source))).Path();
}

}  // namespace lumeris::cue
