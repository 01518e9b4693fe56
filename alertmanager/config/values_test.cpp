#include "alertmanager/config/values.h"

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/testkit/expect.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {
namespace {

/// What a T that was read from a text, in YAML and in JSON, is written as, or why it can't be read.
template <class T>
std::string Rewritten(std::string_view text) {
  const std::string quoted = json::Quote(text, json::Escaping::Plain);
  T fromYaml;
  const Result<> read = yaml::Unmarshal(quoted, fromYaml);
  const Result<T> fromJson = json::Unmarshal<T>(quoted);
  EXPECT_EQ(testkit::ErrorText(fromJson), testkit::ErrorText(read));
  if (!read) {
    return testkit::ErrorText(read);
  }
  const std::string written = MUST(json::Marshal(fromYaml, {.Escape = json::Escaping::Plain}));
  EXPECT_EQ(MUST(json::Marshal(*fromJson, {.Escape = json::Escaping::Plain})), written);
  EXPECT_EQ(
      MUST(json::Marshal(MUST(yaml::Parse(MUST(yaml::Marshal(fromYaml)))).ToJson(), {.Escape = json::Escaping::Plain})),
      written);
  return written;
}

TEST(Values, AreOneText) {
  EXPECT_EQ(Rewritten<Secret>("s3"), R"("<secret>")");
  EXPECT_EQ(MUST(yaml::Marshal(Secret())), "null\n");
  EXPECT_EQ(MUST(json::Marshal(Secret(), {.Escape = json::Escaping::Plain})), R"("<secret>")");

  EXPECT_EQ(Rewritten<URL>("HTTPS://me:word@h:1/a%2Fb?c=d#e"), R"("https://me:word@h:1/a%2Fb?c=d#e")");
  EXPECT_EQ(Rewritten<URL>("ftp://h/x"), R"(unsupported scheme "ftp" for URL)");
  EXPECT_EQ(Rewritten<URL>("https:///x"), "missing host for URL");

  EXPECT_EQ(Rewritten<HostPort>("mail:25"), R"("mail:25")");
  EXPECT_EQ(Rewritten<HostPort>("[::1]:25"), R"("::1:25")");
  EXPECT_EQ(Rewritten<HostPort>(""), R"("")");
  EXPECT_EQ(Rewritten<HostPort>("mail:"), R"(address "mail:": port cannot be empty)");
  EXPECT_EQ(Rewritten<HostPort>("mail"), "address mail: missing port in address");

  EXPECT_EQ(Rewritten<Regexp>("a|b"), R"("a|b")");
  EXPECT_EQ(Rewritten<Regexp>(""), "null");
  EXPECT_THAT(Rewritten<Regexp>(R"(\Qabc)"), testing::StartsWith("error parsing regexp: "));

  EXPECT_EQ(Rewritten<PlainDuration>("1m"), R"("1m0s")");
  EXPECT_EQ(Rewritten<MetricsDuration>("90s"), R"("1m30s")");
  EXPECT_FALSE(json::Unmarshal<MetricsDuration>("0").Ok());
}

TEST(Regexp, MustMatchAWholeText) {
  Regexp regexp;
  ASSERT_OK(regexp.FromText("a|b"));
  const regex::Regex compiled = MUST(regex::Regex::Compile(regexp.Anchored()));
  EXPECT_TRUE(compiled.Matches("a") && compiled.Matches("b"));
  EXPECT_FALSE(compiled.Matches("ab"));
}

TEST(SecretURL, IsNeitherWrittenNorQuoted) {
  EXPECT_EQ(Rewritten<SecretURL>("https://hooks/T0/B0/x"), R"("<secret>")");
  SecretURL placeholder;
  ASSERT_OK(yaml::Unmarshal("<secret>", placeholder));
  EXPECT_EQ(placeholder.Host, "");

  EXPECT_EQ(Rewritten<SecretURL>("https://hooks/T0%zz/B0"), "invalid URL escape");
  EXPECT_EQ(Rewritten<SecretURL>("https://me:hunter/2@hooks"), "invalid port after host");
  EXPECT_EQ(Rewritten<URL>("https://me:hunter2@ho oks/"), "invalid character in host name");
}

TEST(Matchers, AreCollectedAndSorted) {
  Matchers matchers;
  ASSERT_OK(yaml::Unmarshal(R"(['b=1', '{a=2,a=1}'])", matchers));
  EXPECT_EQ(MUST(yaml::Marshal(matchers)), "- a=\"1\"\n- a=\"2\"\n- b=\"1\"\n");
  EXPECT_EQ(MUST(json::Marshal(MUST(json::Unmarshal<Matchers>(R"(["b=1", "a=2,a=1"])")))),
            R"(["a=\"1\"","a=\"2\"","b=\"1\""])");
  EXPECT_FAILS(yaml::Unmarshal("[a=1, 'b=1,,c=2']", matchers), std::string("bad matcher format: "));
}

}  // namespace
}  // namespace lumeris::alertmanager::config
