/*
 * Turns values into text and charges the work to a `Budget`, whose refusal ends the call with an
 * error. `Printer` walks a value recursively and appends its scalars under one directive.
 * `Formatter` reads a format, resolves "*" and "[2]" itself and gives a plain directive to a new
 * `Printer` for the value it selects. JSON takes a separate path, through a writer whose sink
 * charges for the bytes. After an error the output may hold a part of the text.
 */
#include "base/tmpl/print.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/io/io.h"
#include "base/json/writer.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::tmpl {
namespace {

using Kind = Value::Kind;

/// The largest width or precision that is no error.
constexpr int64_t MaxPadding = 100'000;

/// One "%..." as `text::Format` knows it: without "*" and "[2]".
struct Directive {
  std::string Text = "%v";
  /// Its width and its precision, added up.
  size_t Padding = 0;

  // The verb is the last thing added to `Text`. Of a verb beyond ASCII this compares the final
  // byte, which matches no ASCII list.
  bool HasVerb(std::string_view verbs) const { return verbs.contains(Text.back()); }
};

/// Appends values as one directive says.
class Printer {
 public:
  Printer(std::string& out, Budget& budget, Directive directive = {})
      : out(out), budget(budget), directive(std::move(directive)) {}

  Result<> Print(const Value& value) {
    // Relies on the order of `Kind`: what comes after `Text` counts as composite here, functions
    // included.
    const bool composite = value.GetKind() > Kind::Text;
    if (composite && directive.HasVerb("T")) {
      // The type's name is itself text, so the verb becomes "s", while flags and width stay:
      // "%10T" pads the name.
      directive.Text.back() = 's';
      return Append(value.TypeName());
    }
    if (ShowsOwnText(value)) {
      const std::string own = value.OwnText();
      // Pays for building the string; `Append` charges again for what it writes.
      TRY(budget.ChargeBytes(own.size()));
      return Append(own);
    }
    // Under other verbs, such as "%v", bytes go on to the cases below.
    if (const auto* bytes = value.As<Bytes>(); bytes != nullptr && directive.HasVerb("sqxX")) {
      return Append(AsText(*bytes));
    }
    if (!composite || value.GetKind() == Kind::Function) {
      return Append(ScalarOf(value));
    }
    // A function that stores into a map can make it hold itself.
    TRY(CheckValueDepth(++depth));
    TRY(value.GetKind() == Kind::List  ? PrintList(value)
        : value.GetKind() == Kind::Map ? PrintMap(value)
                                       : PrintRecord(value));
    --depth;
    return {};
  }

 private:
  /// A duration or a JSON number is its own text under "%s" and a number under "%d". The text of a JSON list or object
  /// is that of any list or map.
  bool ShowsOwnText(const Value& value) const {
    if (!value.HasOwnText()) {
      return false;
    }
    // Scalars before `Text` in `Kind` show their own text under these three verbs. From `Text` on
    // the verb does not matter, only whether the value is JSON.
    return value.GetKind() < Kind::Text ? directive.HasVerb("vsq") : value.As<json::Value>() == nullptr;
  }

  text::Arg ScalarOf(const Value& value) const {
    switch (value.GetKind()) {
      case Kind::Bool:
        return value.Bool();
      case Kind::Int:
        // Converted so that an integer can be printed under a float verb: 3 under "%.2f" gives
        // "3.00".
        return directive.HasVerb("eEfFgG") ? text::Arg(value.Float()) : text::Arg(value.Int());
      case Kind::Uint:
        return directive.HasVerb("eEfFgG") ? text::Arg(value.Float()) : text::Arg(value.Uint());
      case Kind::Float:
        // Passed on as a float, because widening would bring in digits: 0.1f as a double is
        // 0.10000000149011612.
        return value.As<float>() != nullptr ? text::Arg(*value.As<float>()) : text::Arg(value.Float());
      case Kind::Text:
        return value.Text();
      case Kind::Function:
        return "<function>";
      default:
        return nullptr;
    }
  }

  Result<> Append(const text::Arg& scalar) {
    const size_t before = out.size();
    text::AppendFormatted(out, directive.Text, std::span(&scalar, 1));
    // A precision is work even where its digits are dropped again.
    return budget.ChargeBytes(std::max(out.size() - before, directive.Padding));
  }

  Result<> PrintElement(size_t index, Value element) {
    TRY(element.ChargeTo(budget));
    out += index > 0 ? " " : "";
    return Print(element);
  }

  Result<> PrintList(const Value& list) {
    out += '[';
    for (size_t i = 0, length = list.Length(); i < length; ++i) {
      TRY(PrintElement(i, list.At(i)));
    }
    out += ']';
    return {};
  }

  Result<> PrintRecord(const Value& record) {
    out += '{';
    for (size_t i = 0; i < record.FieldCount(); ++i) {
      TRY(PrintElement(i, record.FieldAt(i)));
    }
    out += '}';
    return {};
  }

  Result<> PrintMap(const Value& map) {
    // `Entries` is given the budget itself, so keys and elements go to `Print` without
    // `PrintElement`.
    const auto entries = TRY(map.Entries(budget));
    out += "map[";
    std::string_view separator;
    for (const auto& [key, element] : entries) {
      out += std::exchange(separator, " ");
      TRY(Print(key));
      out += ':';
      TRY(Print(element));
    }
    out += ']';
    return {};
  }

  std::string& out;
  Budget& budget;
  Directive directive;
  // Composite values now open. It is not lowered after an error, since the printing is given up
  // then.
  size_t depth = 0;
};

/// One call of "printf". Misuse is marked in the text, as `text::Format` does it.
class Formatter {
 public:
  Formatter(Budget& budget, std::string_view format, Arguments values) : budget(budget), rest(format), values(values) {}

  Result<std::string> Run() {
    while (true) {
      const auto [literal, after, found] = text::Cut(rest, "%");
      out += literal;
      if (!found) {
        break;
      }
      rest = after;
      TRY(RunDirective());
    }
    // Once an index was used, `next` no longer tells which values were left out, so none are
    // reported.
    if (!reordered && next < values.size()) {
      TRY(MarkUnused());
    }
    return std::move(out);
  }

 private:
  Result<> RunDirective() {
    // Makes a directive cost something even if it prints next to nothing.
    TRY(budget.Charge(1));
    badIndex = false;
    Directive directive = TRY(TakeLayout());
    // An index may stand before a "*" and again before the verb. "%[2]*[1]d" takes its width from
    // the second value and prints the first.
    TakeIndex();
    // Takes a whole character, so a verb beyond ASCII is not split in the mark. It is empty at the
    // end of the format.
    const std::string_view verb = rest.substr(0, text::DecodeRune(rest).Size);
    rest.remove_prefix(verb.size());
    if (verb == "%") {
      out += '%';
      return {};
    }
    if (verb.empty()) {
      return Mark("%!(NOVERB)");
    }
    if (badIndex || next == values.size()) {
      return Mark(text::Concat("%!", verb, badIndex ? "(BADINDEX)" : "(MISSING)"));
    }
    directive.Text += verb;
    return Printer(out, budget, std::move(directive)).Print(values[next++]);
  }

  /// A directive up to its verb: flags, width and precision.
  Result<Directive> TakeLayout() {
    Directive directive{.Text = "%"};
    for (const char flag : TakeAll("+-# 0")) {
      // Keeping a flag once bounds the directive's length: "%---5d" becomes "%-5d".
      if (!directive.Text.contains(flag)) {
        directive.Text += flag;
      }
    }
    // The sign of a negative width is the flag that aligns to the left.
    const std::optional<int64_t> width = TakeNumber();
    // An empty optional also differs from 0, so a bad "*" gets here and is marked; the directive
    // then goes on without a width.
    if (width != 0) {
      TRY(width ? AddNumber(directive, "", *width) : Mark("%!(BADWIDTH)"));
    }
    if (text::ConsumePrefix(rest, ".")) {
      const std::optional<int64_t> precision = TakeNumber();
      // An empty optional compares less than 0, so it is marked like a negative precision. A lone
      // "." gives 0.
      TRY(precision >= 0 ? AddNumber(directive, ".", *precision) : Mark("%!(BADPREC)"));
    }
    return directive;
  }

  static Result<> AddNumber(Directive& directive, std::string_view prefix, int64_t number) {
    // Unlike the marks, this ends the whole call. Checking first also keeps `abs` within range.
    if (number < -MaxPadding || number > MaxPadding) {
      return errors::Format("widths or precisions too large");
    }
    directive.Text += text::Concat(prefix, text::FormatInt(number));
    directive.Padding += static_cast<size_t>(std::abs(number));
    return {};
  }

  /// A width or a precision; 0 if none stands there, nothing for a "*" without an integer.
  std::optional<int64_t> TakeNumber() {
    TakeIndex();
    if (!text::ConsumePrefix(rest, "*")) {
      return TakeDigits();
    }
    if (next == values.size()) {
      return std::nullopt;
    }
    // The value is used up even if it is not an integer.
    const Value& number = values[next++];
    return number.GetKind() == Kind::Int ? std::optional(number.Int()) : std::nullopt;
  }

  void TakeIndex() {
    if (!text::ConsumePrefix(rest, "[")) {
      return;
    }
    reordered = true;
    const auto position = static_cast<size_t>(TakeDigits());
    // "[3]" selects `values[2]`. Missing digits count as 0 and fail the range check, as a number
    // too large does; `next` then stays where it was.
    if (text::ConsumePrefix(rest, "]") && position >= 1 && position <= values.size()) {
      next = position - 1;
    } else {
      badIndex = true;
    }
  }

  int64_t TakeDigits() {
    const std::string_view digits = TakeAll("0123456789");
    return digits.empty() ? 0 : text::ParseIntClamped(digits);
  }

  std::string_view TakeAll(std::string_view bytes) {
    const std::string_view taken = rest.substr(0, rest.find_first_not_of(bytes));
    rest.remove_prefix(taken.size());
    return taken;
  }

  Result<> Mark(std::string_view mark) {
    out += mark;
    return budget.ChargeBytes(mark.size());
  }

  Result<> MarkUnused() {
    std::string_view separator = "%!(EXTRA ";
    for (const Value& value : values.subspan(next)) {
      // Gives "%!(EXTRA type=value, type=value)", where an absent value has no type in front.
      out += std::exchange(separator, ", ");
      if (!value.IsAbsent()) {
        TRY(Printer(out, budget, {"%T"}).Print(value));
        out += '=';
      }
      TRY(AppendPrinted(out, value, budget));
    }
    out += ')';
    return {};
  }

  Budget& budget;
  std::string_view rest;
  Arguments values;
  std::string out;
  // Never exceeds `values.size()`: it is compared before it is raised, and an index is checked
  // before it is set. The tests for equality depend on this.
  size_t next = 0;
  bool reordered = false;
  bool badIndex = false;  // in the present directive
};

class ChargingWriter final : public io::Writer {
 public:
  explicit ChargingWriter(Budget& budget) : budget(budget) {}

  Result<> Write(std::string_view data) override {
    // Charged before appending, so bytes the budget refuses are not stored.
    TRY(budget.ChargeBytes(data.size()));
    Text += data;
    return {};
  }

  std::string Text;

 private:
  Budget& budget;
};

}  // namespace

Result<> AppendPrinted(std::string& out, const Value& value, Budget& budget) {
  return Printer(out, budget).Print(value);
}

Result<std::string> PrintJSON(const Value& value, Budget& budget) {
  ChargingWriter sink(budget);
  json::Writer writer(sink);
  TRY(value.WriteJSON(writer));
  TRY(writer.Finish());
  return std::move(sink.Text);
}

Result<std::string> Print(Budget& budget, Arguments values) {
  std::string printed;
  for (size_t i = 0; i < values.size(); ++i) {
    // A space goes only between neighbours that are both not text: 1, 2, "a", 3 prints as "1 2a3".
    if (i > 0 && values[i - 1].GetKind() != Kind::Text && values[i].GetKind() != Kind::Text) {
      printed += ' ';
    }
    TRY(AppendPrinted(printed, values[i], budget));
  }
  return printed;
}

Result<std::string> PrintLine(Budget& budget, Arguments values) {
  std::string printed;
  std::string_view separator;
  for (const Value& value : values) {
    // Here the space goes between neighbours of whatever kind, and without values the result is a
    // lone newline.
    printed += std::exchange(separator, " ");
    TRY(AppendPrinted(printed, value, budget));
  }
  printed += '\n';
  return printed;
}

Result<std::string> PrintFormatted(Budget& budget, std::string_view format, Arguments values) {
  return Formatter(budget, format, values).Run();
}

}  // namespace lumeris::tmpl
