// Here others judge what the driver and the scripted server send, since both are our own.

#include <map>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/sql/db.h"
#include "base/testkit/expect.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pellow/driver.h"
#include "pellow/ntlm.h"
#include "pellow/testkit/server.h"

namespace lumeris::pellow {
namespace {

using namespace testkit;

/// Each of the texts comes after the one before.
void ExpectInOrder(std::string_view text, std::initializer_list<std::string_view> wanted) {
  size_t from = 0;
  for (const std::string_view part : wanted) {
    const size_t at = text.find(part, from);
    ASSERT_NE(at, std::string_view::npos) << part << "\nis missing in\n" << text.substr(from);
    from = at + part.size();
  }
}

struct Case {
  Type Column;
  Cell Value;
  std::string Seen;
};

TEST(ScriptedServer, SendsValuesThatOthersUnderstand) {
  const std::vector<Case> cases = {
      {types::TinyInt, 7, "Data: 7"},
      {types::SmallInt, -300, "Data: -300"},
      {types::Int, -70000, "Data: -70000"},
      {types::BigInt, -5'000'000'000, "Data: -5000000000"},
      {types::NotNull(types::BigInt), 5, "Data: 5"},
      {types::Bit, true, "Data: True"},
      {types::Real, 1.5, "Data: 1.5"},
      {types::Float, -2.25, "Data: -2.25"},
      {types::SmallMoney, "12.5", "Data: 12.5000"},
      {types::Money, "1234567890.1234", "Data: 1234567890.1234"},
      {types::SmallDateTime, "2024-02-29 13:14", "Data: Feb 29, 2024 13:14:00.000000000 UTC"},
      {types::DateTime, "2024-02-29 13:14:15.007", "Data: Feb 29, 2024 13:14:15.006666666 UTC"},
      {types::Date, "2024-02-29", "Data: Feb 29, 2024 00:00:00.000000000 UTC"},
      {types::Time(), "13:14:15", "Time: 47655.000000000 seconds"},
      {types::DateTime2(3), "2024-02-29 13:14:15", "Data: Feb 29, 2024 13:14:15.000000000 UTC"},
      {types::DateTimeOffset(), "2024-03-01 01:14:15 +02:00", "Data: Feb 29, 2024 23:14:15.000000000 UTC +02:00"},
      {types::Decimal(10, 2), "-12.5", "Data: e204000000000000 (-12.50)"},
      {types::UniqueIdentifier, std::string("0123456789abcdef"), "Data: 33323130-3534-3736-3839-616263646566"},
      {types::Binary(3), "abc", "Data: 616263"},
      {types::VarBinary(types::Max), "abcdef", "Data: 616263646566"},
      {types::VarChar(5), "abcd", "Data: abcd"},
      {types::NVarChar(5), "äöü", "Data: äöü"},
      {types::NVarChar(5), "", "Length: 0"},
      {types::NVarChar(types::Max), "a long text", "Data: a long text"},
      {types::NVarChar(types::Max), nullptr, "PLP length: -1 (PLP_NULL)"},
      {types::Text, "text", "Data: text"},
      {types::NText, "ntext", "Data: ntext"},
      {types::Image, "image", "Data: 696d616765"},
      {types::Int, nullptr, "Data: NULL"},
      {types::VarChar(5), nullptr, "Data: NULL"},
  };
  std::vector<Column> columns;
  std::vector<Cell> row;
  for (const Case& each : cases) {
    columns.push_back({"column " + std::to_string(columns.size()), each.Column});
    row.push_back(each.Value);
  }
  const Table table(columns);

  testkit::Recording recording;
  recording.FromServer(Packets(table.Columns() + table.Row(row) + table.RowWithNullBitmap(row) + DoneToken(2), 512));
  const std::string said = recording.Dissect();
  ExpectInOrder(said, {"Columns: 30\n", "Column Name: column 0\n", "Column Name: column 29\n"});
  for (const bool hasNulls : {true, false}) {
    const std::string_view seen = text::Cut(said, hasNulls ? "Token - Row\n" : "Token - NBCRow\n").After;
    std::map<int64_t, std::string> fields;
    for (const std::string& field : text::Split(text::Cut(seen, "\nToken").Before, "Field ")) {
      fields[text::ParseIntClamped(field.substr(0, field.find_first_of(" \n")))] = field + "\n";
    }
    for (size_t i = 0; i < cases.size(); ++i) {
      if (hasNulls || !cases[i].Value.IsNull()) {
        EXPECT_THAT(fields[i + 1], testing::HasSubstr("\n" + cases[i].Seen + "\n")) << i;
      }
    }
  }
}

TEST(ScriptedServer, SendsTokensThatOthersUnderstand) {
  testkit::Recording recording;
  recording.FromServer(Packets(
      EnvChangeToken(1, "sales", "master") + EnvChangeToken(7, "\x05" + types::Latin1 + Little(0, 1)) +
      BeginTransactionToken(0x123) + CommitToken(0x123) + RollbackToken(5) +
      InfoToken({.Number = 5701, .Class = 0, .Text = "Changed database context.", .Procedure = "p", .Line = 12}) +
      LoginAckToken() + DoneToken() + OrderToken({2, 1}) + ReturnStatusToken(6) + DoneInProcToken(2) +
      DoneProcToken(0, DoneAttention) + Failure(208, "Invalid object name 'x'.")));
  ExpectInOrder(recording.Dissect(), {"Type: Database (1)",
                                      "New Value: sales",
                                      "Old Value: master",
                                      "Type: SQL Collation (7)",
                                      "Collate codepage: 1033",
                                      "Type: Begin Transaction (8)",
                                      "New Value: 2301000000000000",
                                      "Type: Commit Transaction (9)",
                                      "Old Value: 2301000000000000",
                                      "Type: Rollback Transaction (10)",
                                      "Old Value: 0500000000000000",
                                      "Token - Info",
                                      "SQL Error Number: 5701",
                                      "Class (Severity): 0",
                                      "Error message: Changed database context.",
                                      "Server name: scripted",
                                      "Process name: p",
                                      "Line number: 12",
                                      "Token - LoginAck",
                                      "TDS version: 0x74000004",
                                      "Server name: Scripted Server",
                                      "Token - Done\n",
                                      "Status flags: 0x000",
                                      "Token - Order",
                                      "Order column: 2",
                                      "Order column: 1",
                                      "Token - ReturnStatus",
                                      "Value: 6",
                                      "Token - DoneInProc",
                                      "Status flags: 0x011, More, Row count valid",
                                      "Row count: 2",
                                      "Token - DoneProc",
                                      "Status flags: 0x020",
                                      "Token - Error",
                                      "SQL Error Number: 208",
                                      "Class (Severity): 16",
                                      "Error message: Invalid object name 'x'.",
                                      "Status flags: 0x002, Error"});
}

std::string Bytes(std::string_view hex) {
  return MUST(crypto::HexDecode(text::ReplaceAll(hex, " ", "")));
}

// What tshark misreads or leaves out, as MS-TDS has it.
TEST(ScriptedServer, SendsTheRestByTheBook) {
  const std::vector<Case> cases = {
      {types::SmallMoney, "-0.0002", "04 feffffff"},
      {types::Money, "-0.0002", "08 ffffffff feffffff"},
      {types::Time(7), "23:59:59.9999999", "05 ffbf692ac9"},
      {types::DateTime2(3), "2024-02-29 00:00:00.123", "07 7b000000 80460b"},
      {types::DateTimeOffset(0), "2024-01-01 01:00:00 +02:00", "08 704301 44460b 7800"},
      {types::DateTime, "1899-12-31 00:00:01", "08 ffffffff 2c010000"},
      {types::Decimal(38, 0), "18446744073709551618", "11 01 0200000000000000 0100000000000000"},
      {types::Xml, "<a/>", "0800000000000000 05000000 3c0061002f 03000000 003e00 00000000"},
      {types::SqlVariant, Cell::Variant(types::Int, 42), "06000000 38 00 2a000000"},
      {types::SqlVariant, Cell::Variant(types::NVarChar(4), "a"), "0b000000 e7 07 0904d00034 0800 6100"},
      {types::SqlVariant, Cell::Variant(types::Decimal(5, 1), "1.5"), "09000000 6a 02 05 01 01 0f000000"},
      {types::SqlVariant, nullptr, "00000000"},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(each.Value.Encode(each.Column), Bytes(each.Seen)) << each.Seen;
  }
  EXPECT_EQ(RoutingToken("db", 1444), Bytes("e3 0e00 14 0900 00 a405 0200 64006200 0000"));
  EXPECT_EQ(ReturnValueToken("@a", types::Int, 7), Bytes("ac 0000 02 40006100 01 00000000 0000 26 04 04 07000000"));
}

// Tables are beyond tshark. This is one as MS-TDS writes it: dbo.t with two columns and two rows.
TEST(ScriptedServer, ReadsTables) {
  const std::string table = Bytes(
      "f3 00 03640062006f00 017400"
      "0200 00000000 0000 26 08 00 00000000 0000 e7 ffff 0904d00034 00 00"
      "01 08 0700000000000000 feffffffffffffff 04000000 61006200 00000000"
      "01 00 ffffffffffffffff 00");
  const Request request = ReadRequest(
      RequestKind::Call, false, Bytes("04000000 0100 7000 0000 02 40007400 00") + table + Bytes("00 00 38 05000000"));
  ASSERT_EQ(request.Parameters.size(), 2);
  EXPECT_EQ(request.Parameters[0].Text, "@t dbo.t (bigint, nvarchar(max)) = (7, ab), (null, null)");
  EXPECT_EQ(request.Parameters[0].Type, table);
  EXPECT_EQ(request.Parameters[1].Text, "int = 5");
}

/// A pool of one connection.
std::unique_ptr<sql::DB> Open(const Server& server, std::string_view more = "") {
  auto db = sql::OpenDB(MUST(Driver().OpenConnector(server.ConnectionString(more))));
  db->SetMaxOpenConns(1);
  return db;
}

TEST(Driver, SendsRequestsThatOthersUnderstand) {
  const VarChar varchar("v");
  const DateTime1 datetime(Time::FromUnix(1'709'212'455).UTC());
  const sql::Named total("total", 7);
  const struct {
    sql::Value Argument;
    std::string Type;
    std::string Seen;
  } parameters[] = {
      {-5'000'000'000, "INTNTYPE", "Data: -5000000000"},
      {2.5, "FLTNTYPE", "Data: 2.5"},
      {true, "BITNTYPE", "Data: True"},
      {"Ännchen", "NVARCHARTYPE", "Data: Ännchen"},
      {std::string(5000, 'x'), "NVARCHARTYPE", "PLP chunk length: 10000"},
      {sql::Value::FromBytes("\x01\xFF"), "BIGVARBINTYPE", "Data: 01ff"},
      {varchar, "BIGVARCHRTYPE", "Data: v"},
      {datetime, "DATETIMNTYPE", "Data: Feb 29, 2024 13:14:15.000000000 UTC"},
      {total, "INTNTYPE", "Data: 7"},
      {nullptr, "NULLTYPE", "Value"},
  };
  sql::Values arguments;
  for (const auto& each : parameters) {
    arguments.push_back(each.Argument);
  }

  const Context ctx;
  const Table numbers({{"n", types::Int}});
  Server server;
  const auto db = Open(server, "database=sales;app name=tester;workstation id=desk");
  server.Expect("select 'ä'", numbers.Answer({{1}}));
  EXPECT_OK(db->Exec(ctx, "select 'ä'"));
  server.Expect("dbo.report", DoneProcToken(0));
  EXPECT_OK(db->Exec(ctx, "dbo.report", {"a"}));
  server.Expect("begin transaction 0", BeginTransactionToken(0x1234) + DoneToken());
  const auto transaction = MUST(db->Begin(ctx));
  // A long request that also resets the session is too much for tshark.
  server.Expect("select @p1", numbers.Answer({{1}}));
  EXPECT_OK(transaction->Exec(ctx, "select @p1", arguments));
  server.Expect("commit", CommitToken(0x1234) + DoneToken());
  EXPECT_OK(transaction->Commit());
  server.Expect("select 2", {numbers.Columns() + numbers.Row({1}), Ending::Confirmed});
  EXPECT_OK(MUST(db->Query(ctx, "select 2")).Close());

  const std::string said = server.Recording().Dissect();
  ExpectInOrder(said, {"Type: TDS7 pre-login message (18)",
                       "Encryption: Encryption is available but off (0)",
                       "Type: TDS7 login (16)",
                       "TDS version: 0x74000004",
                       "Packet Size: 4096",
                       "Option Flags 2: 0x02",
                       "Client name: desk",
                       "Username: sa",
                       "Password: secret",
                       "App name: tester",
                       "Server name: 127.0.0.1",
                       "Database name: sales",
                       "Type: SQL batch (1)",
                       "Status: 0x09, End of message, Reset connection",
                       "Transaction descriptor: 0",
                       "Query: select 'ä'",
                       "Type: Remote Procedure Call (3)",
                       "Procedure name: dbo.report",
                       "Name length: 0",
                       "Data: a",
                       "TM_BEGIN_XACT (5)",
                       "Transaction descriptor: 4660",
                       "Stored procedure ID: sp_executesql (10)",
                       "Data: select @p1",
                       "Transaction descriptor: 4660",
                       "TM_COMMIT_XACT (7)",
                       "Transaction descriptor: 0",
                       "Query: select 2",
                       "Type: Attention (6)",
                       "Status flags: 0x020"});
  size_t number = 0;
  for (const auto& each : parameters) {
    const std::string name = ++number == 9 ? "@total" : "@p" + std::to_string(number);
    const std::string_view seen = text::Cut(text::Cut(said, "\nName: " + name + "\n").After, "\nParameter\n").Before;
    ExpectInOrder(seen, {"Type info (" + each.Type, each.Seen});
  }
}

TEST(Driver, SendsTheRestByTheBook) {
  const Civil civil{2024, 2, 29, 13, 14, 15, 123'456'700};
  const CivilDate date(civil);
  const CivilTime time(Civil{.Hour = 23, .Minute = 59, .Second = 59, .Nanosecond = 999'999'900});
  const CivilDateTime datetime2(civil);
  const DateTimeOffset offset(Time::FromCivil({2024, 3, 1, 1, 14, 15, 500'000'000}, Zone::Fixed(7200)));
  const DateTime1 datetime(Time::FromCivil({1753, 1, 1, 0, 0, 1}, Zone::UTC()));
  const struct {
    const sql::SpecialArgument& Argument;
    std::string Type;
    std::string Value;
  } cases[] = {
      {date, "28", "80460b"},
      {time, "29 07", "ffbf692ac9"},
      {datetime2, "2a 07", "07c4aaf46e 80460b"},
      {offset, "2b 07", "c04890c6c2 80460b 7800"},
      {datetime, "6f 08", "462effff 2c010000"},
  };
  Server server;
  server.Always("p", DoneProcToken(0));
  const auto db = Open(server);
  for (const auto& each : cases) {
    EXPECT_OK(db->Exec({}, "p", {each.Argument}));
    const Parameter sent = server.NextRequest().Parameters.at(0);
    EXPECT_EQ(sent.Type, Bytes(each.Type)) << sent.Text;
    EXPECT_EQ(sent.Value, Bytes(each.Value)) << sent.Text;
  }
}

// gss-ntlmssp, which judges logins, also takes an NTLMv2 proof that leaves the domain out.
TEST(Driver, ProvesItsDomain) {
  const std::string challenge = Bytes(
      "4e544c4d53535000 02000000 0000 0000 30000000 01028800 0123456789abcdef 0000000000000000 0400 0400 30000000"
      "00000000");
  const std::string answer = MUST(NTLMAuth::GetAuth("Domain\\User", "Password", "COMPUTER")->NextBytes(challenge));
  const std::string response = answer.substr(88 + 24, 48 + 4);
  // The key of MS-NLMP's example for this user.
  EXPECT_EQ(response.substr(0, 16), crypto::Hmac(crypto::Algorithm::Md5, Bytes("0c868a403bfd7a93a3001ef22ef02e3f"),
                                                 Bytes("0123456789abcdef") + response.substr(16)));
}

}  // namespace
}  // namespace lumeris::pellow
