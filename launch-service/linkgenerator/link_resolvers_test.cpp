/*
 * Runs the resolvers against a test server and compares what they return. The storage resolvers
 * share one table, in which Resolve shortens links and errors to a single line of text; the two
 * functions that take a finished signature are compared with full addresses.
 */
#include "launch-service/linkgenerator/link_resolvers.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "launch-service/testkit/ardentix_server.h"
#include "launch-service/ujrw/coded_error.h"

namespace lumeris::linkgenerator {
namespace {

// In the form that Resolve gives to failures, with the status in front of the message.
constexpr std::string_view CtDelta =
    R"(400 You might click "E2E" on the chart of C/T Delta. Launching E2E from C/T Delta is not supported. )"
    "Please launch the chart of a storage resource (e.g. CLPR).";

class LinkResolversTest : public testing::Test {
 protected:
  /// "TYPE ID ID...", or "STATUS MESSAGE" of a failure.
  std::string Resolve(StorageLinkResolver* resolver, std::string_view name) const {
    // The serial number has a space in it, so each expected signature also shows the escaping, as
    // "S%201".
    const Result<std::string> link = resolver({}, log, {executor, "S 1"}, name);
    if (!link) {
      return text::Format("%d %s", ujrw::CodeOf(link.Err()), link.Err().Text());
    }
    std::string_view rest = *link;
    // Takes off what all analytics links have in common. If it's missing, the test fails and
    // prints the whole link.
    EXPECT_TRUE(text::ConsumePrefix(rest, server.URL() + "/main.htm?module=analytics&param%5BbasePointNodeType%5D="))
        << *link;
    // Turns each ID parameter into a space, so that a link with two ports reads "STORAGE_PORT ID
    // ID". The signatures themselves stay escaped.
    return text::ReplaceAll(rest, "&param%5BbasePointNodeID%5D%5B%5D=", " ");
  }

  // Members are initialized in the order of their declaration. The log needs the output, and the
  // executor needs the server, the client and the log, so they have to come after these.
  launch_service::testkit::ArdentixServer server;
  const http::Client client;
  mutable io::StringWriter output;
  const linelog::LineWriter log{output};
  const ujrw::UjrwExecutor executor{client, log, {.Url = server.URL(), .Token = "token"}};
};

TEST_F(LinkResolversTest, LeadToPartsOfStorageSystems) {
  // The only object on the server. It lets "MPB-3" be found, while the well-formed "MPB-4" gets as
  // far as the query and ends with 404.
  server.AddObject({.Signature = "raidMPB#S 1-MPB-3", .StorageSerial = "S 1", .Attributes = {{"mpbId", "3"}}});
  // Some cases show where parsing stops. "CL1-CL2-A" gives only "CL1-C", because the "C" is used
  // up as the port's letter and "L2-A" has no "CL" left. "Pool(7) " fails because the space after
  // the parenthesis means that the name doesn't end with one. "1-10-3" has a single pair and so
  // remains whole.
  const struct {
    StorageLinkResolver* Resolver;
    std::string Name;
    std::string Want;
  } cases[] = {
      {ResolveStorageLink, "", "STORAGE raidStorage%23S%201"},
      {ResolveStorageCacheLink, "CLPR3x", "STORAGE_CACHE raidClpr%23S%201-3"},
      {ResolveStorageCacheLink, "007", "STORAGE_CACHE raidClpr%23S%201-007"},
      {ResolveStorageCacheLink, "CLPR", "400 cache id CLPR is invalid"},
      {ResolveStorageCacheLink, "3x", "400 cache id 3x is invalid"},
      {ResolveStorageCacheLink, "9223372036854775808", "400 cache id 9223372036854775808 is invalid"},
      {ResolveStorageCacheLink, "c/t delta", std::string(CtDelta)},
      {ResolveStorageParitygroupLink, "1-1", "STORAGE_PG raidPG%23S%201-01-01"},
      {ResolveStorageParitygroupLink, "1-10-3", "STORAGE_PG raidPG%23S%201-01-10-03"},
      {ResolveStorageParitygroupLink, "1-1,12-123 4",
       "STORAGE_PG raidPG%23S%201-01-01 raidPG%23S%201-12-123 raidPG%23S%201-01-01%2C12-123%2004"},
      {ResolveStorageParitygroupLink, "E1-1", "STORAGE_PG raidPG%23S%201-E01-01"},
      {ResolveStorageParitygroupLink, "", "STORAGE_PG raidPG%23S%201-"},
      {ResolveStoragePoolLink, "Pool (1)(12)", "STORAGE_POOL raidPool%23S%201-12"},
      {ResolveStoragePoolLink, "Pool 7", "400 pool name Pool 7 is invalid"},
      {ResolveStoragePoolLink, "Pool(7) ", "400 pool name Pool(7)  is invalid"},
      {ResolveStoragePoolLink, "Pool()", "400 pool name Pool() is invalid"},
      {ResolveStoragePoolLink, "C/T Delta", "400 pool name C/T Delta is invalid"},
      {ResolveStoragePortLink, "CL1-A,CL12-BC CLCL3-C",
       "STORAGE_PORT raidPort%23S%201-CL1-A raidPort%23S%201-CL12-B "
       "raidPort%23S%201-CL3-C"},
      {ResolveStoragePortLink, "CL1-CL2-A", "STORAGE_PORT raidPort%23S%201-CL1-C"},
      {ResolveStoragePortLink, "cl1-a", "400 no port names specified in cl1-a. One or more ports must be specified."},
      {ResolveStoragePortLink, "C/T DELTA", std::string(CtDelta)},
      {ResolveStorageProcessorLink, "MPB-3", "STORAGE_MP raidMPB%23S%201-MPB-3"},
      {ResolveStorageProcessorLink, "MPB-4", "404 no signature is matched."},
      {ResolveStorageProcessorLink, "MPB", "400 invalid processor name MPB is specified."},
      {ResolveStorageProcessorLink, "C/T Delta", std::string(CtDelta)},
  };
  for (const auto& [resolver, name, want] : cases) {
    // The name is printed with a mismatch, since all cases fail at this same line.
    EXPECT_EQ(Resolve(resolver, name), want) << name;
  }
}

TEST_F(LinkResolversTest, LeadToObjectsBySignature) {
  // The "#", the space, "+" and "&" each have a meaning of their own in a URL, so each must come
  // out escaped.
  const ujrw::UjrwLaunchInfo target{executor, "vm#a b+c&d"};
  EXPECT_EQ(ResolveArdentixE2ELink(target, "VIRTUAL_MACHINE"),
            server.URL() +
                "/main.htm?module=analytics&param%5BbasePointNodeType%5D=VIRTUAL_MACHINE"
                "&param%5BbasePointNodeID%5D%5B%5D=vm%23a%20b%2Bc%26d");
  EXPECT_EQ(ResolveDetailViewLaunchLink(target), server.URL() + "/detailviewlaunch.htm?signature=vm%23a%20b%2Bc%26d");
}

}  // namespace
}  // namespace lumeris::linkgenerator
