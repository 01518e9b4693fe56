#include "base/text/format.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "base/errors/error.h"
#include "base/records/print.h"
#include "base/text/numbers.h"
#include "base/text/quote.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::text {
namespace {

using Kind = Arg::Kind;

/// Users write formats in templates, so a width or a precision must not be able to ask for any amount of memory.
constexpr size_t MaxWidth = 10'000;

/// One "%...", such as "%-08.3f".
struct Directive {
  bool LeftAligned = false;
  bool Plus = false;
  bool Alternate = false;
  bool Blank = false;
  bool Zeros = false;
  size_t Width = 0;
  std::optional<size_t> Precision;
  /// Zero when the format ends before it.
  char32_t Verb = 0;
};

bool ApplyFlag(char flag, Directive& directive) {
  switch (flag) {
    case '-':
      return directive.LeftAligned = true;
    case '+':
      return directive.Plus = true;
    case '#':
      return directive.Alternate = true;
    case ' ':
      return directive.Blank = true;
    case '0':
      return directive.Zeros = true;
    default:
      return false;
  }
}

size_t ConsumeNumber(std::string_view& format) {
  size_t number = 0;
  for (; !format.empty() && IsAsciiDigit(format.front()); format.remove_prefix(1)) {
    number = std::min(number * 10 + static_cast<size_t>(format.front() - '0'), MaxWidth);
  }
  return number;
}

/// The bare "%s", "%d" and "%v" of a text or an integer, which nearly all directives are. False for any other.
bool AppendPlainly(std::string& out, char verb, const Arg& value) {
  if (value.GetKind() == Kind::Text && (verb == 's' || verb == 'v')) {
    out += value.AsText();
    return true;
  }
  if (value.GetKind() == Kind::Int && (verb == 'd' || verb == 'v')) {
    AppendInt(out, value.AsInt());
    return true;
  }
  return false;
}

/// Reads what follows a "%".
Directive ConsumeDirective(std::string_view& format) {
  Directive directive;
  while (!format.empty() && ApplyFlag(format.front(), directive)) {
    format.remove_prefix(1);
  }
  directive.Width = ConsumeNumber(format);
  if (ConsumePrefix(format, ".")) {
    directive.Precision = ConsumeNumber(format);
  }
  if (!format.empty()) {
    const DecodedRune verb = DecodeRune(format);
    directive.Verb = verb.Rune;
    format.remove_prefix(verb.Size);
  }
  if (directive.Verb == 'v') {
    directive.Plus = false;  // "%+v" asks for detail, not for a sign.
  }
  return directive;
}

std::string_view TypeName(const Arg& value) {
  switch (value.GetKind()) {
    case Kind::Bool:
      return "bool";
    case Kind::Int:
      return "int";
    case Kind::Uint:
      return "uint";
    case Kind::Float32:
      return "float32";
    case Kind::Float64:
      return "float64";
    case Kind::Text:
      return "string";
    case Kind::Duration:
      return "Duration";
    case Kind::Error:
    case Kind::Named:
      return "error";
    case Kind::Printable:
    case Kind::Described:
      return "object";
    case Kind::List:
      return "list";
    case Kind::Map:
      return "map";
    case Kind::Nothing:
      break;
  }
  return "<nil>";
}

/// For the marks of misuse: "string=abc".
std::string TypeAndValue(const Arg& value) {
  return value.GetKind() == Kind::Nothing ? "<nil>" : Concat(TypeName(value), "=", ToString(value));
}

/// The order of map keys: numbers by value, everything else by its text.
bool KeyBefore(const Arg& left, const Arg& right) {
  if (left.GetKind() == Kind::Int && right.GetKind() == Kind::Int) {
    return left.AsInt() < right.AsInt();
  }
  if (left.GetKind() == Kind::Uint && right.GetKind() == Kind::Uint) {
    return left.AsUint() < right.AsUint();
  }
  return ToString(left) < ToString(right);
}

/// Appends values as one directive says. Each `Print...` returns false, having written nothing, when the verb does not
/// suit its kind of value.
class Printer {
 public:
  Printer(std::string& out, const Directive& directive) : out(out), directive(directive) {}

  void Print(const Arg& value) {
    if (directive.Verb == 'T') {
      AppendPadded(TypeName(value));
    } else if (!PrintByKind(value)) {
      out += Concat("%!", EncodeRune(directive.Verb), "(", TypeAndValue(value), ")");
    }
  }

 private:
  bool PrintByKind(const Arg& value) {
    switch (value.GetKind()) {
      case Kind::Nothing:
        return PrintWord("<nil>", 'w');
      case Kind::Bool:
        return PrintWord(FormatBool(value.AsBool()), 't');
      case Kind::Int:
        return PrintSigned(value.AsInt());
      case Kind::Uint:
        return PrintInteger(value.AsUint(), false);
      case Kind::Float32:
        return PrintReal(static_cast<float>(value.AsFloat()));
      case Kind::Float64:
        return PrintReal(value.AsFloat());
      case Kind::Text:
        return PrintText(value.AsText());
      case Kind::Duration:
        return directive.Verb == 'd' ? PrintSigned(value.AsDuration().count())
                                     : PrintText(FormatDuration(value.AsDuration()));
      case Kind::Error:
        return PrintError(value.AsError().Text());
      case Kind::Named:
        return PrintError(value.AsNamed().Text);
      case Kind::Printable:
        return PrintText(value.Print());
      case Kind::Described:
        return PrintText(records::Print({value.DescribedType(), value.DescribedValue()}));
      case Kind::List:
        PrintList(value);
        return true;
      case Kind::Map:
        PrintMap(value);
        return true;
    }
    return false;
  }

  bool PrintWord(std::string_view word, char32_t ownVerb) {
    if (directive.Verb != 'v' && directive.Verb != ownVerb) {
      return false;
    }
    AppendPadded(word);
    return true;
  }

  bool PrintError(std::string_view message) { return PrintText(message) || PrintWord(message, 'w'); }

  bool PrintText(std::string_view text) {
    if (directive.Precision) {
      text = FirstRunes(text, *directive.Precision);
    }
    switch (directive.Verb == 'v' && directive.Alternate ? U'q' : directive.Verb) {
      case 'v':
      case 's':
        AppendPadded(text);
        return true;
      case 'q':
        AppendPadded(directive.Plus ? QuoteToAscii(text) : Quote(text));
        return true;
      case 'x':
      case 'X':
        AppendPadded(HexOfBytes(text));
        return true;
      default:
        return false;
    }
  }

  std::string HexOfBytes(std::string_view bytes) const {
    const auto digit = directive.Verb == 'X' ? UpperHexDigit : LowerHexDigit;
    std::string hex(bytes.empty() ? "" : BasePrefix());
    for (const char byte : bytes) {
      const auto value = static_cast<unsigned char>(byte);
      hex += digit(value >> 4U);
      hex += digit(value);
    }
    return hex;
  }

  bool PrintSigned(int64_t value) {
    const auto bits = static_cast<uint64_t>(value);
    return PrintInteger(value < 0 ? 0 - bits : bits, value < 0);
  }

  bool PrintInteger(uint64_t magnitude, bool negative) {
    const char32_t rune = negative || magnitude > MaxRune ? ReplacementRune : static_cast<char32_t>(magnitude);
    switch (directive.Verb) {
      case 'v':
      case 'd':
        AppendDigits(FormatUint(magnitude), negative);
        return true;
      case 'b':
        AppendDigits(FormatUint(magnitude, 2), negative);
        return true;
      case 'o':
        AppendDigits(FormatUint(magnitude, 8), negative);
        return true;
      case 'x':
        AppendDigits(FormatUint(magnitude, 16), negative);
        return true;
      case 'X':
        AppendDigits(AsciiUpper(FormatUint(magnitude, 16)), negative);
        return true;
      case 'c':
        AppendPadded(EncodeRune(rune));
        return true;
      case 'q':
        AppendPadded(QuoteRune(rune));
        return true;
      default:
        return false;
    }
  }

  void AppendDigits(std::string digits, bool negative) {
    if (directive.Precision > digits.size()) {
      digits.insert(0, *directive.Precision - digits.size(), '0');
    }
    AppendAligned(Concat(Sign(negative), BasePrefix()), digits, !directive.Precision);
  }

  template <class Float>
  bool PrintReal(Float value) {
    const std::optional<std::string> text = RealText(value);
    if (!text) {
      return false;
    }
    if (std::isfinite(value)) {
      AppendAligned(Sign(std::signbit(value)), TrimPrefix(*text, "-"), true);
    } else {
      AppendAligned("", *text, false);
    }
    return true;
  }

  template <class Float>
  std::optional<std::string> RealText(Float value) const {
    const auto precision = static_cast<int>(directive.Precision.value_or(6));
    switch (directive.Verb) {
      case 'f':
      case 'F':
        return FormatFixed(value, precision);
      case 'e':
      case 'E':
        return InVerbCase(FormatScientific(value, precision));
      case 'v':
      case 'g':
      case 'G':
        return InVerbCase(directive.Precision ? FormatSignificant(value, precision)
                                              : FormatFloat(value, FloatLayout::General));
      default:
        return std::nullopt;
    }
  }

  std::string InVerbCase(std::string number) const {
    if (directive.Verb == 'E' || directive.Verb == 'G') {
      std::replace(number.begin(), number.end(), 'e', 'E');
    }
    return number;
  }

  void PrintList(const Arg& list) {
    out += '[';
    std::string_view separator;
    ForEach(list, [&](const Arg& /*key*/, const Arg& element) {
      out += std::exchange(separator, " ");
      Print(element);
    });
    out += ']';
  }

  void PrintMap(const Arg& map) {
    std::vector<std::pair<Arg, Arg>> entries;
    ForEach(map, [&](const Arg& key, const Arg& element) { entries.emplace_back(key, element); });
    std::sort(entries.begin(), entries.end(),
              [](const auto& left, const auto& right) { return KeyBefore(left.first, right.first); });
    out += "map[";
    std::string_view separator;
    for (const auto& [key, element] : entries) {
      out += std::exchange(separator, " ");
      Print(key);
      out += ':';
      Print(element);
    }
    out += ']';
  }

  template <class Visit>
  static void ForEach(const Arg& container, Visit visit) {
    container.ForEach(
        &visit, [](void* state, const Arg& key, const Arg& element) { (*static_cast<Visit*>(state))(key, element); });
  }

  std::string_view Sign(bool negative) const {
    if (negative) {
      return "-";
    }
    if (directive.Plus) {
      return "+";
    }
    return directive.Blank ? " " : "";
  }

  std::string_view BasePrefix() const {
    switch (directive.Alternate ? directive.Verb : U'd') {
      case 'b':
        return "0b";
      case 'o':
        return "0";
      case 'x':
        return "0x";
      case 'X':
        return "0X";
      default:
        return "";
    }
  }

  void AppendPadded(std::string_view text) { AppendAligned("", text, true); }

  /// Spaces go around both parts, zeros between them.
  void AppendAligned(std::string_view prefix, std::string_view body, bool mayTakeZeros) {
    const size_t length = directive.Width == 0 ? 0 : prefix.size() + RuneCount(body);
    const size_t missing = directive.Width - std::min(length, directive.Width);
    const bool zeros = directive.Zeros && mayTakeZeros && !directive.LeftAligned;
    out.append(zeros || directive.LeftAligned ? 0 : missing, ' ');
    out += prefix;
    out.append(zeros ? missing : 0, '0');
    out += body;
    out.append(directive.LeftAligned ? missing : 0, ' ');
  }

  std::string& out;
  const Directive& directive;
};

}  // namespace

void AppendFormatted(std::string& out, std::string_view format, std::span<const Arg> args) {
  while (true) {
    const size_t mark = format.find('%');
    out += format.substr(0, mark);
    if (mark == std::string_view::npos) {
      break;
    }
    format.remove_prefix(mark + 1);
    if (!format.empty() && !args.empty() && AppendPlainly(out, format.front(), args.front())) {
      format.remove_prefix(1);
      args = args.subspan(1);
      continue;
    }
    const Directive directive = ConsumeDirective(format);
    if (directive.Verb == '%') {
      out += '%';
    } else if (directive.Verb == 0) {
      out += "%!(NOVERB)";
    } else if (args.empty()) {
      out += Concat("%!", EncodeRune(directive.Verb), "(MISSING)");
    } else {
      Printer(out, directive).Print(args.front());
      args = args.subspan(1);
    }
  }
  if (!args.empty()) {
    out += Concat("%!(EXTRA ", Join(args, ", ", TypeAndValue), ")");
  }
}

std::string FormatList(std::string_view format, std::span<const Arg> args) {
  std::string text;
  AppendFormatted(text, format, args);
  return text;
}

std::string ToString(const Arg& value) {
  static constexpr Directive Natural{.Verb = 'v'};
  std::string text;
  Printer(text, Natural).Print(value);
  return text;
}

}  // namespace lumeris::text
