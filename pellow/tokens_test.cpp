/*
 * Plays prepared answers from a test server to a real connection and checks what the reader makes
 * of them. Run queues an answer for the statement "exec" and executes it, so that tokens pass
 * through the driver as in normal use. The tests cover answers that break the connection, changes
 * that the session must take over, tokens that leave no trace in the result, and the lines logged
 * for each flag.
 */
#include "pellow/tokens.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pellow/driver.h"
#include "pellow/testkit/server.h"

namespace lumeris::pellow {
namespace {

using namespace std::literals;
using namespace testkit;
using ::testing::ElementsAre;

class TokensTest : public ::testing::Test {
 protected:
  std::unique_ptr<Conn> Connect(std::string_view more = "") {
    return MUST(driver.OpenConnection(ctx, server.ConnectionString(more)));
  }

  // The answer must be queued before the statement is executed, because Exec waits for it.
  Result<> Run(Conn& conn, Answer answer) {
    server.Expect("exec", std::move(answer));
    return conn.Exec(ctx, "exec", {}).Status();
  }

  const Context ctx;
  Driver driver;
  Server server;
};

TEST_F(TokensTest, ABrokenAnswerEndsTheConnection) {
  const Table numbers({{"n", types::Int}});
  const std::string end = DoneToken();
  const auto packetSize = [](std::string_view size) { return EnvChangeToken(4, size, "4096"); };
  // Each case breaks one rule of the stream. The login acknowledgement has 10 bytes but claims a
  // name of 7 characters, which would need 24. The metadata of 0xFFFF stands for no columns, so
  // the row after it fails just like one without any metadata. The last two end too early: one
  // after a done token that promises more, the other within a done token.
  const struct {
    Answer Sent;
    std::string Failure;
  } cases[] = {
      {"\xA4" + end, "unknown token type returned: token(164)"},
      {Answer::Raw(Packets(end, 4096, 5)), "unexpected packet type in reply: got 5, expected 4"},
      {Answer::Raw(Packets(end + std::string(8000, '\0'), 8192)), "Invalid packet size, it is longer than buffer size"},
      {FeatureExtAckToken({1, 2, 3, 4, 5, 6, 7, 8}) + end,
       "parsed more than 7 featureAck's, protocol implementation error?"},
      {DoneToken(0, DoneServerError), "SQL Server had internal error"},
      {packetSize("many") + end,
       "Invalid TDS stream: Invalid Packet size value returned from server (many): parsing \"many\": invalid syntax"},
      {packetSize("511") + end,
       "Invalid TDS stream: Invalid Packet size value returned from server (511): value out of range"},
      {packetSize("65536") + end,
       "Invalid TDS stream: Invalid Packet size value returned from server (65536): value out of range"},
      {EnvChangeToken(7, std::string("\4\0\0\0\0\0", 6)) + end,
       "Invalid TDS stream: Invalid SQL Collation size value returned from server: 4"},
      {EnvChangeToken(8, std::string("\4abcd\0", 6)) + end,
       "Invalid TDS stream: invalid size of transaction identifier: 4"},
      {EnvChangeToken(20, std::string("\5\0\1\0\0\0\0\0\0", 9)) + end,
       "Invalid TDS stream: unknown protocol in routing: 1"},
      {EnvChangeToken(1, "\5a") + end, "unexpected EOF"},
      {"\xAD" + Little(10, 2) + std::string(5, '\0') + "\7" + std::string(4, '\0') + end,
       "Invalid TDS stream: invalid size of login acknowledgement: 10"},
      {numbers.Row({1}) + end, "Invalid TDS stream: row without columns"},
      {std::string("\x81\xFF\xFF") + numbers.Row({1}) + end, "Invalid TDS stream: row without columns"},
      {DoneToken(0, DoneMore), "sql: bad connection"},
      {end.substr(0, 5), "unexpected EOF"},
  };
  for (const auto& c : cases) {
    // A new connection for each case, since the one before is lost with its answer.
    const auto conn = Connect();
    EXPECT_FAILS(Run(*conn, c.Sent), c.Failure);
    // The first failure tells what was wrong; this one shows that the session was given up and
    // isn't used for another statement.
    EXPECT_FAILS(conn->Exec(ctx, "next", {}), sql::ErrBadConnection) << c.Failure;
  }
}

TEST_F(TokensTest, TheSessionFollowsItsChanges) {
  const auto conn = Connect();
  // All changes come in one answer, so this also shows that each one ends where the next begins.
  EXPECT_OK(Run(*conn, EnvChangeToken(1, "shop", "master") + EnvChangeToken(13, "mirror", "") +
                           EnvChangeToken(2, "Deutsch", "us_english") + EnvChangeToken(4, "8192", "4096") +
                           BeginTransactionToken(0x1122334455667788) + DoneToken()));
  EXPECT_EQ(conn->Session().Database, "shop");
  EXPECT_EQ(conn->Session().Partner, "mirror");
  EXPECT_EQ(conn->Session().Buffer.PackageSize(), 8192U);
  EXPECT_EQ(conn->Session().Transaction, 0x1122334455667788U);

  // Changes whose values are bytes are skipped, as are changes of unknown kinds.
  std::string others = EnvChangeToken(7, "\5\x09\x04\xD0\x00\x34\5abcde"s);
  for (const uint8_t kind : {11, 12, 14, 15, 16, 17, 18, 19, 99}) {
    // The first byte announces eight bytes of new value and the last an old value of none. The
    // suffix s keeps that final zero, which a plain literal would lose.
    others += EnvChangeToken(kind, "\x08\1\2\3\4\5\6\7\x08\0"s);
  }
  // The rollback names transaction 1, not the one that was begun, and the session's transaction is
  // still reset to 0.
  EXPECT_OK(Run(*conn, others + RollbackToken(1) + DoneToken()));
  EXPECT_EQ(conn->Session().Transaction, 0U);
}

TEST_F(TokensTest, SkipsWhatConcernsNobody) {
  const auto conn = Connect();
  server.Expect("exec",
                FeatureExtAckToken({1, 2, 3}) + OrderToken({1, 2}) + InfoToken({.Text = "hello"}) + DoneToken(5));
  // The count of 5 comes from the done token behind the skipped ones, so it is right only if each
  // was skipped by its exact length.
  EXPECT_EQ(MUST(conn->Exec(ctx, "exec", {})).RowsAffected, 5);
}

class Lines final : public Logger {
 public:
  // Keeps a reference, so the vector must outlive the logger and whatever holds it.
  explicit Lines(std::vector<std::string>& lines) : lines(lines) {}
  void Print(std::string_view record) override { lines.emplace_back(record); }

 private:
  std::vector<std::string>& lines;
};

TEST_F(TokensTest, LogsWhatTheConnectionStringAsksFor) {
  std::vector<std::string> lines;
  driver.Log = OptionalLogger(std::make_shared<Lines>(lines));
  // One answer serves all cases: it holds something for each kind of line that the server can
  // cause, and the flags pick. The count bit is needed for the line about rows.
  const std::string answer = InfoToken({.Text = "info"}) + ErrorToken({.Text = "error"}) + BeginTransactionToken(0xAB) +
                             RollbackToken(0xAB) + DoneToken(3, DoneCount | DoneError);
  const struct {
    int Flags;
    std::vector<std::string> Lines;
  } cases[] = {
      {0, {}},
      {LogErrors, {"error"}},
      {LogMessages, {"info"}},
      {LogRows, {"(3 row(s) affected)\n"}},
      {LogSQL, {"select @a, @p2"}},
      {LogParams, {"\t@a\t1\n", "\t@p2\tx\n"}},
      {LogTransaction, {"BEGIN TRANSACTION ab\n", "ROLLBACK TRANSACTION ab\n"}},
  };
  for (const auto& c : cases) {
    const auto conn = Connect(text::Format("log=%d", c.Flags));
    // Connecting may log lines too, so the list is emptied only afterwards.
    lines.clear();
    server.Expect("select @a, @p2", answer);
    // The statement fails in every case, as the answer holds an error whether or not it is logged.
    // The second argument has no name and is logged by its position, as @p2.
    EXPECT_FAILS(conn->Exec(ctx, "select @a, @p2", {sql::Named("a", 1), "x"}), "mssql: error");
    EXPECT_EQ(lines, c.Lines);
  }
}

}  // namespace
}  // namespace lumeris::pellow
