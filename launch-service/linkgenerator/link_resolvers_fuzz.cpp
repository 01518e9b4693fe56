/*
 * Feeds arbitrary bytes as a name to the query builders and to the link resolvers that need no
 * server, and traps if a result has another shape than expected. CheckQuery runs the pattern
 * inside a query against the name, and CheckLink takes a link apart again. Names that are refused
 * with an error are skipped, since refusing is a valid outcome.
 */
#include <cstdint>

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "base/url/url.h"
#include "launch-service/linkgenerator/link_resolvers.h"
#include "launch-service/ujrw/ostrel_query.h"

namespace lumeris {
namespace {

void Require(bool holds) {
  if (!holds) {
    __builtin_trap();
  }
}

/// The body holds a query that selects what has the name, and nothing that is longer.
void CheckQuery(std::string_view body, std::string_view start, std::string_view end, const std::string& name) {
  const auto document = MUST(json::Unmarshal<json::Value>(body));
  // A name that broke out of its JSON string could add a member.
  Require(document.Size() == 3);
  const std::string query(document["query"].AsString().value());
  std::string_view pattern = query;
  Require(text::ConsumePrefix(pattern, start) && text::ConsumeSuffix(pattern, end));
  // With "(?s)" a dot matches line breaks too, which a name of arbitrary bytes may contain.
  const auto regex = regex::Regex::MustCompile(text::Concat("(?s)", pattern));
  // One more character at either end must spoil the match, which shows that the pattern is
  // anchored on both sides.
  Require(regex.Matches(name) && !regex.Matches(name + "x") && !regex.Matches("x" + name));
}

/// The link has nothing but the server's address, a type and signatures that begin like that.
void CheckLink(std::string_view link, std::string_view signatureStart) {
  const url::URL parsed = MUST(url::Parse(link));
  const url::Values parameters = MUST(url::ParseQuery(parsed.RawQuery));
  // The three are module, node type and node ID. An unescaped "&" or "#" in a name could add a
  // parameter or a fragment.
  Require(parsed.Host == "server" && parsed.Fragment.empty() && parameters.size() == 3);
  for (const std::string& signature : parameters.GetAll("param[basePointNodeID][]")) {
    Require(signature.starts_with(signatureStart));
  }
}

}  // namespace
}  // namespace lumeris

// Whatever a dashboard sends stays a value in links and queries.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string name(reinterpret_cast<const char*>(data), size);
  const Time now = Time::FromUnix(0);
  if (const auto query = ujrw::QueryForSignature(name, now)) {
    // What stands before the first "#" selects the type: for "vm#1" the query has to start with
    // "vm[=__sig__ rx ".
    CheckQuery(*query, text::Concat(text::Cut(name, "#").Before, "[=__sig__ rx "), "]", name);
  }
  if (const auto queries = ujrw::QueriesForProcessor(name, "1", now)) {
    // The "any" stands for text that the pattern must allow between the serial number and the
    // processor's name.
    CheckQuery(queries->at(0), "raidMPB[=__sig__ rx ", R"(]/&raidStorage[=serialNumber rx ^\Q1\E$])",
               "raidMPB#1-any" + name);
  }

  io::StringWriter output;
  const linelog::LineWriter log(output);
  const http::Client client;
  const ujrw::UjrwLaunchInfo storage{{client, log, {.Url = "https://server"}}, "1"};
  // This resolver can't fail, so its link is checked for every input, and the signature must start
  // with the name itself.
  CheckLink(linkgenerator::ResolveArdentixE2ELink({storage.Ujrw, name}, "HOST"), name);
  const std::pair<linkgenerator::StorageLinkResolver*, std::string_view> resolvers[] = {
      {linkgenerator::ResolveStorageCacheLink, "raidClpr#1-"},
      {linkgenerator::ResolveStorageParitygroupLink, "raidPG#1-"},
      {linkgenerator::ResolveStoragePoolLink, "raidPool#1-"},
      {linkgenerator::ResolveStoragePortLink, "raidPort#1-CL"},
  };
  for (const auto& [resolve, start] : resolvers) {
    if (const Result<std::string> link = resolve({}, log, storage, name)) {
      CheckLink(*link, start);
    }
  }
  return 0;
}
