#pragma once

#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/sql/db.h"
#include "brelko/beans/bean.h"
#include "brelko/builder/cond.h"

namespace lumeris::brelko {

class Engine;
class Rows;
struct SessionState;
struct Statement;

/// A session of an engine group reads from a replica while no transaction is open.
enum class SessionKind : uint8_t { Plain, Group };

/// A step that a session runs with a bean; see `Session::Before` and `Session::After`.
using BeanClosure = std::function<void(records::Ref bean)>;

/// A caller's store for what `Session::Get` has loaded, by SQL text and arguments. It receives and hands out copies.
class ContextCache {
 public:
  virtual ~ContextCache() = default;

  /// Null when there is nothing under the key.
  virtual std::shared_ptr<const records::Box> Get(const std::string& key) = 0;
  virtual void Put(const std::string& key, std::shared_ptr<const records::Box> value) = 0;
};

/// One unit of work on an engine, which must outlive it. Used by one task at a time. Destroying it closes it, which
/// rolls an open transaction back.
///
/// Chain methods build a statement; the operation that ends the chain runs it and, whatever the outcome, leaves a
/// fresh one. A chain method never fails: what it cannot accept is reported by that operation.
///
///   TRY(session.Where("org_id = ?", orgId).Asc("login").Limit(10).Find(users));
///   std::optional<User> user = TRY(session.Get<User>("login = ?", login));
///   TRY(session.ID(id).Cols("name", "theme").Update(User{.Name = name}));
///   TRY(session.Exec("DELETE FROM star WHERE id IN (" + builder::Placeholders(ids.size()) + ")", ids));
///
/// Wherever a method takes `args...` or `names...`, a list among them (`sql::Values`, `std::vector<int64_t>`, ...)
/// stands for its elements. Values travel as arguments; every text and name becomes SQL as it is, so it must be the
/// program's own and never come from a request.
class Session {
 public:
  explicit Session(Engine& engine, SessionKind kind = SessionKind::Plain);
  Session(Session&&) noexcept;
  Session& operator=(Session&&) noexcept;
  ~Session();

  // Life cycle.

  /// Replaces the session by a new one of the same engine.
  void Init();

  /// Drops the prepared statements and rolls an open transaction back. The session can be used again.
  void Close();

  /// True before the first use and after `Close`.
  bool IsClosed() const;

  /// Makes every operation close the session on its way out.
  Session& AutoClose();

  /// A session with a copy of the statement and the settings, in the same transaction.
  Session Clone() const;

  Engine& GetEngine() const;
  sql::DB& DB();

  /// The context under which statements run from now on.
  Session& Context(lumeris::Context ctx);
  const lumeris::Context& GetContext() const;

  /// Outside transactions, prepares each text once and keeps it until `Close`.
  Session& Prepare();

  /// This session's own switch for the logging of queries and transactions.
  Session& MustLogSQL(bool log = true);

  /// The last text that was sent, as the database received it, with its arguments.
  const builder::Fragment& LastSQL() const;

  Result<> Ping();
  Result<> PingContext(const lumeris::Context& ctx);

  // Transactions. `Begin` does nothing inside a transaction, `Commit` and `Rollback` do nothing outside.

  Result<> Begin(const sql::TxOptions& options = {});

  /// Commits, then runs the `After` closures and processors of the beans written. They are dropped if it fails.
  Result<> Commit();
  Result<> Rollback();
  bool InTransaction() const;

  /// Runs a step of the open transaction, which goes on if the step fails: then only what the step has written is
  /// undone, with the `After` work that waits for the commit. See `sql::Tx::InSavepoint`.
  Result<> InSavepoint(const std::function<Result<>()>& step);

  // The table.

  /// `Table("user")`, `Table(User{})`, `Table({"org_user", "ou"})`. Otherwise the operation's bean names the table.
  Session& Table(const TableRef& table);
  Session& Alias(std::string_view alias);

  /// `Join("INNER", "org", "org.id = org_user.org_id")`. A sub-query is known by the name of its own table.
  template <class... Args>
  Session& Join(std::string_view joinOperator, const TableRef& table, std::string_view on, const Args&... args) {
    return JoinTable(joinOperator, table, on, builder::Arguments(args...));
  }

  template <class... Args>
  Session& Join(std::string_view joinOperator, const builder::Builder& query, std::string_view on,
                const Args&... args) {
    return JoinSubquery(joinOperator, query, on, builder::Arguments(args...));
  }

  /// Makes the next read run this text in place of a generated one.
  template <class... Args>
  Session& SQL(std::string_view text, const Args&... args) {
    return RawSQL(text, builder::Arguments(args...));
  }

  Session& SQL(const builder::Builder& query);

  /// The older spelling of `SQL`.
  template <class... Args>
  Session& Sql(std::string_view text, const Args&... args) {
    return SQL(text, args...);
  }

  // Conditions.

  /// `Where` and `And` are the same. An empty text adds nothing.
  template <class... Args>
  Session& Where(std::string_view text, const Args&... args) {
    return And(builder::Expr(text, args...));
  }

  template <class... Args>
  Session& And(std::string_view text, const Args&... args) {
    return And(builder::Expr(text, args...));
  }

  template <class... Args>
  Session& Or(std::string_view text, const Args&... args) {
    return Or(builder::Expr(text, args...));
  }

  Session& Where(const builder::Cond& cond) { return And(cond); }
  Session& And(const builder::Cond& cond);
  Session& Or(const builder::Cond& cond);

  /// Equalities by column. `Where` and `And` quote the names; `Or` takes them as they are.
  Session& Where(const builder::EqMap& equalities) { return And(equalities); }
  Session& And(const builder::EqMap& equalities);
  Session& Or(const builder::EqMap& equalities);

  /// Takes a list or a sub-query. An empty list matches no row in `In` and every row in `NotIn`.
  Session& In(std::string_view column, const builder::Operand& values);
  Session& NotIn(std::string_view column, const builder::Operand& values);

  /// The primary key, a value for each of its columns. It needs a bean's table: with a table that is known only by
  /// name the operation fails.
  template <class... Args>
  Session& ID(const Args&... values) {
    return Key(builder::Arguments(values...));
  }

  /// The older spelling of `ID`.
  template <class... Args>
  Session& Id(const Args&... values) {
    return ID(values...);
  }

  /// Keeps the set fields of the operation's bean from becoming conditions.
  Session& NoAutoCondition(bool off = true);

  /// Reaches rows that are marked as deleted too, and makes `Delete` really remove rows.
  Session& Unscoped();

  /// The condition built so far.
  const builder::Cond& Conds() const;

  // Columns. Each of the names may also be several, separated by commas.

  /// The select list, as it stands.
  Session& Select(std::string_view list);

  /// The only columns to read or write. An update writes them even when they are zero.
  template <class... Names>
  Session& Cols(const Names&... names) {
    return Mark(ColumnRole::Chosen, NameList(names...));
  }

  template <class... Names>
  Session& Distinct(const Names&... names) {
    return Mark(ColumnRole::Distinct, NameList(names...));
  }

  template <class... Names>
  Session& Omit(const Names&... names) {
    return Mark(ColumnRole::Omitted, NameList(names...));
  }

  /// Columns that take part in an update or a bean's conditions even when they are zero.
  template <class... Names>
  Session& MustCols(const Names&... names) {
    return Mark(ColumnRole::Required, NameList(names...));
  }

  Session& AllCols();

  /// Lets boolean fields take part in an update or a bean's conditions: all, or the named ones.
  Session& UseBool();

  template <class... Names>
  Session& UseBool(const Names&... names) {
    return MustCols(names...);
  }

  /// Columns that are written as NULL when they are zero, except by the insert of a list.
  template <class... Names>
  Session& Nullable(const Names&... names) {
    return Mark(ColumnRole::NullWhenZero, NameList(names...));
  }

  Session& Incr(std::string_view column, sql::Value amount = 1);
  Session& Decr(std::string_view column, sql::Value amount = 1);

  /// Sets a column from a sub-query, a value, or a text, which is SQL: `SetExpr("name", "upper(name)")`.
  Session& SetExpr(std::string_view column, const builder::Operand& expression);

  // Grouping, order and paging.

  Session& GroupBy(std::string_view keys);
  Session& Having(std::string_view condition);
  Session& OrderBy(std::string_view order);

  template <class... Names>
  Session& Asc(const Names&... names) {
    return Order(NameList(names...), " ASC");
  }

  template <class... Names>
  Session& Desc(const Names&... names) {
    return Order(NameList(names...), " DESC");
  }

  Session& Limit(int64_t limit, std::optional<int64_t> offset = std::nullopt);

  /// Makes `Iterate` read pages of this many rows.
  Session& BufferSize(int64_t rows);

  // Switches.

  Session& ForUpdate();
  Session& NoAutoTime();
  Session& NoCache();

  /// Whether a field that stands for a row of another table is loaded with its bean. It is, unless switched off.
  Session& Cascade(bool load = true);
  Session& NoCascade() { return Cascade(false); }

  /// The cache must outlive the next operation.
  Session& ContextCache(brelko::ContextCache& cache);

  /// For the tables that this session creates from now on.
  Session& StoreEngine(std::string_view storeEngine);
  Session& Charset(std::string_view charset);

  /// Runs with the bean of the next insert, update or delete, and until then with each bean that is read. Inside a
  /// transaction `After` waits for the commit, as the processors do (see brelko/beans/processors.h).
  Session& Before(BeanClosure closure);
  Session& After(BeanClosure closure);

  // Reading. The set fields of a `conditions` bean each add an equality. Finding no row is no error.

  /// Appends the rows to a list of records, of single values, of lists or of maps by column name, or enters records
  /// into a map under their primary keys. Records arrive only when all rows could be read.
  Result<> Find(Destination rows, const Bean& conditions = {});

  template <class T>
  Result<std::vector<T>> Find() {
    std::vector<T> rows;
    TRY(Find(rows));
    return rows;
  }

  /// `Find`, and the number of rows that match without limit and offset.
  Result<int64_t> FindAndCount(Destination rows, const Bean& conditions = {});

  /// Reads the first matching row, if there is one, into a record (whose set fields are conditions), a single value,
  /// a list or a map by column name. NULL leaves a field or an integer, text or boolean as it was.
  Result<bool> Get(Destination row);

  template <class T, class... Args>
  Result<std::optional<T>> Get(std::string_view condition = {}, const Args&... args) {
    T row{};
    const bool found = TRY(Where(condition, args...).Get(row));
    return found ? std::optional<T>(std::move(row)) : std::nullopt;
  }

  Result<bool> Exist(const Bean& conditions = {});
  Result<int64_t> Count(const Bean& conditions = {});

  template <class T>
  Result<int64_t> Count() {
    static_assert(sizeof(T) == 0,
                  "the table comes from a record: Count(User{}), or from its name: Table(\"user\").Count()");
    return 0;
  }

  /// A column with a space or a parenthesis in it is an expression.
  Result<double> Sum(const Bean& conditions, std::string_view column);
  Result<int64_t> SumInt(const Bean& conditions, std::string_view column);
  Result<std::vector<double>> Sums(const Bean& conditions, const std::vector<std::string>& columns);
  Result<std::vector<int64_t>> SumsInt(const Bean& conditions, const std::vector<std::string>& columns);

  /// Calls `Result<> visit(int64_t index, T& bean)` for each row until it fails. Unless `BufferSize` asked for pages,
  /// the query holds its connection meanwhile.
  template <class T, class Visitor>
  Result<> Iterate(const T& conditions, Visitor visit) {
    return IterateRecords(records::ConstRef::To(conditions), [&](int64_t index, records::Ref bean) -> Result<> {
      return visit(index, *static_cast<T*>(bean.value));
    });
  }

  /// A row iterator (brelko/session/rows.h) for records of the bean's type.
  Result<brelko::Rows> Rows(const Bean& conditions);

  // Writing. Each method returns the number of rows affected.

  /// Writes records, maps (which need `Table`) and lists of either; a list of records is one statement, and gets no
  /// new ids back. An empty list is an error. Stops at the first failure; `RowsInserted` (brelko/error.h) then tells
  /// what was written before it.
  template <class... Beans>
  Result<int64_t> Insert(Beans&&... beans) {
    return InsertAll({Bean(beans)...});
  }

  Result<int64_t> InsertOne(const Bean& bean);

  /// Writes a list of records, which may be empty. Either all of them have an id or none.
  Result<int64_t> InsertMulti(const Bean& list);

  /// Writes the set fields of a record (see `Cols`, `MustCols` and `UseBool`), or the entries of a map, into the
  /// matching rows. A field whose `ToDB` gives nothing is not set. A record with a version column changes only rows of
  /// its version.
  Result<int64_t> Update(const Bean& changes, const Bean& conditions = {});

  /// Removes the matching rows, or marks them where the table has a deleted column. Refused without any condition.
  Result<int64_t> Delete(const Bean& conditions);

  // Hand-written SQL. Without a text, a query runs what `SQL` set or the chain describes.

  template <class... Args>
  Result<sql::ExecResult> Exec(std::string_view text, const Args&... args) {
    return Exec(builder::Fragment{std::string(text), builder::Arguments(args...)});
  }

  Result<sql::ExecResult> Exec(builder::Fragment statement);
  Result<sql::ExecResult> Exec(const builder::Builder& statement);

  /// Rows as the text forms of their values by column name. NULL is the empty text.
  template <class... Args>
  Result<std::vector<std::map<std::string, std::string>>> Query(const Args&... textAndArgs) {
    return Given(textAndArgs...).QueryTextMaps();
  }

  /// The same as `Query`: texts hold any bytes.
  template <class... Args>
  Result<std::vector<std::map<std::string, std::string>>> QueryString(const Args&... textAndArgs) {
    return Query(textAndArgs...);
  }

  /// Rows as the text forms of their values in column order.
  template <class... Args>
  Result<std::vector<std::vector<std::string>>> QuerySliceString(const Args&... textAndArgs) {
    return Given(textAndArgs...).QueryTextLists();
  }

  /// Rows as the driver's values by column name.
  template <class... Args>
  Result<std::vector<ValueMap>> QueryInterface(const Args&... textAndArgs) {
    return Given(textAndArgs...).QueryValueMaps();
  }

  // The schema (schema/). `Table` gives another name than the bean's. Nothing is undone after a failure.

  /// Without its indexes; a table that exists stays as it is.
  Result<> CreateTable(AnyBean bean);
  Result<> CreateIndexes(AnyBean bean);
  Result<> CreateUniques(AnyBean bean);
  Result<> DropIndexes(AnyBean bean);
  Result<> DropTable(const TableRef& table);
  Result<bool> IsTableExist(const TableRef& table);
  Result<bool> IsTableEmpty(const TableRef& table);

  /// Brings the database up to the record types: creates missing tables, columns and indexes, widens text columns
  /// where it can, and logs the other differences. It DROPS every index that a type does not declare, so it is not for
  /// tables whose indexes come from migrations.
  Result<> Sync2(const std::vector<AnyBean>& beans);

  // For the ORM's own layers.

  /// Hands the statement over and leaves a fresh one.
  Statement TakeStatement();

 private:
  friend class Operation;

  enum class ColumnRole : uint8_t { Chosen, Distinct, Omitted, Required, NullWhenZero };
  using NameViews = std::vector<std::string_view>;

  explicit Session(std::shared_ptr<SessionState> state);

  template <class... Names>
  static NameViews NameList(const Names&... names) {
    NameViews list;
    (AppendNames(list, names), ...);
    return list;
  }

  static void AppendNames(NameViews& list, std::string_view name);
  static void AppendNames(NameViews& list, std::span<const std::string> names);
  static void AppendNames(NameViews& list, std::span<const std::string_view> names);

  Session& Given() { return *this; }
  Session& Given(const builder::Builder& query);

  template <class... Args>
  Session& Given(std::string_view text, const Args&... args) {
    return GivenSQL(text, builder::Arguments(args...));
  }

  Session& GivenSQL(std::string_view text, sql::Values args);
  Session& JoinTable(std::string_view joinOperator, const TableRef& table, std::string_view on, sql::Values args);
  Session& JoinSubquery(std::string_view joinOperator, const builder::Builder& query, std::string_view on,
                        sql::Values args);
  Session& RawSQL(std::string_view text, sql::Values args);
  Session& Key(sql::Values values);
  Session& Mark(ColumnRole role, const NameViews& names);
  Session& Order(const NameViews& names, std::string_view direction);

  Result<> IterateRecords(const Bean& conditions, const std::function<Result<>(int64_t, records::Ref)>& visit);
  Result<int64_t> InsertAll(std::initializer_list<Bean> beans);
  Result<std::vector<std::map<std::string, std::string>>> QueryTextMaps();
  Result<std::vector<std::vector<std::string>>> QueryTextLists();
  Result<std::vector<ValueMap>> QueryValueMaps();

  std::shared_ptr<SessionState> state;  ///< Shared only with the session's open row iterators.
};

}  // namespace lumeris::brelko
