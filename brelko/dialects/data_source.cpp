/*
 * Reads the data source text of a database driver and returns a Uri with the database type and,
 * where found, its name. ParseMySQL also picks up the charset, ParseMyMySQL the login and network
 * parts. Formats that overlap share a reader: MySQL and Goracle use the network form, both Oracle
 * parsers end in OracleUri, and ParsePgx hands over to ParsePostgres, which chooses between a URL
 * and a list of options.
 */
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "base/url/url.h"
#include "brelko/dialects/dialects.h"

namespace lumeris::brelko::dialects {
namespace {

constexpr errors::Named ErrNoDbName{"dbname is empty"};

/// The parts of user:password@network(address)/database?options.
std::optional<regex::Match> MatchNetworkForm(std::string_view dataSourceName) {
  // Compiled once, on first use. In u:p@tcp(db)/shop?charset=utf8 the parts are u, p, tcp, db,
  // shop and charset=utf8. Only the slash is required. The user ends at the first colon, so a
  // password may hold colons.
  static const auto form = regex::Regex::MustCompile(
      R"(^(?:(?P<user>.*?)(?::(?P<passwd>.*))?@)?(?:(?P<net>[^\(]*)(?:\((?P<addr>[^\)]*)\))?)?)"
      R"(\/(?P<dbname>.*?)(?:\?(?P<params>[^\?]*))?$)");
  return form.Find(dataSourceName);
}

Result<url::URL> ParseURL(std::string_view dataSourceName) {
  // The reader's own error quotes the text, password and all.
  return TRY_OR(url::Parse(dataSourceName), errors::New("the data source is not a valid URL"));
}

Result<> ReadProtocolPart(std::string_view part, Uri& uri) {
  // Only the first colon cuts: "tcp:db:3306,timeout=5s" gives the protocol "tcp", the address
  // "db:3306" and one option.
  const auto [protocol, rest, found] = text::Cut(part, ":");
  if (!found) {
    return errors::New("Wrong protocol part of URI");
  }
  const std::vector<std::string_view> pieces = text::SplitViews(rest, ",");
  uri.Proto = protocol;
  uri.Raddr = pieces.front();
  for (const std::string_view option : std::span(pieces).subspan(1)) {
    const auto [name, given, hasValue] = text::Cut(option, "=");
    // An option without "=" counts as "true".
    const std::string_view value = hasValue ? given : "true";
    if (name == "laddr") {
      uri.Laddr = value;
    } else if (name == "timeout") {
      uri.Timeout = TRY(ParsePlainDuration(value));
    } else {
      return errors::Format("Unknown option: %s", name);
    }
  }
  return {};
}

constexpr std::string_view Blanks = " \t\n\v\f\r";

/// Takes a value in single quotes, in which a backslash escapes, off the front of `rest`. Nothing when it has no end.
std::optional<std::string> TakeQuotedValue(std::string_view& rest) {
  std::string value;
  // Starts behind the opening quote, which the caller has checked. The text is shortened only once
  // the closing quote is found.
  for (size_t i = 1; i < rest.size(); ++i) {
    if (rest[i] == '\'') {
      rest.remove_prefix(i + 1);
      return value;
    }
    // The backslash is dropped and the next character taken as it is, so an escaped quote does not
    // end the value.
    if (rest[i] == '\\' && i + 1 < rest.size()) {
      ++i;
    }
    value += rest[i];
  }
  return std::nullopt;
}

Result<std::string> DbNameOfOptions(std::string_view options) {
  if (options.empty()) {
    return errors::Format("invalid options: %s", options);
  }
  std::optional<std::string> dbName;
  // Takes one key=value pair per round. In "user=me dbname='my db'" the second round cuts
  // "dbname='my" at the blank; that is enough for the key, and TakeQuotedValue then reads the
  // value from the full text.
  for (auto rest = text::TrimLeft(options, Blanks); !rest.empty(); rest = text::TrimLeft(rest, Blanks)) {
    const auto [key, bareValue, found] = text::Cut(rest.substr(0, rest.find_first_of(Blanks)), "=");
    // Positions count from 1: in "a=1 oops" 4 of 8 characters are left, which gives 5.
    if (!found) {
      // The word may be the second half of a password.
      return errors::Format("invalid option: at position %d", options.size() - rest.size() + 1);
    }
    rest.remove_prefix(key.size() + 1);
    std::optional<std::string> value;
    if (bareValue.starts_with('\'')) {
      value = TakeQuotedValue(rest);
      if (!value) {
        return errors::Format("invalid option: %q", key);
      }
    } else if (!bareValue.empty()) {
      value = bareValue;
      rest.remove_prefix(bareValue.size());
    }
    // The last dbname counts, and a bare "dbname=" clears an earlier one, which ends in
    // ErrNoDbName.
    if (key == "dbname") {
      dbName = std::move(value);
    }
  }
  if (!dbName) {
    return ErrNoDbName;
  }
  return *dbName;
}

/// Escaped as it would stand among options.
Result<std::string> DbNameOfURL(std::string_view dataSourceName) {
  const url::URL address = TRY(ParseURL(dataSourceName));
  std::string dbName;
  for (const char character : text::TrimPrefix(address.Path, "/")) {
    if (character == ' ' || character == '\'' || character == '\\') {
      dbName += '\\';
    }
    dbName += character;
  }
  if (dbName.empty()) {
    return ErrNoDbName;
  }
  return dbName;
}

Result<Uri> OracleUri(const std::optional<regex::Match>& match) {
  if (!match || match->Named("dbname").empty()) {
    return ErrNoDbName;
  }
  return Uri{.DbType = std::string(dbtype::Oracle), .DbName = std::string(match->Named("dbname"))};
}

}  // namespace

Result<Uri> ParseSQLite(std::string_view dataSourceName) {
  // Without a "?" the whole text is the name; "test.db?cache=shared" gives "test.db".
  return Uri{.DbType = std::string(dbtype::SQLite), .DbName = std::string(text::Cut(dataSourceName, "?").Before)};
}

Result<Uri> ParseMySQL(std::string_view dataSourceName) {
  Uri uri{.DbType = std::string(dbtype::MySQL)};
  // A text that does not match is no error here: the Uri then carries just the database type.
  if (const std::optional<regex::Match> match = MatchNetworkForm(dataSourceName)) {
    uri.DbName = match->Named("dbname");
    for (const std::string_view parameter : text::SplitViews(match->Named("params"), "&")) {
      if (const auto parts = text::SplitViews(parameter, "="); parts.size() == 2 && parts[0] == "charset") {
        uri.Charset = parts[1];
      }
    }
  }
  return uri;
}

Result<Uri> ParseMyMySQL(std::string_view dataSourceName) {
  Uri uri{.DbType = std::string(dbtype::MySQL)};
  const auto [before, after, hasProtocol] = text::Cut(dataSourceName, "*");
  if (hasProtocol) {
    TRY(ReadProtocolPart(before, uri));
  }
  // At most three parts, so slashes in the password survive: "shop/me/a/b" has the password "a/b".
  // Without a "*" the whole text is in the first half of the cut.
  const std::vector<std::string> parts = text::SplitN(hasProtocol ? after : before, "/", 3);
  if (parts.size() != 3) {
    return errors::New("Wrong database part of URI");
  }
  uri.DbName = parts[0];
  uri.User = parts[1];
  uri.Passwd = parts[2];
  return uri;
}

Result<Uri> ParsePostgres(std::string_view dataSourceName) {
  const bool isURL = dataSourceName.starts_with("postgresql://") || dataSourceName.starts_with("postgres://");
  Uri uri{.DbType = std::string(dbtype::Postgres)};
  uri.DbName = TRY(isURL ? DbNameOfURL(dataSourceName) : DbNameOfOptions(dataSourceName));
  return uri;
}

Result<Uri> ParsePgx(std::string_view dataSourceName) {
  constexpr size_t preambleSize = 9;
  // The preamble is recognised by its leading zero byte. A shorter text, or one that starts
  // otherwise, is passed on whole.
  const bool hasPreamble = dataSourceName.size() >= preambleSize && dataSourceName.front() == '\0';
  return ParsePostgres(dataSourceName.substr(hasPreamble ? preambleSize : 0));
}

Result<Uri> ParseODBC(std::string_view dataSourceName) {
  Uri uri{.DbType = std::string(dbtype::MSSQL)};
  if (dataSourceName.starts_with("sqlserver://")) {
    const url::Values query = TRY(ParseURL(dataSourceName)).Query();
    uri.DbName = query.Get("database");
  } else {
    for (const std::string_view option : text::SplitViews(dataSourceName, ";")) {
      const auto parts = text::SplitViews(text::TrimSpace(option), "=");
      // Option names match in either case, so "server=x;Database=shop" gives "shop". An option
      // with a second "=" is passed over.
      if (parts.size() == 2 && text::AsciiEqualFold(parts[0], "database")) {
        uri.DbName = parts[1];
      }
    }
  }
  if (uri.DbName.empty()) {
    return errors::New("no db name provided");
  }
  return uri;
}

Result<Uri> ParseOci8(std::string_view dataSourceName) {
  // The parts are greedy, so the database name is what follows the last slash: "me/pw@db/orcl"
  // gives "orcl".
  static const auto form = regex::Regex::MustCompile(R"(^(?P<user>.*)\/(?P<password>.*)@(?P<net>.*)\/(?P<dbname>.*))");
  return OracleUri(form.Find(dataSourceName));
}

Result<Uri> ParseGoracle(std::string_view dataSourceName) {
  return OracleUri(MatchNetworkForm(dataSourceName));
}

}  // namespace lumeris::brelko::dialects
