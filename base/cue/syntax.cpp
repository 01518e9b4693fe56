/*
 * Prints expressions, describes the basic types, supplies memory blocks to the arena, finds lines
 * and columns in a source, and converts and compares scalars. To print, TextOf runs a Printer,
 * whose Put calls itself for subexpressions and appends to one string. Positions are worked out
 * late: the first request scans the whole text once, and later ones only search the tables made
 * then. A place is a byte offset in a schema, but the running number of a value in a document.
 */
#include "base/cue/syntax.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "base/json/writer.h"
#include "base/os/memory.h"
#include "base/text/ascii.h"
#include "base/text/format.h"
#include "base/text/quote.h"

namespace lumeris::cue {
namespace {

// Both limits belong to the type. An infinite one, as the upper limit of uint, leaves that side
// open.
constexpr BasicType Sized(std::string_view name, long double least, long double greatest) {
  return {.Name = name, .Kind = Kind::Int, .Bounded = true, .Least = least, .Greatest = greatest};
}

// A Basic expression holds an index into this table in Up, so whatever sets Up must agree with the
// order here.
constexpr BasicType Basics[] = {
    {"string", Kind::String},
    {"bool", Kind::Bool},
    {"int", Kind::Int},
    {"float", Kind::Float},
    {"number", Kind::Number},
    Sized("uint", 0, HUGE_VALL),
    Sized("uint8", 0, UINT8_MAX),
    Sized("uint16", 0, UINT16_MAX),
    Sized("uint32", 0, UINT32_MAX),
    Sized("uint64", 0, UINT64_MAX),
    Sized("int8", INT8_MIN, INT8_MAX),
    Sized("int16", INT16_MIN, INT16_MAX),
    Sized("int32", INT32_MIN, INT32_MAX),
    Sized("int64", INT64_MIN, INT64_MAX),
};

std::string_view SymbolOf(Op op) {
  switch (op) {
    case Op::Add:
      return "+";
    case Op::Subtract:
      return "-";
    case Op::Multiply:
      return "*";
    case Op::Divide:
      return "/";
    case Op::Equal:
      return "==";
    case Op::Unequal:
      return "!=";
    case Op::Less:
      return "<";
    case Op::LessEqual:
      return "<=";
    case Op::Greater:
      return ">";
    case Op::GreaterEqual:
      return ">=";
    case Op::Matches:
      return "=~";
    case Op::Both:
      return "&&";
    case Op::Either:
      return "||";
    case Op::Len:
      return "len";
    case Op::OneOf:
      return "or";
    case Op::MinRunes:
      return "strings.MinRunes";
    case Op::None:
      break;
  }
  return "";
}

// The output is for reading and can't be parsed back: loops, conditions and the structs of schemas
// shrink to {...}, and a Marked expression prints without its mark.
class Printer {
 public:
  void Put(const Expr& expr) {
    switch (expr.Type) {
      case Type::Null:
        out += "null";
        return;
      case Type::Bool:
        out += expr.Flag != 0 ? "true" : "false";
        return;
      case Type::Integer:
      case Type::Float:
      case Type::Reference:
        out += expr.Text();
        return;
      case Type::String:
        out += json::Quote(expr.Text(), json::Escaping::Plain);
        return;
      case Type::Struct:
        PutStruct(expr);
        return;
      case Type::List:
        out += '[';
        PutJoined(expr.Items(), ", ");
        out += ']';
        return;
      case Type::Bottom:
        out += "_|_";
        return;
      case Type::Top:
        out += '_';
        return;
      case Type::Basic:
        out += Basics[expr.Up].Name;
        return;
      case Type::Selector:
        Put(expr.Items()[0]);
        out += '.';
        out += expr.Items()[1].Text();
        return;
      case Type::Index:
        Put(expr.Items()[0]);
        out += '[';
        Put(expr.Items()[1]);
        out += ']';
        return;
      case Type::Call:
        out += SymbolOf(expr.Op);
        out += '(';
        PutJoined(expr.Items(), ", ");
        out += ')';
        return;
      case Type::Unary:
      case Type::Bound:
        out += SymbolOf(expr.Op);
        Put(expr.Items()[0]);
        return;
      case Type::Binary:
        PutJoined(expr.Items(), " " + std::string(SymbolOf(expr.Op)) + " ");
        return;
      case Type::And:
        PutJoined(expr.Items(), " & ");
        return;
      case Type::Or:
        PutJoined(expr.Items(), " | ");
        return;
      case Type::Marked:
        Put(expr.Items()[0]);
        return;
      case Type::Pattern:
        out += text::Quote(expr.Regex->Pattern());
        return;
      case Type::Ellipsis:
        out += "...";
        PutJoined(expr.Items(), "");
        return;
      case Type::For:
      case Type::If:
      case Type::Given:
        out += "{...}";
        return;
    }
  }

  // Moves the text out, so it must be the last call.
  std::string Take() { return std::move(out); }

 private:
  void PutJoined(std::span<const Expr> items, std::string_view separator) {
    for (const Expr& item : items) {
      // The first item is told by its address. Whether the output is empty would say nothing, as
      // it may already hold the text around the list.
      out += &item == items.data() ? "" : separator;
      Put(item);
    }
  }

  void PutStruct(const Expr& body) {
    // Only data is written out in full. The struct must have a source, which is read here without
    // a test for null.
    if (!body.Source->IsDocument()) {
      out += "{...}";
      return;
    }
    out += '{';
    for (const Decl& decl : body.Decls()) {
      out += &decl == body.Fields ? "" : ", ";
      out += json::Quote(decl.Name, json::Escaping::Plain);
      out += ": ";
      Put(decl.Value);
    }
    out += '}';
  }

  std::string out;
};

}  // namespace

std::span<const BasicType> BasicTypes() {
  return Basics;
}

void Arena::Grow(size_t size) {
  static constexpr size_t HugeBlock = size_t{8} << 20U;
  // A request larger than the planned block gets a block of its own size, and growth goes on from
  // there. With 1000 planned, a request for 100 gets 1000 and plans 1500; one for 5000 gets 5000
  // and plans 7500.
  left = std::max(size, next);
  next = left + left / 2;  // Not doubled: schemas are kept, and the unused rest of their blocks with them.
  // Blocks of 8 MiB or more come from the system's own call instead of malloc. Earlier blocks stay
  // in the list, which keeps what was placed in them alive.
  blocks.push_back(left < HugeBlock ? std::shared_ptr<void>(std::malloc(left), std::free) : os::NewMemoryToFill(left));
  free = static_cast<char*>(blocks.back().get());
  if (free == nullptr) {
    throw std::bad_alloc();
  }
}

Source::Source(std::string_view file, std::string_view text, Form form) : file(file), form(form) {
  // Reserving first means that the assignment finds its room ready and needn't allocate.
  os::ReserveToFill(Text, text.size());
  Text = text;
}

Position Source::PositionOf(uint32_t place) const {
  // The tables are filled within a const method, perhaps by several threads at once; call_once
  // lets one fill them while the others wait.
  std::call_once(located, [this] { Locate(); });
  return PositionAt(IsDocument() ? offsets[place].Value : place);
}

Position Source::KeyPositionOf(uint32_t place) const {
  std::call_once(located, [this] { Locate(); });
  return PositionAt(IsDocument() ? offsets[place].Key : place);
}

Position Source::PositionAt(size_t offset) const {
  const auto next = std::ranges::upper_bound(lines, offset);
  return {.File = file, .Line = static_cast<size_t>(next - lines.begin()), .Column = 1 + offset - *std::prev(next)};
}

void Source::Locate() const {
  lines.push_back(0);
  // A line starts behind each newline, so a newline at the very end opens one more, empty line.
  for (size_t end = Text.find('\n'); end != std::string::npos; end = Text.find('\n', end + 1)) {
    lines.push_back(end + 1);
  }
  if (IsDocument()) {
    LocateValues();
  }
}

/// The text is known to be valid JSON.
void Source::LocateValues() const {
  // Values are noted in the order in which they begin, a container before its contents, and places
  // must be numbered the same way. Elements of a list get the last key read: {"a":[1,2]} yields
  // values at 0, 5, 6 and 8, with keys at 0, 1, 1 and 1.
  size_t key = 0;
  for (size_t at = Text.find_first_not_of(" \t\r\n"); at < Text.size();) {
    const size_t begin = at;
    const char byte = Text[at];
    if (byte == '"') {
      for (++at; Text[at] != '"'; ++at) {
        // Skips the character after a backslash, so that an escaped quote doesn't end the string.
        at += Text[at] == '\\' ? 1 : 0;
      }
      at = Text.find_first_not_of(" \t\r\n", at + 1);
      // Only the colon tells a key from a string value, so the decision must wait until the whole
      // string has been passed.
      if (at != std::string::npos && Text[at] == ':') {
        key = begin;
      } else {
        offsets.push_back({.Key = key, .Value = begin});
      }
    } else if (byte == '{' || byte == '[') {
      offsets.push_back({.Key = key, .Value = begin});
      ++at;
    } else if (std::string_view("]},:").find(byte) != std::string_view::npos) {
      ++at;
    } else {
      offsets.push_back({.Key = key, .Value = begin});
      // Numbers, true, false and null run up to the next delimiter. If the text ends first, the
      // result is npos, which also ends the outer loop.
      at = Text.find_first_of("]},: \t\r\n", at);
    }
    at = at == std::string::npos ? at : Text.find_first_not_of(" \t\r\n", at);
  }
}

long double NumberOf(const Expr& number) {
  const std::string_view text = number.Text();
  static constexpr size_t DigitsOf64Bits = 18;
  // Eighteen digits always fit into int64_t, while nineteen may not. Anything with a sign, point
  // or exponent takes the slower way below.
  if (text.size() <= DigitsOf64Bits && std::ranges::all_of(text, text::IsAsciiDigit)) {
    int64_t value = 0;
    for (const char digit : text) {
      value = value * 10 + (digit - '0');
    }
    return static_cast<long double>(value);
  }
  // The copy is needed because strtold wants a terminating null, which a view doesn't promise.
  return std::strtold(std::string(text).c_str(), nullptr);
}

bool SameScalar(const Expr& left, const Expr& right) {
  // An integer never equals a float, so 1 and 1.0 differ, while 1.0 and 1.00 are the same by
  // value.
  if (left.Type != right.Type) {
    return false;
  }
  switch (left.Type) {
    case Type::Bool:
      return left.Flag == right.Flag;
    case Type::Integer:
    case Type::Float:
      return left.Text() == right.Text() || NumberOf(left) == NumberOf(right);
    case Type::String:
      return left.Text() == right.Text();
    default:
      // Right for null, which has one value. Structs and lists would also end here, equal without
      // a look at their contents, so pass scalars only.
      return true;
  }
}

Kind KindOf(Type type) {
  switch (type) {
    case Type::Null:
      return Kind::Null;
    case Type::Bool:
      return Kind::Bool;
    case Type::Integer:
      return Kind::Int;
    case Type::Float:
      return Kind::Float;
    case Type::String:
      return Kind::String;
    case Type::Struct:
      return Kind::Struct;
    case Type::List:
      return Kind::List;
    default:
      // For the rest, such as references, calls and bounds, the type alone doesn't narrow the
      // kind.
      return Kind::Top;
  }
}

std::string TextOf(const Expr& expr) {
  Printer printer;
  printer.Put(expr);
  return printer.Take();
}

std::string KindText(Kind kind) {
  if (kind == Kind::Top) {
    return "_";
  }
  static constexpr std::pair<Kind, std::string_view> Names[] = {
      {Kind::Null, "null"},   {Kind::Bool, "bool"},     {Kind::Number, "number"}, {Kind::Int, "int"},
      {Kind::Float, "float"}, {Kind::String, "string"}, {Kind::Struct, "struct"}, {Kind::List, "list"},
  };
  std::string names;
  size_t count = 0;
  for (const auto& [part, name] : Names) {
    // When both int and float are present, number stands for them and the two are left out: int,
    // float and string together give (number|string), but int and string give (int|string).
    const bool isWholeNumber = (kind & Kind::Number) == Kind::Number && part != Kind::Number;
    if ((kind & part) == part && !(isWholeNumber && (part & Kind::Number) != Kind::Bottom)) {
      names += count++ == 0 ? "" : "|";
      names += name;
    }
  }
  if (count == 0) {
    return "_|_";
  }
  return count == 1 ? names : "(" + names + ")";
}

std::string Position::String() const {
  return text::Format("%s:%d:%d", File, Line, Column);
}

}  // namespace lumeris::cue
