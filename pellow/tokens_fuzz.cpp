/*
 * Feeds arbitrary bytes to the client as a server's answer, twice, cut into packets of different
 * sizes, and aborts if the results differ. Server wraps the bytes in packet headers, Read runs a
 * query on a fresh connection over it, and ReadAll writes columns, rows and the output value to a
 * string for comparison.
 */
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "base/net/testkit/fake_conn.h"
#include "base/text/format.h"
#include "pellow/conn.h"

namespace {

using namespace lumeris;

/// Sends one answer in packets of the same size, then hangs up.
class Server final : public net::testkit::FakeConn {
 public:
  Server(std::string_view answer, size_t packetSize) {
    constexpr size_t HeaderSize = 8;
    do {
      // The packet size must exceed the header's 8 bytes, or the loop would make no progress. An
      // empty answer still gives one packet, marked as last.
      const std::string_view payload = answer.substr(0, packetSize - HeaderSize);
      answer.remove_prefix(payload.size());
      const size_t size = payload.size() + HeaderSize;
      // The size includes the header and has its high byte first: 512 is sent as 2, 0.
      stream += {4, answer.empty() ? '\1' : '\0', static_cast<char>(size >> 8), static_cast<char>(size), 0, 0, 1, 0};
      stream += payload;
    } while (!answer.empty());
    // Taken once the stream is complete, since appending could move its bytes away from under the
    // view.
    rest = stream;
  }

  Result<size_t> Read(const Context& /*ctx*/, std::span<char> buffer) override {
    const size_t count = rest.copy(buffer.data(), buffer.size());
    rest.remove_prefix(count);
    return count;
  }

 private:
  std::string stream;
  std::string_view rest;
};

class Silence final : public pellow::Logger {
 public:
  void Print(std::string_view /*record*/) override {}
};

/// Everything that a caller learns from the answer.
Result<> ReadAll(sql::driver::Connection& conn, std::string& seen) {
  int64_t returned = 0;
  const auto rows = TRY(conn.Query({}, "p", {sql::Named("a", pellow::Output(returned))}));
  bool hasMore = true;
  while (hasMore) {
    const auto columns = rows->Describe();
    for (const sql::Column& column : *columns) {
      seen += text::Format("%s %s,", column.Name, column.DatabaseType);
    }
    sql::Values row(columns->size());
    while (TRY(rows->Next(row))) {
      for (const sql::Value& value : row) {
        seen += value.String() + ',';
      }
    }
    hasMore = rows->HasNextResultSet();
    rows->NextResultSet();
  }
  seen += text::Format("%d", returned);
  return rows->Close();
}

std::string Read(std::string_view answer, size_t packetSize) {
  auto session = std::make_unique<pellow::Session>(std::make_unique<Server>(answer, packetSize), 512);
  session->Log = pellow::OptionalLogger(std::make_shared<Silence>());
  pellow::Conn conn(std::move(session), "", false);
  std::string seen;
  if (const Result<> read = ReadAll(conn, seen); !read) {
    // What was seen before the failure stays in the text, so both runs must fail at the same point
    // and with the same words.
    seen += read.Err().Text();
  }
  return seen;
}

}  // namespace

// However an answer is cut into packets, it says the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view answer(reinterpret_cast<const char*>(data), size);
  // Packets of 11 bytes carry 3 of payload, so any longer field is split; packets of 512 carry
  // 504.
  if (Read(answer, 512) != Read(answer, 11)) {
    std::abort();
  }
  return 0;
}
