#include "base/sql/postgres/conditions.h"

#include <gtest/gtest.h>

namespace lumeris::sql::postgres {
namespace {

TEST(PostgresConditionsTest, TellArgumentsThatChooseRowsFromThoseThatAreKept) {
  const std::pair<std::string_view, bool> cases[] = {
      {"\n select a from t join u on u.a = $1", true},
      {"SELECT (SELECT COUNT(*) FROM t WHERE a = $1) AS n", true},
      {"SELECT (SELECT COUNT(*) FROM t), $1", false},
      {"SELECT valid_from, $1 FROM t", false},
      {"DELETE FROM t WHERE a IN (SELECT a FROM u WHERE b = LOWER($1))", true},
      {"UPDATE t SET a = $10 WHERE b = $1", true},
      {"UPDATE t SET a = $1 WHERE b = $1", false},
      {"UPDATE t SET a = (SELECT $1 FROM u WHERE c) WHERE b", false},
      {"UPDATE t SET a = (SELECT a FROM u WHERE c), b = $1", false},
      {R"(UPDATE t SET "where" = 'it''s where', a = $1)", false},
      {"INSERT INTO t SELECT a FROM (SELECT $1 AS a) u", false},
      {"", false},
  };
  for (const auto& [statement, expected] : cases) {
    EXPECT_EQ(OnlyChoosesRows(statement, 1), expected) << statement;
  }
}

}  // namespace
}  // namespace lumeris::sql::postgres
