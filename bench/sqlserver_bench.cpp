// The SQL Server driver against a bare socket over which the same bytes go, and the memory that long results and loads
// take. The server only replays what was prepared.

#include <malloc.h>

#include <algorithm>
#include <cstdio>

#include "base/net/errors.h"
#include "base/net/testkit/fake_conn.h"
#include "base/sql/db.h"
#include "bench/lib/timing.h"
#include "pellow/bulk.h"
#include "pellow/driver.h"
#include "pellow/testkit/server.h"

namespace lumeris {
namespace {

using namespace pellow;
using namespace pellow::testkit;

constexpr int ManyRows = 1'000'000;
constexpr int FewRows = ManyRows / 100;

const Table Numbers({{"id", types::BigInt},
                     {"value", types::Float},
                     {"at", types::DateTime2()},
                     {"name", types::NVarChar(12)},
                     {"price", types::Decimal(18, 2)}});

std::string Row() {
  return Numbers.Row({1234567890123, 0.12345, "2024-02-29 13:14:15.1234567", "twelve chars", "1234567.89"});
}

std::string Answer(int rows) {
  const std::string row = Row();
  std::string answer = Numbers.Columns();
  answer.reserve(answer.size() + rows * row.size() + 100);
  for (int i = 0; i < rows; ++i) {
    answer += row;
  }
  return Packets(answer + DoneToken(rows));
}

void ReadRows(const Context& ctx, sql::DB& db, std::string_view text, int count) {
  sql::Rows rows = MUST(db.Query(ctx, text));
  while (MUST(rows.Next())) {
    count--;
  }
  if (count != 0) {
    errors::Fail("%d rows are missing", count);
  }
}

/// Sends the driver's request, and receives as many bytes as its answer has.
void ExchangeBytes(const Context& ctx, net::Conn& socket, std::string_view request, size_t answerSize) {
  std::array<char, 64 * 1024> buffer;
  MUST(socket.Write(ctx, request));
  while (answerSize > 0) {
    answerSize -= std::min(answerSize, MUST(socket.Read(ctx, buffer)));
  }
}

/// The packet with which the driver asks for `text`.
std::string RequestFor(std::string_view text) {
  const std::string noTransaction = Little(22, 4) + Little(18, 4) + Little(2, 2) + Little(0, 8) + Little(1, 4);
  return Packets(noTransaction + UTF16(text), 4096, 1);
}

void CompareTimes(std::string_view what, int rows, int rounds, double limit) {
  const CancelScope ctx = Context().WithCancel();
  const std::string answer = Answer(rows);
  Server server;
  server.Always("select", Answer::Raw(answer));
  const auto db = sql::OpenDB(MUST(Driver().OpenConnector(server.ConnectionString())));
  const auto bare = MUST(Driver().OpenConnection(ctx, server.ConnectionString()));
  const std::string request = RequestFor("select");

  // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
  double ours = 1e9;
  double byHand = 1e9;
  for (int round = 0; round < rounds; ++round) {
    ours = std::min(ours, Milliseconds([&] { ReadRows(ctx, *db, "select", rows); }));
    byHand =
        std::min(byHand, Milliseconds([&] { ExchangeBytes(ctx, *bare->Session().Stream, request, answer.size()); }));
  }
  std::printf("SQL Server, %s: %.3f ms, its bytes alone %.3f ms, ratio %.2f (at most %.1f)\n", what.data(), ours,
              byHand, ours / byHand, limit);
}

/// A server within the client, so that nobody else's memory is counted. It answers each request with rows, and takes
/// note of nothing.
class Replay final : public net::testkit::FakeConn {
 public:
  explicit Replay(int rows) : rows(rows) {}

  Result<size_t> Read(const Context& /*ctx*/, std::span<char> buffer) override {
    if (unread.empty() && sent < rows) {
      ++sent;
      unread = row;
    } else if (unread.empty()) {
      unread = end;
    }
    const size_t count = unread.copy(buffer.data(), buffer.size());
    unread.remove_prefix(count);
    return count;
  }
  Result<> Write(const Context& /*ctx*/, std::string_view /*bytes*/) override {
    sent = 0;
    unread = start;
    return {};
  }
  Result<size_t> ReadNow(std::span<char> /*buffer*/) override { return net::ErrWouldBlock; }

 private:
  static std::string Unfinished(std::string packet) {
    packet[1] = '\0';
    return packet;
  }

  const std::string start = Unfinished(Packets(Numbers.Columns()));
  const std::string row = Unfinished(Packets(Row()));
  const std::string end = Packets(DoneToken(0));
  const int rows;
  int sent = 0;
  std::string_view unread;
};

/// The most memory that was in use while `step` ran, looked at now and then.
template <class Step>
size_t PeakMemory(int steps, const Step& step) {
  size_t peak = 0;
  for (int i = 0; i < steps; ++i) {
    step(i);
    if (i % 1000 == 0) {
      const struct mallinfo2 heap = mallinfo2();
      peak = std::max(peak, heap.uordblks + heap.hblkhd);
    }
  }
  return peak;
}

size_t MemoryOfReading(int rows) {
  Conn conn(std::make_unique<Session>(std::make_unique<Replay>(rows), 4096), "", false);
  const auto cursor = MUST(conn.Query({}, "select", {}));
  sql::Values row(cursor->Describe()->size());
  const size_t peak = PeakMemory(rows, [&](int) { MUST(cursor->Next(row)); });
  MUST(cursor->Close());
  return peak;
}

size_t MemoryOfLoading(int rows) {
  const Context ctx;
  Conn conn(std::make_unique<Session>(std::make_unique<Replay>(0), 4096), "", false);
  Bulk bulk(conn, "numbers", {"id", "value", "name"});
  const size_t peak = PeakMemory(rows, [&](int i) { MUST(bulk.AddRow(ctx, {i, 0.5, "twelve chars"})); });
  MUST(bulk.Done(ctx));
  return peak;
}

template <class Measure>
void CompareMemory(std::string_view what, const Measure& measure) {
  const auto few = static_cast<double>(measure(FewRows));
  const auto many = static_cast<double>(measure(ManyRows));
  std::printf("SQL Server, %s 100 times the rows: %.1f KiB more memory (under 1024)\n", what.data(),
              (many - few) / 1024);
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  CompareTimes("1,000,000 rows", ManyRows, 10, 25);
  CompareTimes("a query of one row", 1, 5000, 1.5);
  CompareMemory("reading", MemoryOfReading);
  CompareMemory("loading", MemoryOfLoading);
}
