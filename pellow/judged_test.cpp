// Here others judge what the driver and the scripted server send, since both are our own.

#include <map>

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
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

// What tshark misreads or leaves out, as MS-TDS has it.
TEST(ScriptedServer, SendsTheRestByTheBook) {
  const auto bytes = [](std::string_view hex) { return MUST(crypto::HexDecode(text::ReplaceAll(hex, " ", ""))); };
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
    EXPECT_EQ(each.Value.Encode(each.Column), bytes(each.Seen)) << each.Seen;
  }
  EXPECT_EQ(RoutingToken("db", 1444), bytes("e3 0e00 14 0900 00 a405 0200 64006200 0000"));
  EXPECT_EQ(ReturnValueToken("@a", types::Int, 7), bytes("ac 0000 02 40006100 01 00000000 0000 26 04 04 07000000"));
}

}  // namespace
}  // namespace lumeris::pellow
