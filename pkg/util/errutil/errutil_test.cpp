/*
 * Shows what each audience gets from a failure: the log its full text, the client only the public
 * part. The same two kinds serve most tests, one without a public message and one with it.
 * Matching is checked for kinds, occurrences and wrapped errors, and templates are checked for
 * what they show, what they keep back and how they fail.
 */
#include "pkg/util/errutil/errutil.h"

#include "base/json/json.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"

namespace lumeris::errutil {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A plain error from outside this package, to serve as a cause.
constexpr errors::Named ErrDisk{"disk failed"};
constexpr Base ErrMissing = NewBase(StatusNotFound, "thing.not-found");
constexpr Base ErrInvalid = NewBase(StatusBadRequest, "thing.invalid", WithPublicMessage("Check the thing"));

// The error must hold an `Error`, itself or among its causes, as the pointer isn't checked.
std::string PublicJson(const lumeris::Error& error) {
  return MUST(json::Marshal(error.As<Error>()->Public()));
}

// A status made up on the spot, like the last one, answers 500 with its own name as the message
// and leaves the level unset. It isn't `StatusNotFound`, though the words are alike.
TEST(Errutil, TheStatusDecidesAnswerAndLevel) {
  const struct {
    CoreStatus status;
    int code;
    std::string_view message;
    LogLevel level;
  } cases[] = {
      {StatusUnknown, 500, "Internal server error", LogLevel::Error},
      {StatusInternal, 500, "Internal server error", LogLevel::Error},
      {StatusTimeout, 504, "Timeout", LogLevel::Debug},
      {StatusNotFound, 404, "Not found", LogLevel::Debug},
      {StatusUnauthorized, 401, "Unauthorized", LogLevel::Debug},
      {StatusForbidden, 403, "Forbidden", LogLevel::Debug},
      {StatusTooManyRequests, 429, "Too many requests", LogLevel::Debug},
      {StatusBadRequest, 400, "Bad request", LogLevel::Debug},
      {StatusValidationFailed, 400, "Validation failed", LogLevel::Debug},
      {StatusNotImplemented, 501, "Not implemented", LogLevel::Debug},
      {CoreStatus("not found"), 500, "not found", LogLevel::Unset},
  };
  for (const auto& each : cases) {
    // Copies the payload, because the error that owns it is gone after this statement.
    const Error failure = *NewBase(each.status, "a.b").Errorf("private").As<Error>();
    EXPECT_EQ(failure.Public().StatusCode, each.code) << each.message;
    EXPECT_EQ(failure.Public().Message, each.message);
    EXPECT_EQ(failure.LogLevel, each.level) << each.message;
  }
}

TEST(Errutil, ClientsNeverSeeTheLogMessage) {
  const lumeris::Error error = ErrInvalid.Errorf("password %q is wrong", "hunter2");
  EXPECT_EQ(error.Text(), R"([thing.invalid] password "hunter2" is wrong)");
  // There is no "extra" here, since empty details are omitted.
  EXPECT_EQ(PublicJson(error), R"({"statusCode":400,"messageId":"thing.invalid","message":"Check the thing"})");
  EXPECT_FAILS(json::Marshal(*error.As<Error>()), "errutil.Error cannot be directly marshaled into JSON");
}

TEST(Errutil, OnlyTheWrappingVerbKeepsACause) {
  // Both verbs print the same text, so a cause lost by writing "%v" can't be seen in the log, only
  // by `Is`.
  const lumeris::Error wrapping = ErrMissing.Errorf("reading: %w", ErrDisk);
  const lumeris::Error quoting = ErrMissing.Errorf("reading: %v", ErrDisk);
  EXPECT_EQ(wrapping.Text(), quoting.Text());
  EXPECT_EQ(wrapping.As<Error>()->Underlying, lumeris::Error(ErrDisk));
  EXPECT_TRUE(wrapping.Is(ErrDisk));
  EXPECT_FALSE(quoting.Is(ErrDisk));
}

TEST(Errutil, MatchesKindsByReasonAndID) {
  const lumeris::Error error = ErrMissing.Errorf("no thing %d", 1);
  const lumeris::Error wrapped = errors::Format("loading: %w", error);
  EXPECT_TRUE(wrapped.Is(ErrMissing));
  // Another occurrence matches when its final text is equal; that one text was formatted and the
  // other literal makes no difference.
  EXPECT_TRUE(wrapped.Is(ErrMissing.Errorf("no thing 1")));
  EXPECT_FALSE(wrapped.Is(ErrMissing.Errorf("no thing 2")));
  EXPECT_FALSE(wrapped.Is(NewBase(StatusNotFound, "other.not-found")));
  // The ID alone isn't enough: the same ID under another status is another kind.
  EXPECT_FALSE(wrapped.Is(NewBase(StatusForbidden, "thing.not-found")));

  EXPECT_TRUE(ErrMissing.Is(error));
  EXPECT_TRUE(ErrMissing.Is(NewBase(StatusNotFound, "thing.not-found")));
  // `Base::Is` looks at the target itself, while `wrapped.Is` above also searches the causes.
  EXPECT_FALSE(ErrMissing.Is(wrapped));
  EXPECT_FALSE(ErrInvalid.Is(error));
}

TEST(Errutil, LogFuncPicksTheLevel) {
  const testkit::CapturedLog log;
  for (const LogLevel level :
       {LogLevel::Debug, LogLevel::Info, LogLevel::Warn, LogLevel::Never, LogLevel::Error, LogLevel::Unset}) {
    LogFunc(level, log)("x", "n", 1);
  }
  // Six levels give five lines: `Never` writes nothing, and `Unset` is logged as an error.
  EXPECT_THAT(log.Lines(), ElementsAre("debug x n=1", "info x n=1", "warn x n=1", "error x n=1", "error x n=1"));
}

TEST(ErrutilTemplate, ThePublicMessageSeesOnlyPublicData) {
  // Serves as both the private and the public pattern, so that any difference between the two
  // results comes from the data they are given.
  constexpr std::string_view Pattern = "{{ .Public.RefId }} by {{ .Private.user }}{{ with .Error }}: {{ . }}{{ end }}";
  const Template kind = ErrInvalid.MustTemplate(Pattern, WithPublic(Pattern));
  const lumeris::Error error = kind.Build({.Private = {{"user", "ann"}}, .Public = {{"RefId", "A"}}, .Error = ErrDisk});

  EXPECT_EQ(error.Text(), "[thing.invalid] A by ann: disk failed");
  const PublicError shown = error.As<Error>()->Public();
  // The user turns into "<no value>", and the part about the error is left out, as neither is
  // handed to the public pattern.
  EXPECT_EQ(shown.Message, "A by <no value>");
  EXPECT_THAT(PublicJson(error), testing::EndsWith(R"("extra":{"RefId":"A"}})"));
  EXPECT_TRUE(error.Is(kind.Base));
  EXPECT_TRUE(error.Is(ErrDisk));
}

TEST(ErrutilTemplate, WithoutAPublicPatternClientsGetTheStatus) {
  // The rendered text isn't used as a format again, so "%d" stays as it is.
  EXPECT_EQ(ErrInvalid.MustTemplate("100%d").Build({}).Text(), "[thing.invalid] 100%d");
  // The kind's own "Check the thing" isn't used for a template: without a public pattern the text
  // of the status is shown.
  EXPECT_EQ(ErrInvalid.MustTemplate("x").Build({}).As<Error>()->Public().Message, "Bad request");
}

TEST(ErrutilTemplate, BadPatternsGivePlainErrors) {
  // The name of the pattern at fault, private or public, is part of the message.
  EXPECT_FAILS(ErrInvalid.Template("{{ if }}"), HasSubstr("thing.invalid~private"));
  EXPECT_FAILS(ErrInvalid.Template("x", WithPublic("{{ if }}")), HasSubstr("thing.invalid~public"));
  EXPECT_THROW(ErrInvalid.MustTemplate("{{"), errors::HardFailure);
  // This pattern parses and fails only when rendered, so `Build` returns an error without an
  // `Error` payload.
  EXPECT_EQ(ErrInvalid.MustTemplate("{{ len 3 }}").Build({}).As<Error>(), nullptr);
}

}  // namespace
}  // namespace lumeris::errutil
