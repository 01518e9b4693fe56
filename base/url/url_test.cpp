#include "base/url/url.h"

#include <gtest/gtest.h>

namespace lumeris::url {
namespace {

using Pairs = std::initializer_list<std::pair<std::string_view, std::string_view>>;

TEST(URL, TakesAllPartsApart) {
  const URL url = MUST(Parse("HTTPS://us%40r:p%3Aw@[fe80::1%25en0]:8443/a%2Fb/c%20d?x=1+2&x=%26#top%20left"));
  EXPECT_EQ(url.Scheme, "https");
  EXPECT_EQ(url.User, (UserInfo{"us@r", "p:w"}));
  EXPECT_EQ(url.Hostname(), "fe80::1%en0");
  EXPECT_EQ(url.Port(), "8443");
  EXPECT_EQ(url.Path, "/a/b/c d");
  EXPECT_EQ(url.RequestURI(), "/a%2Fb/c%20d?x=1+2&x=%26");
  EXPECT_EQ(url.Query(), (Values{{"x", "1 2"}, {"x", "&"}}));
  EXPECT_EQ(url.Fragment, "top left");
  EXPECT_EQ(url.Redacted(), "https://us%40r:xxxxx@[fe80::1%25en0]:8443/a%2Fb/c%20d?x=1+2&x=%26#top%20left");
}

TEST(URL, ShowsNoPasswordOfAnAddressThatWasGivenForOne) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"me:secret@db:80/a?b=c", "db:80/a?b=c"}, {"me:/se@cr#et@db", "db"},
      {"localhost:3000/a", "localhost:3000/a"}, {"file:///etc/a@b", "file:///etc/a@b"},
      {"http://h/a@b", "http://h/a@b"},         {"/a@b", "/a@b"},
  };
  for (const auto& [written, shown] : cases) {
    EXPECT_EQ(MUST(Parse(written)).Redacted(), shown);
  }
}

TEST(URL, PrintsAsItWasWritten) {
  for (const char* text : {"", "*", "/", "a/b", "./a:b", "//host/p", "http://h", "http://h?", "http://u@h/",
                           "http://u:@h/", "file:///etc/x", "file:/etc/x", "mailto:a@b?subject=x", "localhost:3000",
                           "/a%2fb(1)", "?q#a%2Fb", "///three"}) {
    EXPECT_EQ(MUST(Parse(text)).String(), text);
  }
}

TEST(URL, KeepsAnEscapedSlashBesideBytesThatNeedEscaping) {
  EXPECT_EQ(MUST(Parse("/a%2Fb|\xC3\xA4")).EscapedPath(), "/a%2Fb%7C%C3%A4");
}

TEST(URL, ForgetsTheWrittenPathOnceThePathChanges) {
  URL url = MUST(Parse("http://h/a%2Fb"));
  url.Path = "c d";
  EXPECT_EQ(url.String(), "http://h/c%20d");
  EXPECT_EQ(url.RequestURI(), "/c%20d");
}

TEST(URL, SaysWhatIsWrong) {
  for (const auto& [text, message] : Pairs{
           {":x", R"(parse ":x": missing protocol scheme)"},
           {"/%zz", R"(parse "/%zz": invalid URL escape "%zz")"},
           {"/a\n", R"(parse "/a\n": invalid control character in URL)"},
           {"http://h:8x", R"(parse "http://h:8x": invalid port ":8x" after host)"},
           {"http://[::1", R"(parse "http://[::1": missing ']' in host)"},
           {"http://a b", R"(parse "http://a b": invalid character " " in host name)"},
           {"http://a%2Fb", R"(parse "http://a%2Fb": invalid URL escape "%2F")"},
           {"http://a\\@b", R"(parse "http://a\\@b": invalid userinfo)"},
           {"1.2.3.4:80", R"(parse "1.2.3.4:80": first path segment in URL cannot contain colon)"},
       }) {
    EXPECT_EQ(Parse(text).Err().Text(), message);
  }
}

TEST(URL, RequestTargetsAreAbsoluteAndHaveNoFragment) {
  EXPECT_EQ(MUST(ParseRequestURI("//a/b#c")).Path, "//a/b#c");
  EXPECT_EQ(MUST(ParseRequestURI("http://h/p")).Host, "h");
  EXPECT_FALSE(ParseRequestURI("").Ok());
  EXPECT_FALSE(ParseRequestURI("a/b").Ok());
}

TEST(URL, ResolvesTheExamplesOfTheStandard) {
  const URL base = MUST(Parse("http://a/b/c/d;p?q"));
  for (const auto& [reference, target] : Pairs{
           {"g:h", "g:h"},
           {"g", "http://a/b/c/g"},
           {"g/", "http://a/b/c/g/"},
           {"/g", "http://a/g"},
           {"//g", "http://g"},
           {"?y", "http://a/b/c/d;p?y"},
           {"#s", "http://a/b/c/d;p?q#s"},
           {"", "http://a/b/c/d;p?q"},
           {".", "http://a/b/c/"},
           {"..", "http://a/b/"},
           {"../..", "http://a/"},
           {"../../../g", "http://a/g"},
           {"g/../h", "http://a/b/c/h"},
           {"..g", "http://a/b/c/..g"},
           {"g?y/../x", "http://a/b/c/g?y/../x"},
           {"x%2Fy//z", "http://a/b/c/x%2Fy//z"},
       }) {
    EXPECT_EQ(base.ResolveReference(MUST(Parse(reference))).String(), target) << reference;
  }
}

TEST(URL, JoinsPaths) {
  EXPECT_EQ(MUST(MUST(Parse("http://h?q")).JoinPath("a//b/")).String(), "http://h/a/b/?q");
  EXPECT_EQ(MUST(MUST(Parse("http://h/x%2Fy/z")).JoinPath("../c")).String(), "http://h/x%2Fy/c");
  EXPECT_EQ(MUST(MUST(Parse("a")).JoinPath("../../b")).String(), "b");
}

TEST(SchemeAndHost, ShowsNothingElse) {
  const std::pair<const char*, const char*> cases[] = {
      {"HTTPS://secret:secret@chat.example.org:8443/secret?secret#secret", "https://chat.example.org:8443"},
      {"https://chat.example.org/secret%zz", "https://chat.example.org"},
      {"https://chat.example.org:secret", ""},
      {"https://secret/%zz@chat.example.org", ""},
      {"chat.example.org/secret", ""},
      {"mailto:secret@example.org", ""},
      {"", ""},
  };
  for (const auto& [address, shown] : cases) {
    EXPECT_EQ(SchemeAndHost(address), shown) << address;
  }
}

TEST(Escape, DependsOnThePlace) {
  EXPECT_EQ(QueryEscape("a b+/'~\xFF"), "a+b%2B%2F%27~%FF");
  EXPECT_EQ(PathEscape("a b+/?"), "a%20b+%2F%3F");
  EXPECT_EQ(MUST(QueryUnescape("a+b%2b")), "a b+");
  EXPECT_EQ(MUST(PathUnescape("a+b%2f")), "a+b/");
  EXPECT_FALSE(QueryUnescape("%4").Ok());
}

TEST(Values, EncodesSortedByName) {
  EXPECT_EQ((Values{{"b", "2"}, {"a", "x y"}, {"b", "1"}, {"B", ""}}).Encode(), "B=&a=x+y&b=2&b=1");
}

TEST(Values, KeepsTheGoodPairsOfAFaultyQuery) {
  Values values;
  const Result<> added = values.AddEncoded("a=1&&bad=%&c;d=2&flag&e=x=y");
  EXPECT_EQ(added.Err().Text(), R"(invalid URL escape "%")");
  EXPECT_EQ(values, (Values{{"a", "1"}, {"flag", ""}, {"e", "x=y"}}));
  EXPECT_FALSE(ParseQuery("a;b").Ok());
}

}  // namespace
}  // namespace lumeris::url
