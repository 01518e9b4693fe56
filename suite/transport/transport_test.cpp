/*
 * Runs InitTransport on temporary folders of certificates and checks the lines it reports, its
 * failures and which servers its transports reach. Init sets both variables, collects the lines
 * and returns them with the result. The trust test also connects to two TLS servers, of which only
 * one has its root in the folder.
 */
#include "suite/transport/transport.h"

#include "base/http/client.h"
#include "base/http/testkit/test_server.h"
#include "base/net/testkit/certificates.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::transport {
namespace {

using testing::ElementsAre;
using testkit::ScopedEnv;
using testkit::TempFolder;

struct Outcome {
  Result<Transports> Made;
  std::vector<std::string> Lines;
};

// With nullopt a variable is unset, which differs from an empty one: only the former is warned
// about.
Outcome Init(const std::optional<std::string>& skips, const std::optional<std::string>& folder,
             const Messages& messages = ServiceMessages) {
  const ScopedEnv skipping(std::string(SkipVerificationKey), skips);
  const ScopedEnv certificates(std::string(CertificateFolderKey), folder);
  std::vector<std::string> lines;
  // Tag puts the level in front, padded so that the texts line up: "[INFO]  " and "[ERROR] ".
  const auto report = [&](linelog::Level level, std::string_view text) {
    lines.push_back(std::string(Tag(level)).append(text));
  };
  Result<Transports> made = InitTransport(report, messages);
  // `report` refers to `lines`, so they may be moved only once InitTransport has returned.
  return {std::move(made), std::move(lines)};
}

TEST(InitTransport, ReadsTheFilesOfTheFolderInOrder) {
  const net::testkit::Authority first;
  const net::testkit::Authority second;
  const net::testkit::Credentials server = first.Issue();
  const TempFolder folder;
  // Text outside the PEM blocks is ignored, and both roots count.
  folder.Write("b.pem", "two authorities\n" + first.Root() + second.Root());
  // The key comes first and is skipped, so this file counts 1.
  folder.Write("a.pem", server.Key + server.Certificate);
  // This has the frame of a certificate but can't be parsed. It costs an error line and no
  // failure, as the other files bring the total to 1 + 2 = 3.
  folder.Write("c.pem", "-----BEGIN CERTIFICATE-----\nTUlJ\n-----END CERTIFICATE-----\n");
  folder.Write(".hidden", "nothing");
  // "TRUE" is not "true", so the folder is still read.
  const Outcome outcome = Init("TRUE", folder.Path());
  EXPECT_OK(outcome.Made);
  EXPECT_THAT(outcome.Lines, ElementsAre("[INFO]  Loaded 0 certificates from file .hidden",  //
                                         "[INFO]  Loaded 1 certificates from file a.pem",    //
                                         "[INFO]  Added a.pem to Root CAs.",                 //
                                         "[INFO]  Loaded 2 certificates from file b.pem",    //
                                         "[INFO]  Added b.pem to Root CAs.",                 //
                                         "[ERROR] Failed to parse cert file c.pem.",         //
                                         "[INFO]  Loaded 0 certificates from file c.pem"));
}

TEST(InitTransport, TrustsNobodyElse) {
  auto answer = [](http::ResponseWriter& writer, http::Request&) { writer.WriteHeader(http::StatusNoContent); };
  const auto known = http::testkit::TestServer::WithTLS(answer);
  const auto stranger = http::testkit::TestServer::WithTLS(answer);
  const TempFolder folder;
  folder.Write("known.pem", known.Root());
  // A failed TLS handshake makes Get fail, so this tells whether the transport accepts the
  // server's certificate.
  const auto reaches = [](const http::Sender& transport, const http::testkit::TestServer& server) {
    return http::Client{.Transport = transport}.Get({}, server.URL()).Ok();
  };

  const Transports careful = MUST(Init("", folder.Path()).Made);
  EXPECT_TRUE(reaches(careful.DefaultTransport, known));
  EXPECT_FALSE(reaches(careful.DefaultTransport, stranger));
  EXPECT_TRUE(reaches(careful.LocalAccessTransport, stranger));
  EXPECT_EQ(careful.For("localhost"), careful.LocalAccessTransport);
  EXPECT_EQ(careful.For("Localhost"), careful.DefaultTransport);

  // The folder is not read when verification is skipped, so its absence neither fails nor adds a
  // line.
  const Outcome trusting = Init("true", "/nowhere");
  EXPECT_TRUE(reaches((*trusting.Made).DefaultTransport, stranger));
  EXPECT_THAT(trusting.Lines, testing::IsEmpty());
}

TEST(InitTransport, FailsWithNobodyToTrust) {
  const std::string nobody(ServiceMessages.NoCertificate);
  const TempFolder empty;
  // The first row lacks both variables, yet only one is named, because the check stops at the
  // first. A missing folder and an empty one fail alike, without a line.
  const struct {
    std::optional<std::string> Skips;
    std::optional<std::string> Folder;
    std::vector<std::string> Lines;
  } cases[] = {
      {std::nullopt, std::nullopt, {"[WARN]  Environment variable: QZT_QJ_SKIP_CA_CERT_VERIFICATION is not set."}},
      {"yes", std::nullopt, {"[WARN]  Environment variable: QZT_QJ_CA_CERT_DIR is not set."}},
      {"", "", {}},
      {"TRUE", "/nowhere", {}},
      {"", empty.Path(), {}},
  };
  for (const auto& [skips, folder, lines] : cases) {
    const Outcome outcome = Init(skips, folder);
    EXPECT_FAILS(outcome.Made, nobody);
    EXPECT_EQ(outcome.Lines, lines);
  }
  EXPECT_FAILS(Init("", "", ToolMessages).Made,
               "TZRM61053-E Verification is enabled but no certificate is registered.");
}

TEST(InitTransport, FailsAtTheFirstUnreadableFile) {
  const TempFolder folder;
  // This makes b a folder. It comes before c.pem and can't be read as a file, so loading ends
  // before c.pem gets a line.
  folder.Write("b/c.pem", "");
  folder.Write("c.pem", "");
  const Outcome outcome = Init("", folder.Path());
  EXPECT_FAILS(outcome.Made, "Failed to read cert file " + folder / "b" + ".");
  EXPECT_THAT(outcome.Lines, testing::IsEmpty());
  EXPECT_FAILS(Init("", folder.Path(), ToolMessages).Made,
               "TZRM61054-E Failed to read certtificate file " + folder / "b" + ".");
}

}  // namespace
}  // namespace lumeris::transport
