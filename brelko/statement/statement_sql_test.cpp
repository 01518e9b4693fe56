/*
 * Runs chains of session calls and compares the statement text and arguments that each one leaves
 * behind with an expected string. The engine has the dialect under test but a SQLite database
 * beneath it, so what a case checks is the session's last SQL and not a query result. One test
 * each covers MySQL, SQL Server and Oracle, mainly where their forms of paging, existence checks,
 * inserts and updates differ.
 */
#include "brelko/builder/builder.h"
#include "brelko/testkit/sessions.h"

namespace lumeris::brelko {
namespace {

using testkit::Member;

struct Case {
  void (*Run)(Session& session);
  std::string_view Sent;
};

/// The texts are only compared: the database behind the engine has no tables, and refuses them all.
void ExpectTexts(std::string_view dbType, std::initializer_list<Case> cases) {
  const auto engine = testkit::EngineWithDialect(dbType);
  for (const Case& test : cases) {
    // A new session for each case keeps the conditions and the last SQL of one case out of the
    // next.
    Session session = engine->NewSession();
    test.Run(session);
    // The arguments stand in brackets after the text, as in "... [1 2]". A call that is refused
    // before anything is sent leaves both empty, which reads as " []".
    EXPECT_EQ(text::Format("%s %v", session.LastSQL().Text, session.LastSQL().Args), test.Sent);
  }
}

// The find fails for want of a table, so its result is dropped. The text is recorded all the same.
void FindMembers(Session& chain) {
  chain.Find<Member>().Ignore();
}

// The first case shows that a later Limit replaces the count but keeps the offset: Limit(10, 20)
// and then Limit(5) give LIMIT 5 OFFSET 20. Omitted names match whatever their case, and an empty
// condition adds no WHERE.
TEST(StatementTextTest, ChainsMakeOneSelect) {
  ExpectTexts(
      "mysql",
      {
          {[](Session& session) { FindMembers(session.Omit("age, ACTIVE").Where("").Limit(10, 20).Limit(5)); },
           "SELECT `id`, `login` FROM `member` LIMIT 5 OFFSET 20 []"},
          {[](Session& session) {
             // "Login" names the same column as `login` and is not read twice. OrderBy keeps its
             // text as written, while Desc quotes each name.
             FindMembers(session.Cols("id, `login`", "Login", "t.*").OrderBy("a").Desc("b", "c"));
           },
           "SELECT `id`, `login`, `t`.* FROM `member` ORDER BY a, `b` DESC, `c` DESC []"},
          {[](Session& session) {
             FindMembers(
                 session.Distinct("age").Where(builder::EqMap{{"a", 1}}).Or(builder::EqMap{{"b", 2}}).ForUpdate());
           },
           "SELECT DISTINCT `age` FROM `member` WHERE ((`a`=?) OR b=?) FOR UPDATE [1 2]"},
          {[](Session& session) { FindMembers(session.GroupBy("age, active").Having("count(*) > 1")); },
           "SELECT `age`,`active` FROM `member` GROUP BY age, active HAVING count(*) > 1 []"},
          {[](Session& session) {
             // Arguments must follow the placeholders in the text, not the order of the calls: 1
             // from the subquery, 2 and 3 from the joins, and 9 last, although ID is called before
             // both joins.
             const auto admins = builder::Select("id").From("db.`admin`").Where(builder::Eq("org", 1));
             session.Table({"member", "m"}).ID(9).Join("INNER", admins, "admin.id = m.id + ?", 2);
             FindMembers(session.Join("LEFT", {"team", "t"}, "t.id = ?", 3));
           },
           "SELECT * FROM `member` AS `m` INNER JOIN (SELECT id FROM db.`admin` WHERE org=?) admin ON admin.id = m.id "
           "+ ? "
           "LEFT JOIN `team` AS `t` ON t.id = ? WHERE `m`.`id`=? [1 2 3 9]"},
          {[](Session& session) { session.Distinct("age").Asc("id").Limit(1, 1).Count(Member{}).Ignore(); },
           "SELECT count(DISTINCT `age`) FROM `member` []"},
          {[](Session& session) { session.Sums(Member{}, {"age", "age * id"}).Ignore(); },
           "SELECT COALESCE(sum(`age`),0), COALESCE(sum(age * id),0) FROM `member` []"},
      });
}

// TOP alone serves a limit without an offset. An UPDATE with TOP takes no order, so the ordered
// one picks its rows through a subquery of ids, and its arguments are the new value 1 followed by
// the condition's 2. The limited delete is refused, hence its empty text.
TEST(StatementTextTest, SQLServerTextsWithoutAServer) {
  ExpectTexts(
      "mssql",
      {
          {[](Session& session) { FindMembers(session.Select("a").Table("db..t").Limit(5)); },
           "SELECT TOP 5 a FROM db..t []"},
          {[](Session& session) {
             // The offset becomes a NOT IN over the first 20 ids. That subquery must repeat the
             // conditions and the order, or it would skip other rows, so the arguments appear
             // twice: 1 2 1 2.
             FindMembers(session.Select("a").Where("x=?", 1).Or("y=?", 2).OrderBy("id").Limit(10, 20));
           },
           R"(SELECT TOP 10 a FROM "member" WHERE (((x=?)) OR (y=?)) AND (id NOT IN (SELECT TOP 20 id FROM "member" )"
           "WHERE (((x=?)) OR (y=?)) ORDER BY id)) ORDER BY id [1 2 1 2]"},
          {[](Session& session) { session.Limit(10, 20).Count(Member{}).Ignore(); },
           R"(SELECT count(*) FROM "member" [])"},
          {[](Session& session) { session.Table("t").Where("a").Exist().Ignore(); },
           R"(SELECT TOP 1 * FROM "t"  WHERE (a) [])"},
          {[](Session& session) { session.Cols("active").Where("a=?", 1).Insert(Member{.Active = true}).Ignore(); },
           R"(INSERT INTO "member" ("active") OUTPUT Inserted.id SELECT 1 FROM "member" WHERE (a=?) [1])"},
          {[](Session& session) { session.Alias("m").Limit(2).Update(Member{.Age = 1}).Ignore(); },
           R"(UPDATE TOP (2) m SET "age" = ? FROM "member" m  [1])"},
          {[](Session& session) { session.Where("a=?", 2).OrderBy("a").Limit(2).Update(Member{.Age = 1}).Ignore(); },
           R"(UPDATE "member" SET "age" = ? WHERE id IN (SELECT TOP (2) id FROM "member"WHERE (a=?) ORDER BY a) [1 2])"},
          {[](Session& session) { EXPECT_FAILS(session.Limit(1).Delete(Member{}), "Not implemented"); }, " []"},
      });
}

// Oracle numbers rows as they are accepted, so a direct ROWNUM > 20 would never hold. The inner
// query therefore caps at 10 + 20 = 30 and the outer one drops the first 20, which leaves rows 21
// to 30.
TEST(StatementTextTest, OracleTextsWithoutAServer) {
  ExpectTexts(
      "oracle",
      {
          {[](Session& session) { FindMembers(session.Select("*").Alias("m").Limit(10, 20)); },
           "SELECT * FROM (SELECT at.*,ROWNUM RN FROM (SELECT * FROM [member] [m]) at WHERE ROWNUM <= 30) aat "
           "WHERE RN > 20 []"},
          {[](Session& session) { session.Table("t").Exist().Ignore(); }, "SELECT * FROM  [t]  WHERE ROWNUM=1 []"},
          {[](Session& session) { session.Table("t").Where("a").Exist().Ignore(); },
           "SELECT * FROM [t]  WHERE ((a)) AND ROWNUM=1 []"},
          {[](Session& session) { session.Cols("age").Insert(std::vector<Member>{{.Age = 1}, {.Age = 2}}).Ignore(); },
           "INSERT ALL INTO [member] ([age]) VALUES (:1) INTO [member] ([age]) VALUES (:2) SELECT 1 FROM DUAL [1 2]"},
      });
}

}  // namespace
}  // namespace lumeris::brelko
