/*
 * Reads a connection string of the form key=value,key=value into the client's options, and keeps
 * cache entries through that client. ParseRedisConnStr splits the string and ApplyPair applies one
 * pair at a time, so a repeated addr, password, db or pool_size replaces the earlier one. Parse
 * errors may quote parts of the string, so ConnStr carries the whole text along and Shown decides
 * what is hidden.
 */
#include "base/net/shown_address.h"
#include "base/redis/client.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/remotecache/remotecacheimpl/storage.h"

namespace lumeris::remotecache {
namespace {

constexpr std::string_view HiddenPassword = "password*********";

/// What a connection string says.
struct ConnStr {
  std::string_view Text;
  redis::Options Options;
  bool VerifiedTLS = false;
  bool InsecureTLS = false;
  /// A password with a comma is split there, so whatever follows one may be the rest of it.
  bool AfterPassword = false;

  /// Whoever gives a URL by mistake, or "user:password@host", has the password in there, maybe with a "," or a "=".
  std::string_view Shown(std::string_view part) const {
    // `part` must be a view into Text, since the range runs from its end to the end of Text. In
    // "user:a,b@host" the part "user:a" is followed by ",b@host", whose "@" hides it. An "@" after
    // ",password=" belongs to a declared password and doesn't count.
    const std::string_view rest = text::Cut({part.end(), Text.end()}, ",password=").Before;
    return AfterPassword || rest.contains('@') || part.contains("://") ? HiddenPassword : net::ShownAddress(part);
  }
};

Result<int> ParseNumber(std::string_view value, std::string_view complaint) {
  // The limit of 32 bits makes the cast lossless; a larger number is an error.
  return static_cast<int>(TRY_OR(text::ParseInt(value, 10, 32), errors::Format("%v: %w", complaint, error)));
}

Result<> ApplyPair(ConnStr& parsed, std::string_view key, std::string_view value) {
  if (key == "addr") {
    if (value.contains("://")) {
      // Otherwise each failure to connect would quote it, with its password.
      return errors::New("addr in redis connection string must be a host and a port, not a URL");
    }
    parsed.Options.Address = value;
  } else if (key == "password") {
    parsed.Options.Password = value;
    // "password=a,b" arrives as "password=a" and "b". The second is refused, and this flag keeps
    // "b" out of the message.
    parsed.AfterPassword = true;
  } else if (key == "db") {
    parsed.Options.Database = TRY(ParseNumber(value, "value for db in redis connection string must be a number"));
  } else if (key == "pool_size") {
    parsed.Options.PoolSize =
        TRY(ParseNumber(value, "value for pool_size in redis connection string must be a number"));
  } else if (key == "ssl") {
    if (value != "true" && value != "false" && value != "insecure") {
      return errors::New("ssl must be set to 'true', 'false', or 'insecure' when present");
    }
    // Repeated settings add up instead of replacing each other, and "true" wins:
    // "ssl=insecure,ssl=true" verifies the certificate.
    parsed.VerifiedTLS |= value == "true";
    parsed.InsecureTLS |= value == "insecure";
  } else {
    return errors::Format("unrecognized option '%v' in redis connection string", parsed.Shown(key));
  }
  return {};
}

Result<redis::Options> ParseRedisConnStr(std::string_view connStr) {
  ConnStr parsed{.Text = connStr};
  for (const std::string_view part : text::SplitViews(connStr, ",")) {
    // Split at the first "=", so "password=a=b" gives the password "a=b".
    const auto [key, value, isPair] = text::Cut(part, "=");
    if (!isPair) {
      // Something like "password:abc" lacks the "=" but still holds the password, hence the check
      // of how it starts.
      return errors::Format("incorrect redis connection string format detected for '%v', format is key=value,key=value",
                            part.starts_with("password") ? HiddenPassword : parsed.Shown(part));
    }
    TRY(ApplyPair(parsed, key, value));
  }
  // With "ssl=false", as without ssl, no TLS context is set.
  if (parsed.VerifiedTLS || parsed.InsecureTLS) {
    parsed.Options.TLS = TRY(net::TLSContext::ForClient({.InsecureSkipVerify = !parsed.VerifiedTLS}));
  }
  // A member of a local object would be copied without the move.
  return std::move(parsed.Options);
}

class RedisStorage final : public CacheStorage {
 public:
  explicit RedisStorage(const redis::Options& options) : client(options) {}

  Result<std::string> Get(const Context& ctx, std::string_view key) override {
    std::optional<std::string> data = TRY(client.Get(ctx, key));
    // The client reports a missing key as an empty optional, not as an error.
    if (!data) {
      return ErrCacheItemNotFound;
    }
    return std::move(*data);
  }

  Result<> Set(const Context& ctx, std::string_view key, std::string_view data, Duration expire) override {
    return client.Set(ctx, key, data, expire);
  }

  Result<> Delete(const Context& ctx, std::string_view key) override { return client.Del(ctx, key); }

 private:
  redis::Client client;
};

}  // namespace

Result<std::unique_ptr<CacheStorage>> NewRedisStorage(std::string_view connStr) {
  // A string that can't be parsed returns its error before a client is made.
  return std::make_unique<RedisStorage>(TRY(ParseRedisConnStr(connStr)));
}

}  // namespace lumeris::remotecache
