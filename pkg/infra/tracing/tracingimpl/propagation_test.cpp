/*
 * Checks the propagators mostly by a round trip: PassedOn extracts a span from incoming headers
 * and injects it into empty ones, so the expected text shows both what was understood and how it
 * is normalized. An empty result means that Extract refused the input. What Inject does not show,
 * such as an undecided sampling, is read from the extracted span itself.
 */
#include "pkg/infra/tracing/tracingimpl/propagation.h"

#include "base/http/header.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::tracing::tracingimpl {
namespace {

/// The headers that go out for those that came in, one to a line.
std::string PassedOn(const Propagator& propagator, const http::Header& incoming) {
  http::Header outgoing;
  if (const std::optional<SpanContext> span = propagator.Extract(incoming)) {
    propagator.Inject(*span, outgoing);
  }
  return text::Join(outgoing, "\n", [](const auto& field) { return text::Concat(field.Name, ": ", field.Value); });
}

const std::string IDs = "4bf92f3577b34da6a3ce929d0e0e4736-00f067aa0ba902b7";

TEST(W3CPropagator, ReadsOnlyWellFormedParents) {
  // The accepted cases show that unknown flags and the parts of a later version are lost on the
  // way. The refused ones cover a fifth part in version 00, version ff, short flags, missing
  // flags, upper case, zero ids and four empty parts.
  const std::pair<std::string, std::string> cases[] = {
      {"00-" + IDs + "-01", "Traceparent: 00-" + IDs + "-01"},
      {"00-" + IDs + "-02", "Traceparent: 00-" + IDs + "-00"},
      {"cc-" + IDs + "-09-what-comes-later", "Traceparent: 00-" + IDs + "-01"},
      {"00-" + IDs + "-01-more", ""},
      {"ff-" + IDs + "-01", ""},
      {"00-" + IDs + "-1", ""},
      {"00-" + IDs, ""},
      {"00-" + text::AsciiUpper(IDs) + "-01", ""},
      {"00-00000000000000000000000000000000-00f067aa0ba902b7-01", ""},
      {"00-4bf92f3577b34da6a3ce929d0e0e4736-0000000000000000-01", ""},
      {"---", ""},
  };
  for (const auto& [parent, expected] : cases) {
    EXPECT_EQ(PassedOn(*NewW3CPropagator(), {{"traceparent", parent}}), expected) << parent;
  }
}

TEST(W3CPropagator, DropsAMalformedStateButNotItsTrace) {
  // Each state follows a first header "a=1". The 32 repeated members therefore make 33, one above
  // the limit, and 257 characters are one too many for a value.
  const std::pair<std::string, std::string> cases[] = {
      {" b@x=2 ,, c=3", "a=1,b@x=2,c=3"}, {"B=2", ""}, {"b", ""}, {"b=\xff", ""}, {"b=" + std::string(257, 'x'), ""},
      {text::Repeat("b=2,", 32), ""},
  };
  const std::string parent = "00-" + IDs + "-01";
  for (const auto& [state, expected] : cases) {
    const auto span =
        NewW3CPropagator()->Extract({{"traceparent", parent}, {"tracestate", "a=1"}, {"tracestate", state}});
    // Calling value() also fails the test when the parent itself was refused, which a bad state
    // must not cause.
    EXPECT_EQ(span.value().TraceState, expected) << state;
  }
}

TEST(JaegerPropagator, ReadsShortAndEscapedIDs) {
  // Short ids are padded on the way out and the parent 1 becomes 0. The id of 33 digits is one
  // longer than a trace id can be.
  const std::pair<std::string, std::string> cases[] = {
      {"abc:def:1:1", "Uber-Trace-Id: 00000000000000000000000000000abc:0000000000000def:0:1"},
      {"10000000000000abc%3Adef%3A0%3A3", "Uber-Trace-Id: 00000000000000010000000000000abc:0000000000000def:0:3"},
      {"abc:def:0:2", "Uber-Trace-Id: 00000000000000000000000000000abc:0000000000000def:0:0"},
      {std::string(33, '1') + ":def:0:1", ""},
      {"0:def:0:1", ""},
      {"abc::0:1", ""},
      {"abc:def:0:x", ""},
      {"abc:def:1", ""},
      {"%", ""},
  };
  for (const auto& [value, expected] : cases) {
    // The baggage header is there to show that the current form does not pass it on.
    EXPECT_EQ(PassedOn(*NewJaegerPropagator(JaegerForm::Current), {{"uber-trace-id", value}, {"uberctx-a", "b"}}),
              expected)
        << value;
  }
}

TEST(JaegerPropagator, InItsLegacyFormCarriesParentAndBaggage) {
  // The escaped baggage value must arrive unchanged, and the cookie must stay behind because it
  // lacks the prefix.
  EXPECT_EQ(PassedOn(*NewJaegerPropagator(JaegerForm::Legacy),
                     {{"uber-trace-id", "abc:def:7:1"}, {"uberctx-team", "a%20b"}, {"Cookie", "secret"}}),
            "Uber-Trace-Id: 0000000000000abc:0000000000000def:0000000000000007:1\nUberctx-Team: a%20b");
}

TEST(B3Propagator, CarriesIDsDecisionAndBaggage) {
  const auto propagator = NewB3Propagator();
  http::Header header{{"x-b3-traceid", "463ac35c9f6413ad"}, {"x-b3-spanid", "a2fb4a1d1a96d312"}};
  // Only the ids are given so far, so no decision has been made.
  EXPECT_TRUE(propagator->Extract(header).value().IsUndecided);

  header.SetAll({{"x-b3-parentspanid", "0020000000000001"}, {"x-b3-sampled", "true"}, {"baggage-team", "a"}});
  EXPECT_EQ(PassedOn(*propagator, header),
            "X-B3-Traceid: 463ac35c9f6413ad\nX-B3-Spanid: a2fb4a1d1a96d312\nX-B3-Parentspanid: 0020000000000001\n"
            "X-B3-Sampled: 1\nBaggage-Team: a");

  // Without a span id nothing goes out, not even the decision or the baggage.
  header.Del("x-b3-spanid");
  EXPECT_EQ(PassedOn(*propagator, header), "");
}

}  // namespace
}  // namespace lumeris::tracing::tracingimpl
