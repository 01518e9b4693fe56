/*
 * Checks the SQL text, the order of arguments and the errors that conditions and whole statements
 * produce. The first two tests run tables of cases, which Shown renders into one string each, so
 * that results and errors are compared alike. The third looks at the argument names for each
 * dialect.
 */
#include "brelko/builder/builder.h"

#include "base/testkit/expect.h"

namespace lumeris::brelko::builder {
namespace {

// Not convertible to a text by itself, so it goes through its description: Role{"Admin"} is bound
// as Admin.
struct Role {
  std::string Name;
};
DESCRIBE_AS(Role, std::string);

// `a = ?` bound to 1 shows as `a = ? [1]`. An empty condition leaves just the space before `[]`.
std::string Shown(const auto& written) {
  return written ? text::Format("%s %v", written->Text, written->Args) : testkit::ErrorText(written);
}

TEST(CondTest, WritesTextAndArgumentsInPlaceholderOrder) {
  const Cond first = Expr("a = ?", 1);
  const Cond second = Expr("b = ?", 2);
  const Builder admins = Select("id").From("admin").Where(Eq("org", 7));
  const std::vector<int64_t> none;
  // In the chain of And, Or and And, the Or makes `((a = ?)) OR (b = ?)`, and the last And
  // encloses that once more. The case of Select() without a table shows that a sub-query's error
  // survives grouping.
  const std::pair<Cond, std::string_view> cases[] = {
      {Cond(), " []"},
      {And({Cond(), Expr(""), Eq(EqMap()), In("", {1})}), " []"},
      {first, "a = ? [1]"},
      {And({first}), "(a = ?) [1]"},
      {And({first, Cond(), second}), "(a = ?) AND (b = ?) [1 2]"},
      {And({first}).Or(second), "((a = ?)) OR (b = ?) [1 2]"},
      {And({first}).Or(second).And(Expr("c")), "(((a = ?)) OR (b = ?)) AND (c) [1 2]"},
      {Eq({{"b", 2}, {"a", nullptr}}), "a=? AND b=? [<nil> 2]"},
      {Or({Eq({{"b", 2}, {"a", 1}}), Eq(EqMap{{"c", 3}})}), "(a=? AND b=?) OR c=? [1 2 3]"},
      {And({Or({Eq("a", 0), IsNull("a")}), Eq("b", "x")}), "(a=? OR a IS NULL) AND b=? [0 x]"},
      {Eq("a", std::vector<std::string>{"x", "y"}), "a IN (?,?) [x y]"},
      {Eq("a", admins), "a=(SELECT id FROM admin WHERE org=?) [7]"},
      {In("a", {1, 2, 3}).And(NotIn("b", admins)),
       "a IN (?,?,?) AND b NOT IN (SELECT id FROM admin WHERE org=?) [1 2 3 7]"},
      {In("a", none).And(NotIn("a", none)), "0=1 AND 0=0 []"},
      {Expr("a IN (?,?) AND b = ?", std::vector{4, 5}, Role{"Admin"}), "a IN (?,?) AND b = ? [4 5 Admin]"},
      {first.Or(In("a", Select())), "No table indicated"},
  };
  for (const auto& [cond, expected] : cases) {
    EXPECT_EQ(Shown(cond.ToSQL()), expected);
  }
}

TEST(BuilderTest, WritesWholeStatements) {
  // Const, so a case that goes on building starts from a copy.
  const Builder teams = Select("id").From("team").Where(Eq("org", 1));
  // The quoted '?' must stay and not use up a number, so c gets 2 and not 3.
  const Builder quoting = Select().From("t").Where(Expr("a = ? AND b = '?' AND c = ?", 1, 2));
  // In the first case Join is called after Where, yet its argument 0 comes before the 1, as its
  // text does.
  const std::pair<Builder, std::string_view> cases[] = {
      {Builder(teams).Join("LEFT", "m", Expr("m.k = ?", 0)).GroupBy("id").OrderBy("id"),
       "SELECT id FROM team LEFT JOIN m ON m.k = ? WHERE org=? GROUP BY id ORDER BY id [0 1]"},
      {Select("id").From("a").UnionAll(teams), "SELECT id FROM a UNION ALL SELECT id FROM team WHERE org=? [1]"},
      {Insert({{"b", 2}, {"a", teams}}).Into("t"),
       "INSERT INTO t (a,b) VALUES ((SELECT id FROM team WHERE org=?),?) [1 2]"},
      {Update({{"a", 1}}).From("t").Where(Eq("b", 2)), "UPDATE t SET a=? WHERE b=? [1 2]"},
      {Delete().From("t").Where(IsNull("a")), "DELETE FROM t WHERE a IS NULL []"},
      {Builder(quoting).Dialect("postgres"), "SELECT * FROM t WHERE (a = $1 AND b = '?' AND c = $2) [1 2]"},
      {Builder(quoting).Dialect("mssql"), "SELECT * FROM t WHERE (a = @p1 AND b = '?' AND c = @p2) [1 2]"},
      {Builder(quoting).Dialect("oracle"), "SELECT * FROM t WHERE (a = :p1 AND b = '?' AND c = :p2) [1 2]"},
      {Update({}).From("t"), "No column(s) to update"},
      {Builder(teams).Union(Delete().From("t")), "Unexpected members in UNION query"},
  };
  for (const auto& [statement, expected] : cases) {
    EXPECT_EQ(Shown(statement.ToSQL()), expected);
  }
}

TEST(BuilderTest, NamesArgumentsOnlyAsTheDialectDoes) {
  // The names a and b must not turn up in ArgNames: a NamedArg passes on only its value, and p1
  // and p2 come from the positions.
  const Builder query = Select().From("t").Where(Expr("a = ?", NamedArg{"a", 1})).Where(Eq("b", NamedArg{"b", 2}));
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"", {}}, {"postgres", {}}, {"mssql", {"p1", "p2"}}, {"oracle", {"p1", "p2"}}};
  for (const auto& [dialect, names] : cases) {
    const BuiltSQL built = MUST(Builder(query).Dialect(dialect).ToSQL());
    EXPECT_EQ(built.Args, (sql::Values{1, 2}));
    EXPECT_EQ(built.ArgNames, names);
  }
}

}  // namespace
}  // namespace lumeris::brelko::builder
