/*
 * Compares the hash, the errors for faulty URLs and the names of the choices with exact texts.
 */
#include "pkg/services/ngalert/models/admin_configuration.h"

#include "base/crypto/hash.h"
#include "base/testkit/expect.h"
#include "base/url/url.h"

namespace lumeris::ngalert::models {
namespace {

TEST(AdminConfiguration, IsHashedByItsURLs) {
  EXPECT_EQ(AdminConfiguration().AsSHA256(), crypto::Sha256Hex("[]"));
  AdminConfiguration configuration{.Alertmanagers = {"http://a", "http://b"}};
  EXPECT_EQ(configuration.AsSHA256(), crypto::Sha256Hex("[http://a http://b]"));
}

TEST(AdminConfiguration, NamesTheFirstFaultyURLWithoutItsCredentials) {
  // A relative reference passes, so `Validate` demands neither a scheme nor a host.
  EXPECT_OK(AdminConfiguration{.Alertmanagers = {"http://u:p@a:9093/x", "relative"}}.Validate());
  // In turn: a slash in the password, a bad escape, a bad escape without a scheme, and a URL
  // without "@", for which the parser's own message is kept.
  const std::pair<std::string_view, std::string_view> faults[] = {
      {"http://u:p/x@a:9093", R"(parse "http://xxxxx@a:9093": invalid URL)"},
      {"http://u:p%zz@a", R"(parse "http://xxxxx@a": invalid URL)"},
      {"//u:p%zz@a:9093", R"(parse "xxxxx@a:9093": invalid URL)"},
      {"http://a:b", R"(parse "http://a:b": invalid port ":b" after host)"},
  };
  for (const auto& [url, message] : faults) {
    // The good URL comes first, so the check has to go on past it to the faulty one.
    EXPECT_FAILS(AdminConfiguration{.Alertmanagers = {"http://fine", std::string(url)}}.Validate(),
                 std::string(message));
  }
}

TEST(AlertmanagersChoice, HasExactNames) {
  for (const auto choice : {AlertmanagersChoice::All, AlertmanagersChoice::Internal, AlertmanagersChoice::External}) {
    EXPECT_EQ(MUST(StringToAlertmanagersChoice(String(choice))), choice);
  }
  // 3 is one past the last choice.
  EXPECT_EQ(String(AlertmanagersChoice{3}), "");
  EXPECT_FAILS(StringToAlertmanagersChoice("External"), "invalid alertmanager choice");
}

}  // namespace
}  // namespace lumeris::ngalert::models
