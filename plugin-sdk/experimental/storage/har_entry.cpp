#include "plugin-sdk/experimental/storage/har_entry.h"

#include <set>

#include "base/http/cookie.h"
#include "base/http/proxy/inspect.h"

namespace lumeris::experimental::storage {
namespace {

using json::Value;

Value Pair(std::string_view name, std::string_view value) {
  return Value::Object({{"name", name}, {"value", value}});
}

/// The first value of each name.
Value HeaderPairs(const http::Header& header) {
  Value pairs = Value::Array();
  std::set<std::string_view> seen;
  for (const http::Header::Field& field : header) {
    if (seen.insert(field.Name).second) {
      pairs.Append(Pair(field.Name, field.Value));
    }
  }
  return pairs;
}

Value QueryPairs(const url::URL& url) {
  Value pairs = Value::Array();
  for (const auto& [name, values] : url.Query()) {
    pairs.Append(Pair(name, values.front()));
  }
  return pairs;
}

Value CookiePairs(const std::vector<http::Cookie>& cookies) {
  Value pairs = Value::Array();
  for (const http::Cookie& cookie : cookies) {
    pairs.Append(Pair(cookie.Name, cookie.Value));
  }
  return pairs;
}

Value RequestRecord(const http::Request& request, std::string_view body) {
  return Value::Object({
      {"method", request.Method},
      {"url", request.URL.Redacted()},
      {"httpVersion", request.Proto},
      {"cookies", CookiePairs(http::ReadCookies(request.Header))},
      {"headers", HeaderPairs(request.Header)},
      {"queryString", QueryPairs(request.URL)},
      {"postData", Value::Object({{"mimeType", request.Header.Get("Content-Type")}, {"text", body}})},
      {"headersSize", 0},
      {"bodySize", body.size()},
  });
}

Value ResponseRecord(const http::Response& response, std::string_view body) {
  const std::string_view type = response.Header.Get("Content-Type");
  return Value::Object({
      {"status", response.StatusCode},
      {"statusText", response.Status},
      {"httpVersion", response.Proto},
      {"cookies", CookiePairs(http::ReadSetCookies(response.Header))},
      {"headers", HeaderPairs(response.Header)},
      {"content", Value::Object({{"size", body.size()}, {"mimeType", type}, {"text", body}})},
      {"redirectURL", response.Header.Get("Location")},
      {"headersSize", -1},
      {"bodySize", body.size()},
  });
}

std::string TextOf(const Value& value) {
  return std::string(value.AsString().value_or(""));
}

http::Header HeaderOf(const Value& record) {
  http::Header header;
  for (const Value& pair : record["headers"].Items()) {
    header.Add(TextOf(pair["name"]), TextOf(pair["value"]));
  }
  return header;
}

http::Response ResponseOf(const Value& record) {
  std::string body = TextOf(record["content"]["text"]);
  const int64_t length = std::ssize(body);
  return {.StatusCode = static_cast<int>(record["status"].AsInt64().value_or(0)),
          .Status = TextOf(record["statusText"]),
          .Proto = TextOf(record["httpVersion"]),
          .Header = HeaderOf(record),
          .Body = std::make_unique<io::StringReader>(std::move(body)),
          .ContentLength = length};
}

}  // namespace

Result<Value> ToHAREntry(http::Request& request, http::Response& response, std::string_view started) {
  const std::string sent = TRY(http::PeekBody(request));
  const std::string received = TRY(http::PeekBody(response));
  return Value::Object({
      {"startedDateTime", started},
      {"time", 0},
      {"cache", Value::Object({{"comment", "Not cached"}})},
      {"timings", Value::Object({{"send", 0}, {"wait", 0}, {"receive", 0}})},
      {"request", RequestRecord(request, sent)},
      {"response", ResponseRecord(response, received)},
  });
}

Result<Entry> FromHAREntry(const Value& stored) {
  const Value& record = stored["request"];
  http::Request request = TRY(http::NewRequest(Context::Background(), TextOf(record["method"]), TextOf(record["url"])));
  request.Header = HeaderOf(record);
  request.SetBody(TextOf(record["postData"]["text"]));
  return Entry{std::move(request), ResponseOf(stored["response"])};
}

}  // namespace lumeris::experimental::storage
