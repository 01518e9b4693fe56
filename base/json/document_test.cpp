/*
 * Tests the JSON reader, the value tree and the writer, mostly by going full circle: a text is
 * read and written again, and the result compared. Reading is tried on whole strings and on a
 * stream that hands out single bytes, which must agree down to the error message and its position.
 * Further tests cover the limits of numbers, the sharing of containers between values, and the
 * three ways of escaping.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::json {
namespace {

/// Hands out one byte at a time, so that every token is cut everywhere; then ends or fails.
class Trickle final : public io::Reader {
 public:
  // `rest` is only a view, so the text must outlive the stream. `breaks` makes it end in an error
  // instead of a normal end.
  explicit Trickle(std::string_view text, bool breaks = false) : rest(text), breaks(breaks) {}

  Result<size_t> Read(std::span<char> buffer) override {
    if (rest.empty() && breaks) {
      return io::ErrTooLarge;
    }
    // At the end of the text this copies nothing, and the count of 0 reports the end.
    const size_t count = rest.copy(buffer.data(), 1);
    rest.remove_prefix(count);
    return count;
  }

 private:
  std::string_view rest;
  bool breaks;
};

// Gives the value in its written form, or the error text if reading it or the end after it failed.
// One table can thus hold good and bad input.
std::string Outcome(Reader&& reader) {
  const Value value = reader.ReadValue();
  reader.ExpectEnd();
  return reader.Failed() ? std::string(reader.Status().Err().Text()) : MUST(Marshal(value));
}

std::string Nested(size_t depth) {
  return std::string(depth, '[') + std::string(depth, ']');
}

TEST(JsonDocument, ReadsTextsAndStreamsAlike) {
  // Good input shows what reading settles: keys come out sorted, the last of two equal keys
  // counts, numbers keep their spelling, and halves of a surrogate pair or broken bytes turn into
  // U+FFFD. Bad input shows the position, such as column 1001 for the first bracket beyond 1000
  // levels.
  const std::pair<std::string, std::string> cases[] = {
      {R"( {"b": [1, true, false, null], "a": {}, "": []} )", R"({"":[],"a":{},"b":[1,true,false,null]})"},
      {"[12345678901234567890,1.0,-0,1E+3,1e999,0.10]", "[12345678901234567890,1.0,-0,1E+3,1e999,0.10]"},
      {R"({"é":1,"z":2,"Z":3,"z":4})", R"({"Z":3,"z":4,"é":1})"},
      {R"("\"\\\/\b\f\n\r\t\u00e9\ud83d\ude00")", R"("\"\\/\u0008\u000c\n\r\té😀")"},
      {R"("\ud83d \ude00\ud83d\u0041")", "\"\uFFFD \uFFFD\uFFFDA\""},
      {"\"a\xff\xc3\"", "\"a\uFFFD\uFFFD\""},
      {Nested(MaxDepth), Nested(MaxDepth)},
      {Nested(MaxDepth + 1), "nested deeper than 1000 levels at line 1, column 1001"},
      {"{\n  \"a\": tru }", R"(invalid character " ", expected true at line 2, column 11)"},
      {"[1,]", R"(invalid character "]", expected a value at line 1, column 4)"},
      {"[,1]", R"(invalid character ",", expected a value at line 1, column 2)"},
      {"[1}", R"(invalid character "}", expected "," or "]" at line 1, column 3)"},
      {R"({"a":1,})", R"(invalid character "}", expected a key at line 1, column 8)"},
      {R"({"a" 1})", R"(invalid character "1", expected ":" at line 1, column 6)"},
      {"01", R"(invalid character "1", expected nothing after the value at line 1, column 2)"},
      {"[1.]", "invalid number at line 1, column 2"},
      {"-", "invalid number at line 1, column 1"},
      {R"("\x")", "invalid escape in string at line 1, column 2"},
      {R"("\u12)", "invalid escape in string at line 1, column 2"},
      {"\"a\nb\"", R"(invalid character "\n", expected the string's closing quote at line 1, column 3)"},
      {R"({"a":["b)", "unexpected end of JSON input at line 1, column 9"},
  };
  for (const auto& [text, expected] : cases) {
    Trickle stream(text);
    EXPECT_EQ(Outcome(Reader(text)), expected);
    EXPECT_EQ(Outcome(Reader(stream)), expected);
    // Error texts are told from good results by their position, so `Validate` needs no column of
    // its own.
    EXPECT_EQ(Validate(text).Ok(), !expected.contains(" at line ")) << text;
  }
  // A blank text has an error of its own, so callers can tell it from a damaged one.
  EXPECT_TRUE(Parse(" \n").Is(ErrEmpty));
}

TEST(JsonDocument, PullsTokensAndKeepsTheFirstFailure) {
  // The stream breaks off inside the list "rest", after its first number.
  Trickle stream(R"({"id" : 7, "raw": [1, {"a" : "b"}], "rest": [1.5, )", true);
  Reader reader(stream);
  reader.BeginObject();
  EXPECT_EQ(reader.NextKey(), "id");
  EXPECT_EQ(reader.ReadInt64(), 7);
  EXPECT_EQ(reader.NextKey(), "raw");
  // The raw text keeps its inner spaces.
  EXPECT_EQ(reader.ReadRaw(), R"([1, {"a" : "b"}])");
  EXPECT_EQ(reader.NextKey(), "rest");
  // Runs into the break. The calls after it give empty results, and the status still holds the
  // stream's error, not one of their own.
  reader.Skip();
  EXPECT_FALSE(reader.NextKey());
  EXPECT_EQ(reader.ReadString(), "");
  EXPECT_TRUE(reader.Status().Is(io::ErrTooLarge));
}

TEST(JsonDocument, NumbersAreLiteralsOrDoubles) {
  // A literal with a fraction is no integer even if the fraction is zero, and the last number is
  // the largest of 64 unsigned bits, too large for a signed one.
  const Value literals = MUST(Parse("[2.0,1e3,-1,18446744073709551615]"));
  EXPECT_FALSE(literals.At(0).AsInt64());
  EXPECT_EQ(literals.At(1).AsDouble(), 1000);
  EXPECT_FALSE(literals.At(2).AsUint64());
  EXPECT_FALSE(literals.At(3).AsInt64());
  EXPECT_EQ(literals.At(3).AsUint64(), UINT64_MAX);
  // A double, unlike a literal, is cut towards zero; one that is out of range or no number gives
  // nothing.
  EXPECT_EQ(Value(-2.9).AsInt64(), -2);
  EXPECT_FALSE(Value(1e19).AsInt64());
  EXPECT_FALSE(Value(std::nan("")).AsUint64());

  // Doubles are written with the fewest digits that lead back to them. The exponent appears from
  // 1e21 upwards and below 0.000001, and the last number loses the digits a double cannot hold.
  const std::string_view doubles = "[1.0,1e21,1e20,0.0000001,0.000001,-0,12345678901234567890]";
  Trickle stream(doubles);
  for (const std::string& read :
       {Outcome(Reader(doubles, Numbers::Double)), Outcome(Reader(stream, Numbers::Double))}) {
    EXPECT_EQ(read, "[1,1e+21,100000000000000000000,1e-7,0.000001,-0,12345678901234567000]");
  }
  EXPECT_FALSE(Parse("1e999", Numbers::Double));
  EXPECT_FALSE(Marshal(std::numeric_limits<double>::infinity()));

  EXPECT_TRUE(MUST(Parse(R"({"a":[1.0,"x"]})")) == Value::Object({{"a", Value::Array({1, "x"})}}));
  // These are 2^53 + 1 and 2^53, which would be equal if they were compared as doubles.
  EXPECT_FALSE(MUST(Parse("9007199254740993")) == MUST(Parse("9007199254740992")));
}

TEST(JsonDocument, CopiesShareContainersUntilCopiedDeeply) {
  const Value document = MUST(Parse(R"({"panel":{"id":1,"tags":["a text too long for its slot"]}})"));
  const Value frozen = document.DeepCopy();

  // `panel` shares its container with `document`, so the edits below show up there, while `frozen`
  // keeps the old state.
  Value panel = document.Get("panel");
  for (const char* key : {"z", "a", "m", "b", "y"}) {
    panel.Set(key, key);
  }
  panel.Erase("id");
  panel.Erase("absent");
  Value tags = panel.Get("tags");
  // The list goes from [text] to [text, text, true], then [2, text, true] and finally [2, true].
  // Setting index 9 or a key on a list changes nothing.
  tags.Append(tags.At(0));
  tags.Append(true);
  tags.SetAt(0, 2);
  tags.SetAt(9, 2);
  tags.EraseAt(1);
  tags.Set("no", "object");

  EXPECT_EQ(MUST(Marshal(document)), R"({"panel":{"a":"a","b":"b","m":"m","tags":[2,true],"y":"y","z":"z"}})");
  EXPECT_EQ(frozen.String(), "map[panel:map[id:1 tags:[a text too long for its slot]]]");
}

TEST(JsonDocument, LastOfEqualKeysCountsInLargeObjects) {
  std::string text = "{";
  // Each key comes four times: "k7" is set to 7, 57, 107 and 157, and the last must win.
  for (int i = 0; i < 200; ++i) {
    text += text::Format(R"("k%d":%d,)", i % 50, i);
  }
  // Turns the trailing comma into the closing brace.
  text.back() = '}';
  const Value object = MUST(Parse(text));
  EXPECT_EQ(object.Size(), 50U);
  EXPECT_EQ(object["k7"].AsInt64(), 157);
}

TEST(JsonWriter, EscapesByMode) {
  // Holds one character for each rule. The control character is escaped in every mode; HTML
  // characters only by default, and U+2028 and the broken byte in all but the plain mode.
  const std::string_view text = "<&>\u2028\x7f\xff\x01é";
  EXPECT_EQ(Quote(text), "\"\\u003c\\u0026\\u003e\\u2028\x7f\\ufffd\\u0001é\"");
  EXPECT_EQ(Quote(text, Escaping::Unicode), "\"<&>\\u2028\x7f\\ufffd\\u0001é\"");
  EXPECT_EQ(Quote(text, Escaping::Plain), "\"<&>\u2028\x7f\xff\\u0001é\"");
}

TEST(JsonWriter, RawTextsAreEscapedToo) {
  const std::string_view text = "\"a<b\\u003c&>€\u2028\u2029é\\\"\"";
  // Escapes already in the text stay as they are and are not escaped again.
  EXPECT_EQ(MUST(Writer().Raw(text).Finish()), R"("a\u003cb\u003c\u0026\u003e€\u2028\u2029é\"")");
  EXPECT_EQ(MUST(Writer({.Escape = Escaping::Unicode}).Raw(text).Finish()), text);
}

TEST(JsonWriter, RawTextKeepsOrderAndNumbersAndTakesTheIndentation) {
  // Raw text is not turned into a value, so "z" stays ahead of "a" and 1.0 keeps its fraction.
  // Only spacing and escaping change.
  const Raw raw{R"( {"z": [1.0 , [ ], {}],"a":"<\/\"b> "} )"};
  EXPECT_EQ(MUST(Marshal(raw)), R"({"z":[1.0,[],{}],"a":"\u003c\/\"b\u003e "})");
  EXPECT_EQ(MUST(Marshal(raw, {.Escape = Escaping::Plain, .Indent = true})), R"({
  "z": [
    1.0,
    [],
    {}
  ],
  "a": "<\/\"b> "
})");
  // Two values in a row are no single JSON text.
  EXPECT_FALSE(Marshal(Raw{"1 2"}));
}

TEST(JsonWriter, TakesSingleStringsAndValuesInAFormOfTheirOwn) {
  Writer writer;
  writer.BeginObject().Key("<", Escaping::Plain).String("<\xff", Escaping::Plain).Key("<").BeginArray();
  EXPECT_TRUE(writer.Verbatim(R"( { "<" : 1.0 } )"));
  // A refused text leaves no trace in the output, not even a comma.
  EXPECT_FALSE(writer.Verbatim("1 2"));
  EXPECT_FALSE(writer.Verbatim(""));
  // `Quote` has already made this a JSON string, so it goes in without being escaped again.
  writer.Splice(Quote(">", Escaping::Plain)).String(">").EndArray().EndObject();
  EXPECT_EQ(MUST(writer.Finish()),
            "{\"<\":\"<\xff\","
            R"("\u003c":[ { "<" : 1.0 } ,">","\u003e"]})");
}

TEST(JsonWriter, WritesIntegersOfEveryLength) {
  // The bound stops at 10^17, so neither -10 * power nor the next step overflows. The quotients
  // supply lengths from 19 digits down to 2.
  for (int64_t power = 1; power <= INT64_MAX / 10; power *= 10) {
    for (const int64_t number : {power - 1, power, -10 * power, INT64_MAX / power, INT64_MIN / power}) {
      EXPECT_EQ(MUST(Marshal(number)), std::to_string(number));
    }
  }
  EXPECT_EQ(MUST(Marshal(UINT64_MAX)), "18446744073709551615");
}

TEST(JsonWriter, StreamsLongOutputBeforeItIsFinished) {
  io::StringWriter sink;
  Writer writer(sink);
  writer.BeginArray();
  for (int i = 0; i < 20'000; ++i) {
    writer.String("abc");
  }
  // The strings come to 20,000 * 6 = 120,000 bytes, and part of them must have reached the sink by
  // now.
  EXPECT_FALSE(sink.Text.empty());
  // The text went to the sink, so finishing returns an empty one.
  EXPECT_EQ(MUST(writer.Int(INT64_MIN).EndArray().Finish()), "");
  EXPECT_EQ(sink.Text, "[" + text::Repeat(R"("abc",)", 20'000) + "-9223372036854775808]");
}

TEST(JsonWriter, ACycleIsAnError) {
  Value cycle = Value::Object();
  // The object now contains itself, and writing it must end in an error instead of going on
  // without end.
  cycle.Set("self", cycle);
  EXPECT_FALSE(Marshal(cycle));
  // Takes the object out of itself again, so that the cycle does not outlast the test.
  cycle.Erase("self");
}

}  // namespace
}  // namespace lumeris::json
