/*
 * Runs ValidateURL over a table of types and addresses. A row that succeeds is checked by its
 * scheme and host, and a refusal by its whole text and by the type of its payload.
 */
#include "pkg/services/datasources/validation.h"

#include "base/testkit/expect.h"

namespace lumeris::datasources {
namespace {

TEST(DataSourceURL, GetsASchemeAndIsReadByItsType) {
  const struct {
    std::string_view type;
    std::string_view url;
    std::string_view scheme;  ///< Empty for a refusal, whose text is in `host`.
    std::string_view host;
  } cases[] = {
      {"mysql", "db:3306", "http", "db:3306"},
      {"prometheus", "https://db:9090/path", "https", "db:9090"},
      {"x", "db:8080/a://b", "http", "db:8080"},
      {"testdata", "", "http", ""},
      {"Prometheus", "", "http", ""},
      {"prometheus", "  ", "", R"(validation of data source URL "" failed: empty URL string)"},
      {"x", "http://a b", "",
       R"(validation of data source URL "http://a b" failed: parse "http://a b": )"
       R"(invalid character " " in host name)"},
      {"x", "ann:pw/d@db", "", R"(validation of data source URL "http://ann:xxxxx@db" failed: invalid URL)"},
      {"MsSQL", R"(db\sql01:1433;database=x)", "sqlserver", R"(db\sql01:1433;database=x)"},
      {"mssql", "db", "sqlserver", "db"},
      {"mssql", "db:port", "",
       R"(validation of data source URL "db:port" failed: unrecognized MSSQL URL format: "db:port")"},
      {"mssql", "sqlserver://db", "",
       R"(validation of data source URL "sqlserver://db" failed: unrecognized MSSQL URL format: "sqlserver://db")"},
  };
  for (const auto& [type, url, scheme, host] : cases) {
    SCOPED_TRACE(text::Format("%s %q", type, url));
    const Result<url::URL> valid = ValidateURL(type, url);
    if (scheme.empty()) {
      EXPECT_FAILS(valid, std::string(host));
      // Ok is asked first, so that an unexpected success fails the test without its error being
      // read.
      EXPECT_NE(valid.Ok() ? nullptr : valid.Err().As<URLValidationError>(), nullptr);
    } else {
      EXPECT_EQ(MUST(valid).Scheme, scheme);
      EXPECT_EQ(MUST(valid).Host, host);
    }
  }
}

}  // namespace
}  // namespace lumeris::datasources
