#include "pkg/infra/tracing/tracingimpl/testkit/peer.h"

#include "base/json/json.h"

namespace lumeris::tracing::testkit {

Peer::Peer(const std::string& kind)
    : process({.Arguments = {"/usr/bin/python3", "pkg/infra/tracing/tracingimpl/testdata/peer.py", kind,
                             generated.Path()}}),
      port(NextReport("port ").NumberText()) {}

json::Value Peer::NextReport(std::string_view word) {
  constexpr std::string_view End = " end\n";
  process.AwaitOutput(word);
  const std::string output = process.AwaitOutput(End);
  const size_t start = output.find(word, taken) + word.size();
  taken = output.find(End, start);
  return MUST(json::Unmarshal<json::Value>(output.substr(start, taken - start)));
}

}  // namespace lumeris::tracing::testkit
