// The client and the reverse proxy against other people's servers: nginx and tinyproxy.

#include "base/crypto/random.h"
#include "base/http/client.h"
#include "base/http/proxy/reverse_proxy.h"
#include "base/http/testkit/calls.h"
#include "base/http/testkit/nginx.h"
#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/net/testkit/certificates.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

using lumeris::testkit::FreePort;
using lumeris::testkit::Process;
using testing::HasSubstr;
using testkit::BodyOf;
using testkit::OutgoingRequest;

constexpr std::string_view NginxConfiguration = R"(
server {
  listen 127.0.0.1:%d;
  listen 127.0.0.1:%d ssl;
  ssl_certificate server.pem;
  ssl_certificate_key server.key;
  ssl_client_certificate root.pem;
  ssl_verify_client optional;
  root files;
  gzip on;
  gzip_types *;
  client_max_body_size 4m;
  keepalive_requests 3;
  location / { dav_methods PUT; }
  location /moved { return 307 /uploaded; }
  location /count { return 200 $connection_requests; }
  location /peer { return 200 "$ssl_client_verify $ssl_protocol via=$http_via auth=$http_proxy_authorization"; }
})";

constexpr std::string_view TinyproxyConfiguration = R"(
Port %d
Listen 127.0.0.1
Timeout 60
LogLevel Info
BasicAuth user secret
ViaProxyName "tiny"
)";

class ClientPeersTest : public testing::Test {
 protected:
  ClientPeersTest() {
    const net::testkit::Credentials credentials = authority.Issue();
    folder.Write("server.pem", credentials.Certificate);
    folder.Write("server.key", credentials.Key);
    folder.Write("root.pem", authority.Root());
    folder.Write("files/large", large);
    nginx.emplace(folder, text::Format(NginxConfiguration, plainPort, securePort));
    tls.RootCAs.emplace().AppendCertsFromPEM(authority.Root());
  }

  std::string Plain(std::string_view path) const { return text::Format("http://127.0.0.1:%d%s", plainPort, path); }
  std::string Secure(std::string_view path) const { return text::Format("https://localhost:%d%s", securePort, path); }

  const std::string large = crypto::RandomText(3 << 20);
  const int plainPort = FreePort();
  const int securePort = FreePort();
  const net::testkit::Authority authority;
  const lumeris::testkit::TempFolder folder;
  std::optional<testkit::Nginx> nginx;
  net::TLSConfig tls;
};

TEST_F(ClientPeersTest, DownloadsAndKeepsConnections) {
  const Client client{.Transport = NewTransport({.TLS = tls})};
  for (const std::string& base : {Plain(""), Secure("")}) {
    const Result<Response> packed = client.Get({}, base + "/large");
    EXPECT_EQ(packed->ContentLength, UnknownLength);
    EXPECT_TRUE(MUST(BodyOf(packed)) == large);

    const Result<Response> part = client.Do(OutgoingRequest("GET", base + "/large", {{"Range", "bytes=5-9"}}));
    EXPECT_EQ(part->Status, "206 Partial Content");
    EXPECT_EQ(MUST(BodyOf(part)), large.substr(5, 5));

    EXPECT_EQ(MUST(BodyOf(client.Get({}, base + "/count"))), "3");
    EXPECT_EQ(MUST(BodyOf(client.Get({}, base + "/count"))), "1");
    EXPECT_EQ(client.Do(OutgoingRequest("HEAD", base + "/large"))->ContentLength, std::ssize(large));
  }
}

TEST_F(ClientPeersTest, Uploads) {
  const Client client{.Transport = NewTransport({.TLS = tls, .ExpectContinueTimeout = 1h})};
  Request chunked = OutgoingRequest("PUT", Secure("/uploaded"));
  chunked.Body = std::make_shared<io::StringReader>(large);
  const Header expecting{{"Expect", "100-continue"}};

  for (const Request& request : {chunked, OutgoingRequest("PUT", Plain("/uploaded"), expecting, large),
                                 OutgoingRequest("PUT", Secure("/moved"), {}, large)}) {
    EXPECT_EQ(client.Do(request)->StatusCode, StatusCreated);
    EXPECT_TRUE(MUST(os::ReadFile(folder / "files/uploaded")) == large);
    ASSERT_OK(os::Remove(folder / "files/uploaded"));
  }
  for (const Header& header : {Header(), expecting}) {
    EXPECT_EQ(client.Do(OutgoingRequest("PUT", Plain("/uploaded"), header, large + large))->StatusCode, 413);
  }
}

TEST_F(ClientPeersTest, ShowsItsCertificate) {
  const net::testkit::Credentials own = authority.Issue();
  tls.Certificate = MUST(net::KeyPair::FromPEM(own.Certificate, own.Key));
  tls.MaxVersion = net::TLSVersion::V12;
  EXPECT_THAT(MUST(BodyOf(Client{.Transport = NewTransport({.TLS = tls})}.Get({}, Secure("/peer")))),
              HasSubstr("SUCCESS TLSv1.2"));
}

TEST_F(ClientPeersTest, GoesThroughAProxy) {
  const int port = FreePort();
  Process tinyproxy({{"tinyproxy", "-d", "-c", folder.Write("tiny.conf", text::Format(TinyproxyConfiguration, port))}});
  tinyproxy.AwaitOutput("Starting main loop");
  const auto through = [&](std::string_view user) {
    const url::URL proxy = MUST(url::Parse(text::Format("http://%s@127.0.0.1:%d", user, port)));
    return Client{.Transport = NewTransport({.Proxy = [proxy](const url::URL&) { return proxy; }, .TLS = tls})};
  };

  const Client client = through("user:secret");
  EXPECT_THAT(MUST(BodyOf(client.Get({}, Plain("/peer")))), HasSubstr("via=1.1 tiny"));
  EXPECT_THAT(MUST(BodyOf(client.Get({}, Secure("/peer")))), testing::EndsWith(" via= auth="));
  tinyproxy.AwaitOutput(text::Format("CONNECT localhost:%d", securePort));
  EXPECT_TRUE(MUST(BodyOf(client.Get({}, Secure("/large")))) == large);
  EXPECT_EQ(MUST(BodyOf(client.Get({}, Secure("/count")))), "3");

  const Result<Response> refused = through("user:wrong").Get({}, Secure("/peer"));
  EXPECT_FAILS(refused, HasSubstr(text::Format("proxy tcp 127.0.0.1:%d: tunnel refused: 40", port)));
}

TEST_F(ClientPeersTest, ReverseProxyCarriesLargeBodiesForCurl) {
  const url::URL target = MUST(url::Parse(Secure("")));
  const auto director = [&](Request& request) {
    request.URL.Scheme = target.Scheme;
    request.URL.Host = target.Host;
    return Direction::Forward;
  };
  const ReverseProxy proxy{.Director = director, .Transport = NewTransport({.TLS = tls}), .FlushInterval = 1ms};
  const auto front =
      testkit::TestServer::WithTLS([&](ResponseWriter& writer, Request& request) { proxy.ServeHTTP(writer, request); });

  for (const std::string protocol : {"--http1.1", "--http2"}) {
    const auto curl = [&](const std::string& option, const std::string& value) {
      return lumeris::testkit::Run({{"curl", "--silent", "--show-error", "--fail", "--insecure", "--noproxy", "*",
                                     "--compressed", protocol, option, value, front.URL() + "/copy" + protocol}});
    };
    EXPECT_EQ(curl("--upload-file", folder / "files/large").Output, "");
    EXPECT_EQ(curl("--output", folder / "download").Output, "");
    EXPECT_TRUE(MUST(os::ReadFile(folder / "download")) == large);
  }
}

}  // namespace
}  // namespace lumeris::http
