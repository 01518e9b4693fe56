#include "base/http/proxy/forward_proxy.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::http {
namespace {

std::string ProxyFor(const ProxyFunc& find, std::string_view target) {
  const std::optional<url::URL> proxy = MUST(find(MUST(url::Parse(target))));
  return proxy ? proxy->String() : "direct";
}

TEST(ProxyByRules, ExemptsWhatNoProxyNames) {
  const struct {
    std::string noProxy;
    std::string_view target;
    bool direct;
  } cases[] = {
      {"", "http://example.org", false},
      {"", "http://LOCALHOST:3000", true},
      {"", "http://127.0.0.2", true},
      {"", "http://[::1]:80", true},
      {"*", "http://192.0.2.1", true},
      {"a.test, Example.org ,", "http://example.ORG.", true},
      {"example.org", "http://www.example.org", true},
      {"example.org", "http://notexample.org", false},
      {".example.org", "http://example.org", false},
      {"*.example.org", "http://www.example.org", true},
      {"example.org:80", "http://example.org", true},
      {"example.org:80", "http://example.org:81", false},
      {"10.0.0.0/8", "http://10.1.2.3:9090", true},
      {"10.0.0.0/8", "http://11.1.2.3", false},
      {"2.1", "http://192.0.2.1", false},
      {"192.0.2.1:81", "http://192.0.2.1", false},
      {"2001:db8::1", "http://[2001:db8:0::1]:81", true},
      {"[2001:db8::1]:81", "http://[2001:db8::1]:81", true},
      {".", "http://example.org", false},
  };
  for (const auto& example : cases) {
    const ProxyFunc find = ProxyByRules({.HTTPProxy = "proxy:3128", .NoProxy = example.noProxy});
    EXPECT_EQ(ProxyFor(find, example.target), example.direct ? "direct" : "http://proxy:3128")
        << example.noProxy << " " << example.target;
  }
}

TEST(ProxyByRules, FailsRatherThanBypassAnUnreadableProxy) {
  const ProxyFunc find = ProxyByRules({.HTTPSProxy = "http://user:secret%zz@proxy"});
  EXPECT_FAILS(find(MUST(url::Parse("https://example.org"))), "invalid proxy address");
  EXPECT_EQ(ProxyFor(find, "http://example.org"), "direct");
}

TEST(ProxyFromEnvironment, PrefersTheUpperCaseNames) {
  const testkit::ScopedEnv variables[] = {
      {"HTTP_PROXY", "upper:1"},          {"http_proxy", "lower:1"},  {"HTTPS_PROXY", ""},
      {"https_proxy", "https://lower:2"}, {"NO_PROXY", std::nullopt}, {"no_proxy", "inner.test"},
  };
  const ProxyFunc find = ProxyFromEnvironment();
  EXPECT_EQ(ProxyFor(find, "http://example.org"), "http://upper:1");
  EXPECT_EQ(ProxyFor(find, "https://example.org"), "https://lower:2");
  EXPECT_EQ(ProxyFor(find, "https://db.inner.test"), "direct");
}

}  // namespace
}  // namespace lumeris::http
