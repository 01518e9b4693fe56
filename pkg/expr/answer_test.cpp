/*
 * Runs frames through `ReadAnswer` and compares the outcome as text. `Read` puts the frames into
 * an answer for query A and gives back either the written values or the message of the error, so
 * one table can hold both kinds of case. Small builders make the columns of those frames, and a
 * second test covers a query that failed.
 */
#include "pkg/expr/answer.h"

#include "base/testkit/expect.h"
#include "pkg/expr/mathexp/testkit/values.h"
#include "pkg/expr/nodes.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::expr {
namespace {

using data::FieldPtr;
using data::FramePtr;
using data::Labels;
using data::NewField;
using data::NewFrame;
using data::Optional;

std::vector<Time> Seconds(std::initializer_list<int64_t> seconds) {
  std::vector<Time> times;
  std::ranges::transform(seconds, std::back_inserter(times), [](int64_t second) { return Time::FromUnix(second); });
  return times;
}

// Marks the given frame itself, not a copy, in the way that `HasResultType` looks for.
FramePtr Vector(FramePtr frame) {
  frame->SetMeta({.Custom = json::Value::Object({{"resultType", "vector"}})});
  return frame;
}

std::string Read(std::string_view type, data::Frames frames) {
  backend::QueryDataResponse answer;
  answer.Responses["A"].Frames = std::move(frames);
  const Result<mathexp::Results> results = ReadAnswer(answer, type, log::New("test"));
  return results.Ok() ? mathexp::testkit::Text(*results) : std::string(results.Err().Text());
}

TEST(AnswerTest, ItsFramesBecomeNumbersOrSeries) {
  // The builders are functions, so that each frame gets columns of its own.
  const auto time = [] { return NewField<Time>("t", {}, Seconds({1, 2})); };
  const auto value = [](std::string host) {
    return NewField<int64_t>("v", Labels{{"host", std::move(host)}}, {int64_t{5}, int64_t{6}});
  };
  const auto hosts = [] { return NewField<std::string>("host", {}, {"a", "b"}); };
  // The form that an instant vector has in each frame: a time and a number, in one row. The frame
  // between `up` and `down` in a case below has two rows and is left out.
  const auto single = [](double number) {
    return std::vector<FieldPtr>{NewField<Time>("t", {}, Seconds({1})), NewField<double>("v", {}, {number})};
  };
  // With `hosts` and `gaps` these make the rows (a, 0.5, null) and (b, null, z): the null text
  // becomes an empty label, the null number NaN.
  const FieldPtr zones = NewField<Optional<std::string>>("zone");
  zones->PushNull();
  zones->Push(std::string("z"));
  const FieldPtr gaps = NewField<Optional<double>>("v");
  gaps->Push(0.5);
  gaps->PushNull();

  // Times without rows. Next to columns that are empty too, the frame counts as empty and its
  // faults are passed over; next to a column of two values it is an error of unequal lengths.
  const FieldPtr none = NewField<Time>("t");

  const struct {
    std::string_view type;
    data::Frames frames;
    // `v{host=a} 1:5 2:6` is a name, its labels, and then points as second and value. For a
    // failure this is the message.
    std::string_view text;
  } cases[] = {
      {"x", {}, ""},
      {"x", {NewFrame("")}, "no data"},
      {"x", {NewFrame("", {time(), value("a")})}, "series v{host=a} 1:5 2:6"},
      {"x",
       {NewFrame("", {time(), value("a"), value("b")}), NewFrame("cpu", {time(), value("c")})},
       "series v{host=a} 1:5 2:6\nseries v{host=b} 1:5 2:6\nseries cpu{host=c} 1:5 2:6"},
      {"x", {NewFrame("", {hosts(), gaps, zones})}, "number v{host=a, zone=} 0.5\nnumber v{host=b, zone=z} NaN"},
      {"x", {NewFrame("", {NewField<int8_t>("n", {}, {int8_t{7}})})}, "number n 7"},

      {"x",
       {NewFrame("", {time(), hosts(), value("a")})},
       "input data must be a wide series but got type long (input refid)"},
      {"x",
       {NewFrame("", {hosts(), value("a")}), NewFrame("", {hosts(), value("a")})},
       "input data must be a wide series but got type not (input refid)"},
      {"x", {NewFrame("", {hosts()})}, "input data must be a wide series but got type not (input refid)"},
      {"x",
       {NewFrame("", {hosts(), NewField<double>("v", {}, {1.0})})},
       "frame has different field lengths, field 0 is len 2 but field 1 is len 1"},
      {"influxdb", {NewFrame("", {hosts()}), NewFrame("", {time(), value("a")})}, "series v{host=a} 1:5 2:6"},

      // Without rows, what makes no series is passed over.
      {"x", {NewFrame("", {none, NewField<Optional<std::string>>("host"), NewField<Optional<double>>("v")})}, ""},
      {"x", {NewFrame("", {none, NewField<Optional<int64_t>>("n"), NewField<Optional<double>>("v")})}, "series v"},
      {"x", {NewFrame("", {none}), NewFrame(""), NewFrame("", {time(), value("a")})}, "series v{host=a} 1:5 2:6"},
      {"x",
       {NewFrame("", {none, value("a")})},
       "frame has different field lengths, field 0 is len 0 but field 1 is len 2"},

      {"prometheus",
       {Vector(NewFrame("up", single(1))), NewFrame("", {time(), value("a")}), NewFrame("down", single(0))},
       "number up 1\nnumber down 0"},
      {"prometheus",
       {Vector(NewFrame("", {NewField<Time>("t", {}, Seconds({1})), NewField<double>("v")}))},
       "failed to read frames as numbers: failed to read value of frame [] (RefID ) of type [float64] as float: "
       "frame has different field lengths, field 0 is len 1 but field 1 is len 0"},
      {"x", {Vector(NewFrame("up", single(1)))}, "series up 1:1"},
  };
  for (const auto& [type, frames, text] : cases) {
    EXPECT_EQ(Read(type, frames), text);
  }
}

TEST(AnswerTest, AFailedQueryIsNamed) {
  const Error cause = errors::New(R"(GET "http://db/query?p=x": refused)");
  backend::QueryDataResponse answer;
  answer.Responses["B"].Error = cause;
  const Result<mathexp::Results> results = ReadAnswer(answer, "x", log::New("test"));
  EXPECT_FAILS(results, R"(failed to execute query B: GET "http://db/query?p=x": refused)");
  // The text of the `QueryError` itself leaves out the path and the query string of the URL, which
  // the full message above still has.
  EXPECT_EQ(results.Err().As<QueryError>()->Text(), R"(failed to execute query B: GET "http://db": refused)");
  // The cause stays in the chain, so callers can still recognise it.
  EXPECT_TRUE(results.Is(cause));
}

}  // namespace
}  // namespace lumeris::expr
