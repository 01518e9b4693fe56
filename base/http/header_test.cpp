/*
 * Pins down how headers, cookies, dates, media types and requests read and write their texts. Most
 * tests pack several edge cases into one input, so an expected value often stands for more than
 * one rule.
 */
#include "base/http/header.h"

#include <gtest/gtest.h>

#include "base/http/content/content_type.h"
#include "base/http/content/date.h"
#include "base/http/cookie.h"
#include "base/http/request.h"

namespace lumeris::http {
namespace {

using Views = std::vector<std::string_view>;

TEST(Header, KeepsOrderAndCanonicalNames) {
  Header header{{"x-real-IP", "1"}, {"accept", "a"}, {"ACCEPT", "b"}};
  // Stays in lower case in the list, yet the lookup of "X-Odd" below finds it.
  header.AddVerbatim("x-odd", "2");
  EXPECT_EQ(header.begin()->Name, "X-Real-Ip");
  EXPECT_EQ(std::prev(header.end())->Name, "x-odd");
  EXPECT_EQ(header.Values("Accept"), (Views{"a", "b"}));
  EXPECT_EQ(header.Get("X-Odd"), "2");

  header.SetAll({{"Accept", "c"}, {"Accept", "d"}});
  header.Set("X-ODD", "3");
  header.Del("X-Real-IP");
  // The comparison covers order and letter case too: `Set` has put a canonical "X-Odd" at the end
  // in place of "x-odd", and both old "Accept" values are gone.
  EXPECT_EQ(header, (Header{{"Accept", "c"}, {"Accept", "d"}, {"X-Odd", "3"}}));
}

TEST(Header, ViewsSurviveChangesAndCopiesStandAlone) {
  auto header = std::make_unique<Header>();
  header->Set("First", "value");
  const std::string_view first = header->Get("First");
  // The filler adds up to 499,500 bytes, which forces many new blocks, while each round also sets
  // a field from a view of its own old value.
  for (int i = 0; i < 1000; ++i) {
    header->Set("First", header->Get("First"));
    header->Add("Filler", std::string(i, 'x'));
  }
  EXPECT_EQ(first, "value");

  const Header copy = *header;
  // Destroys the original, so that a copy whose views still pointed into it would show.
  header.reset();
  EXPECT_EQ(copy.Get("First"), "value");
}

TEST(Header, FindsTokensInLists) {
  const Header header{{"Connection", "keep-alive"}, {"Connection", "TE ,\tUpgrade"}};
  EXPECT_TRUE(header.HasToken("connection", "upgrade"));
  // Whole elements are compared, so the start of "keep-alive" is no match.
  EXPECT_FALSE(header.HasToken("Connection", "keep"));
}

TEST(Cookie, ReadsTheWellFormedOnesOfARequest) {
  Header header{{"Cookie", R"(a=1; bad name=2;b="x y"; a=3; c=\; d)"}};
  AddCookie(header, "e", "=");
  // Left out are "bad name", which has a space in its name, and "c", whose value is a backslash.
  // Quotes around a value go, a name without "=" gets an empty value, and a name that comes twice
  // stays twice.
  EXPECT_EQ(ReadCookies(header), (std::vector<Cookie>{{"a", "1"}, {"b", "x y"}, {"a", "3"}, {"d", ""}, {"e", "="}}));
  EXPECT_EQ(FindCookie(header, "a"), "1");
  // Unlike the names of header fields, those of cookies depend on letter case.
  EXPECT_EQ(FindCookie(header, "A"), std::nullopt);
}

TEST(Cookie, AllAttributesRoundTrip) {
  const Cookie cookie{"id", "7", "/app", "example.com", Time::FromUnix(784111777), -1, true, true, SameSite::None};
  Header header;
  SetCookie(header, cookie);
  // The space makes this name no token, so the header must still hold one field below.
  SetCookie(header, {.Name = "no token"});
  EXPECT_EQ(header.Values("Set-Cookie"),
            Views{"id=7; Path=/app; Domain=example.com; Expires=Sun, 06 Nov 1994 08:49:37 GMT; Max-Age=0; HttpOnly; "
                  "Secure; SameSite=None"});
  // The age of -1 is written as "Max-Age=0" and has to come back as -1 for the two to be equal.
  EXPECT_EQ(ReadSetCookies(header), std::vector{cookie});
}

TEST(Date, ReadsAllThreeForms) {
  for (const char* text :
       {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994"}) {
    // A text that can't be parsed becomes the zero time and fails the comparison, with the text in
    // the message. The second form has a two-digit year, which must be read as 1994.
    EXPECT_EQ(ParseDate(text).value_or(Time()).Unix(), 784111777) << text;
  }
  EXPECT_FALSE(ParseDate("-1"));
}

TEST(MediaType, ReadsParameters) {
  // A semicolon within quotes does not end a parameter, an escaped quote loses its backslash, but
  // the one in "C:\dir" stays. The extended "t*" wins over the plain "t", and a semicolon at the
  // end is allowed.
  const MediaType type =
      MUST(ParseMediaType(R"(Form-Data ; NAME = a;q="x;\"y\"" ; filename="C:\dir"; t=1; t*=UTF-8''%C3%A4;)"));
  EXPECT_EQ(type.Type, "form-data");
  EXPECT_EQ(type.Param("name"), "a");
  EXPECT_EQ(type.Param("q"), R"(x;"y")");
  EXPECT_EQ(type.Param("filename"), R"(C:\dir)");
  EXPECT_EQ(type.Param("t"), "ä");

  // The last text names one parameter twice, as "x" and "X", which differ only in letter case.
  for (const char* text :
       {"", "a/", "a b", "a/b/c", "a/b; x", "a/b; x=", "a/b; x=\"1", "a/b; x=1 y=2", "a/b; x=1; X=2"}) {
    EXPECT_FALSE(ParseMediaType(text).Ok()) << text;
  }
}

TEST(Request, CarriesBasicCredentials) {
  Request request;
  request.SetBasicAuth("Aladdin", "open:sesame");
  // The password has a colon of its own, so only the first colon may separate it from the user.
  EXPECT_EQ(request.BasicAuth(), (Credentials{"Aladdin", "open:sesame"}));
  for (const char* value : {"", "Bearer YTpi", "Basic !", "Basic YQ=="}) {
    request.Header.Set("Authorization", value);
    EXPECT_FALSE(request.BasicAuth()) << value;
  }
}

TEST(Request, CanSendItsBodyAgain) {
  const Request request = MUST(NewRequest({}, "POST", "http://h/", "body"));
  EXPECT_EQ(request.ContentLength, 4);
  EXPECT_EQ(MUST(io::ReadAll(*request.Body)), "body");
  // The first body has been read to its end by now, so this one must start afresh.
  EXPECT_EQ(MUST(io::ReadAll(*request.GetBody())), "body");
  // A method with a space in it is no token.
  EXPECT_FALSE(NewRequest({}, "GET /", "http://h/").Ok());
}

TEST(Request, KeepsThePasswordOfAMalformedURLOutOfItsError) {
  // In the second URL the slash ends the host part, so the start of the password stands where a
  // port would. An error that quotes the bad port would give it away.
  for (const std::string_view url : {"http://me:hunter2@h:port", "http://me:hunter2/3@h", "http://me:hunter2%@h"}) {
    EXPECT_FALSE(NewRequest({}, "GET", url).Err().Text().contains("hunter")) << url;
  }
  // Without credentials in the URL, the error does show the text at fault.
  EXPECT_TRUE(NewRequest({}, "GET", "http://h:port").Err().Text().contains("h:port"));
}

}  // namespace
}  // namespace lumeris::http
