#include "pellow/connect_params.h"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>

#include "base/os/environment.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"
#include "base/url/url.h"

namespace lumeris::pellow {
namespace {

constexpr std::string_view LocalHost = "localhost";
constexpr uint64_t SmallestPacket = 512;
constexpr uint64_t LargestPacket = 32767;
constexpr uint8_t ReadOnlyIntent = 0x20;

/// What a connection string says, under names in lower case. A later entry replaces an earlier one.
using Settings = std::map<std::string, std::string, std::less<>>;

Settings SplitConnectionString(std::string_view text) {
  Settings settings;
  for (const std::string_view part : text::SplitViews(text, ";")) {
    const auto [key, value, found] = text::Cut(part, "=");
    if (const std::string_view name = text::TrimSpace(key); !name.empty()) {
      settings[text::ToLower(name)] = text::TrimSpace(value);
    }
  }
  return settings;
}

Result<Settings> SplitConnectionStringURL(std::string_view text) {
  // A reason may quote what stood in the wrong place, which is often a piece of the password.
  const auto reasonAlone = [](const Error& error) {
    const std::string_view reason = error.Causes().empty() ? error.Text() : error.Causes().front().Text();
    return errors::Format("invalid connection URL: %s", text::TrimSpace(text::Cut(reason, "\"").Before));
  };
  const url::URL parsed = TRY_OR(url::Parse(text), reasonAlone(error));
  const url::Values query = TRY_OR(url::ParseQuery(parsed.RawQuery), reasonAlone(error));

  Settings settings;
  if (parsed.User) {
    settings["user id"] = parsed.User->Username;
    if (parsed.User->Password) {
      settings["password"] = *parsed.User->Password;
    }
  }
  settings["server"] = parsed.Hostname();
  if (!parsed.Path.empty()) {
    settings["server"] += "\\" + parsed.Path.substr(1);
  }
  if (const std::string_view port = parsed.Port(); !port.empty()) {
    settings["port"] = port;
  }
  for (const auto& [key, values] : query) {
    if (values.size() > 1) {
      return errors::Format("key %s provided more than once", key);
    }
    settings[text::ToLower(key)] = values.front();
  }
  return settings;
}

/// Reads what stands between braces up to the closing one, and takes it off the text. Doubled closing braces are one.
std::optional<std::string> TakeBracedValue(std::string_view& rest) {
  std::string value;
  for (;;) {
    const size_t brace = rest.find('}');
    if (brace == std::string_view::npos) {
      return std::nullopt;
    }
    value += rest.substr(0, brace);
    rest.remove_prefix(brace + 1);
    if (!text::ConsumePrefix(rest, "}")) {
      return value;
    }
    value += '}';
  }
}

Result<Settings> SplitConnectionStringOdbc(std::string_view text) {
  Settings settings;
  std::string_view rest = text;
  const auto index = [&] { return text.size() - rest.size(); };
  for (;;) {
    do {
      rest = text::TrimLeftSpace(rest);
    } while (text::ConsumePrefix(rest, ";"));
    if (rest.empty()) {
      return settings;
    }
    if (rest.front() == '=') {
      return errors::Format("Unexpected character = at index %d. Expected start of key or semi-colon or whitespace.",
                            index());
    }

    const std::string_view key = rest.substr(0, rest.find_first_of("=;"));
    std::string& value = settings[text::ToLower(text::TrimRightSpace(key))];
    value.clear();
    rest.remove_prefix(key.size());
    if (!text::ConsumePrefix(rest, "=")) {
      continue;
    }

    rest = text::TrimLeftSpace(rest);
    if (!text::ConsumePrefix(rest, "{")) {
      const std::string_view bare = rest.substr(0, rest.find(';'));
      value = text::TrimRightSpace(bare);
      rest.remove_prefix(bare.size());
      continue;
    }
    std::optional<std::string> braced = TakeBracedValue(rest);
    if (!braced) {
      return errors::Format("Unexpected end of braced value at index %d.", text.size());
    }
    value = std::move(*braced);
    rest = text::TrimLeftSpace(rest);
    if (!rest.empty() && rest.front() != ';') {
      return errors::Format("Unexpected character %s at index %d. Expected semi-colon or whitespace.",
                            text::FirstRunes(rest, 1), index());
    }
  }
}

Result<Settings> Split(std::string_view text) {
  if (text::ConsumePrefix(text, "odbc:")) {
    return SplitConnectionStringOdbc(text);
  }
  if (text.starts_with("sqlserver://")) {
    return SplitConnectionStringURL(text);
  }
  return SplitConnectionString(text);
}

Result<uint64_t> ParsePort(std::string_view text) {
  return text::ParseUint(text, 10, 16);
}

Result<uint64_t> ParsePrefixed16(std::string_view text) {
  return text::ParseUint(text, text::BaseFromPrefix, 16);
}

Result<Duration> ParseSeconds(std::string_view text) {
  constexpr int BitsThatFitDuration = 33;
  return std::chrono::seconds(TRY(text::ParseUint(text, 10, BitsThatFitDuration)));
}

/// Gives access to the settings, with errors that say what is wrong.
class Reader {
 public:
  explicit Reader(const Settings& settings) : settings(settings) {}

  const std::string* Find(std::string_view key) const {
    const auto found = settings.find(key);
    return found != settings.end() ? &found->second : nullptr;
  }

  std::string Text(std::string_view key, std::string_view otherwise = "") const {
    const std::string* value = Find(key);
    return value != nullptr ? *value : std::string(otherwise);
  }

  /// Leaves `target` as it is when there is no such setting.
  template <class Target, class Value>
  Result<> Read(std::string_view key, std::string_view name, Result<Value> (*parse)(std::string_view),
                Target& target) const {
    if (const std::string* value = Find(key)) {
      target = static_cast<Target>(TRY_OR(parse(*value), errors::Format("Invalid %s '%s': %w", name, *value, error)));
    }
    return {};
  }

 private:
  const Settings& settings;
};

void ReadServer(std::string_view server, ConnectParams& params) {
  const auto [host, instance, found] = text::Cut(server, "\\");
  const bool local = host.empty() || host == "." || text::AsciiEqualFold(host, "(local)");
  params.Host = local ? LocalHost : host;
  params.Instance = instance;
}

Result<> ReadEncryption(const Reader& from, ConnectParams& params) {
  const std::string* encrypt = from.Find("encrypt");
  if (encrypt == nullptr) {
    params.TrustServerCertificate = true;
  } else if (text::AsciiEqualFold(*encrypt, "DISABLE")) {
    params.DisableEncryption = true;
  } else {
    TRY(from.Read("encrypt", "encrypt", text::ParseBool, params.Encrypt));
  }
  TRY(from.Read("trustservercertificate", "trust server certificate", text::ParseBool, params.TrustServerCertificate));
  params.Certificate = from.Text("certificate");
  params.HostInCertificateProvided = from.Find("hostnameincertificate") != nullptr;
  params.HostInCertificate = from.Text("hostnameincertificate", params.Host);
  return {};
}

}  // namespace

Result<ConnectParams> ParseConnectParams(std::string_view text) {
  const Settings settings = TRY(Split(text));
  const Reader from(settings);
  ConnectParams params;

  constexpr auto parseFlags = +[](std::string_view value) { return text::ParseUint(value); };
  TRY(from.Read("log", "log parameter", parseFlags, params.LogFlags));
  ReadServer(from.Text("server"), params);
  params.Database = from.Text("database");
  params.User = from.Text("user id");
  params.Password = from.Text("password");
  TRY(from.Read("port", "tcp port", ParsePort, params.Port));

  uint64_t packetSize = params.PacketSize;
  TRY(from.Read("packet size", "packet size", ParsePrefixed16, packetSize));
  params.PacketSize = static_cast<uint16_t>(std::clamp(packetSize, SmallestPacket, LargestPacket));

  TRY(from.Read("connection timeout", "connection timeout", ParseSeconds, params.ConnTimeout));
  TRY(from.Read("dial timeout", "dial timeout", ParseSeconds, params.DialTimeout));
  TRY(from.Read("keepalive", "keepAlive value", ParseSeconds, params.KeepAlive));
  TRY(ReadEncryption(from, params));

  params.Workstation = from.Text("workstation id", os::Hostname().Or(""));
  params.AppName = from.Text("app name", params.AppName);
  if (from.Text("applicationintent") == "ReadOnly") {
    if (params.Database.empty()) {
      return errors::New("Database must be specified when ApplicationIntent is ReadOnly");
    }
    params.TypeFlags = ReadOnlyIntent;
  }
  params.FailOverPartner = from.Text("failoverpartner");
  TRY(from.Read("failoverport", "tcp port", ParsePrefixed16, params.FailOverPort));
  return params;
}

}  // namespace lumeris::pellow
