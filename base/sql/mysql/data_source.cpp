/*
 * Turns a connection string such as "user:password@tcp(host:port)/database?name=value" into a
 * DataSource. ParseDataSource cuts the text apart from its end and reads the parameters first,
 * because the parameter escaped decides how ReadName treats the names before them. Parts that are
 * left out keep the defaults of DataSource.
 */
#include "base/sql/mysql/data_source.h"

#include <algorithm>

#include "base/net/address.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "base/url/escape.h"

namespace lumeris::sql::mysql {
namespace {

// Callers pass a fixed description, or at most the name of a parameter, because the connection
// string holds a password that must not appear in errors.
Error Invalid(std::string_view what) {
  return errors::Format("mysql: invalid connection string: %s", what);
}

bool IsWord(std::string_view name) {
  return !name.empty() &&
         std::ranges::all_of(name, [](char letter) { return text::IsAsciiAlphanumeric(letter) || letter == '_'; });
}

/// The user, the address or the database.
Result<std::string> ReadName(std::string_view written, const DataSource& source) {
  if (!source.Escaped) {
    return std::string(written);
  }
  return TRY_OR(url::PathUnescape(written), Invalid("a name has a malformed escape"));
}

Result<> ReadHostAndPort(std::string_view address, DataSource& source) {
  // Without a port the whole address is the host, freed of its brackets: "[::1]" becomes "::1". An
  // empty host or port leaves the default in place.
  const auto parts = net::SplitHostPort(address).Or({std::string(text::Trim(address, "[]")), ""});
  if (!parts.Host.empty()) {
    source.Host = parts.Host;
  }
  if (!parts.Port.empty()) {
    source.Port = TRY_OR(net::ParsePort(parts.Port), Invalid("the port is no port number"));
  }
  return {};
}

Result<> ReadServer(std::string_view server, DataSource& source) {
  // "tcp(db:3307)" gives the protocol "tcp" and "db:3307)", whose parenthesis is then removed. A
  // bare "db:3307" would be taken for a protocol and refused.
  auto [protocol, written, hasAddress] = text::Cut(server, "(");
  if (hasAddress && !text::ConsumeSuffix(written, ")")) {
    return Invalid("the address lacks its closing parenthesis");
  }
  const std::string address = TRY(ReadName(written, source));
  if (protocol == "unix") {
    source.Socket = address.empty() ? "/tmp/mysql.sock" : address;
    return {};
  }
  if (protocol == "tcp" || protocol.empty()) {
    return ReadHostAndPort(address, source);
  }
  return Invalid("the protocol is neither tcp nor unix");
}

Result<> ReadParameter(std::string_view name, std::string value, DataSource& source) {
  const bool namesCharset = name == "charset" || name == "collation";
  if (namesCharset && !IsWord(value)) {
    return errors::New("not a name");
  }
  if (name == "escaped") {
    source.Escaped = TRY(text::ParseBool(value));
  } else if (name == "charset") {
    source.Charset = std::move(value);
  } else if (name == "collation") {
    // The character set is the part before the first underscore: "utf8mb4_bin" gives "utf8mb4".
    source.Charset = text::Cut(value, "_").Before;
    source.Collation = std::move(value);
  } else if (name == "tls") {
    source.TLS = std::move(value);
  } else if (name == "parseTime") {
    source.ParseTime = TRY(text::ParseBool(value));
  } else if (name == "loc") {
    source.Location = TRY(Zone::Load(value));
  } else if (name == "allowNativePasswords") {
    source.AllowNativePasswords = TRY(text::ParseBool(value));
  } else if (name == "allowCleartextPasswords") {
    source.AllowCleartextPasswords = TRY(text::ParseBool(value));
  } else if (name == "timeout") {
    source.Timeout = TRY(ParsePlainDuration(value));
  } else {
    // A name not known here is no error but is kept as a variable, with any quotes its value has.
    source.Variables.emplace_back(name, std::move(value));
  }
  return {};
}

Result<> ReadParameters(std::string_view query, DataSource& source) {
  for (const std::string_view pair : text::SplitViews(query, "&")) {
    const auto [name, escaped, hasValue] = text::Cut(pair, "=");
    if (!hasValue) {
      continue;
    }
    if (!IsWord(name)) {
      return Invalid("the name of a parameter is no word");
    }
    auto value = url::QueryUnescape(escaped);
    // The underlying error is dropped, and only the name is reported, which IsWord has checked by
    // now.
    if (!value || !ReadParameter(name, std::move(*value), source)) {
      return Invalid(text::Format("the parameter %s has a bad value", name));
    }
  }
  return {};
}

}  // namespace

Result<DataSource> ParseDataSource(std::string_view text) {
  // The last slash counts, since a socket path has its own: "unix(/tmp/a.sock)/app" names the
  // database app. A slash in a parameter must therefore be written as %2F.
  const auto [front, back, hasSlash] = text::CutLast(text, "/");
  if (!hasSlash && !text.empty()) {
    return Invalid("the slash before the database name is missing");
  }
  DataSource source;
  const text::Halves databaseAndQuery = text::Cut(back, "?");
  TRY(ReadParameters(databaseAndQuery.After, source));
  source.Database = TRY(ReadName(databaseAndQuery.Before, source));

  // Cutting at the last @ and then at the first colon lets a password contain both: "a:b:c@d@"
  // gives the user "a" and the password "b:c@d".
  const auto [account, server, hasAccount] = text::CutLast(front, "@");
  if (hasAccount) {
    const text::Halves parts = text::Cut(account, ":");
    source.User = TRY(ReadName(parts.Before, source));
    // Taken as written even when escaped is set, unlike the user, the address and the database.
    source.Password = parts.After;
  }
  TRY(ReadServer(hasAccount ? server : front, source));
  return source;
}

}  // namespace lumeris::sql::mysql
