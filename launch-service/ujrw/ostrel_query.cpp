#include "launch-service/ujrw/ostrel_query.h"

#include <algorithm>
#include <list>

#include "base/json/writer.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "launch-service/ujrw/coded_error.h"

namespace lumeris::ujrw {
namespace {

using linelog::Level;

/// A regular expression for exactly this text.
std::string Literally(std::string_view text) {
  return text::Concat(R"(\Q)", text::ReplaceAll(text, R"(\E)", R"(\E\\E\Q)"), R"(\E)");
}

/// Selects the objects of a type with an attribute that the whole pattern matches.
std::string Selector(std::string_view type, std::string_view attribute, std::string_view pattern) {
  return text::Format("%s[=%s rx ^%s$]", type, attribute, pattern);
}

std::string QueryBody(std::string_view query, const Time& now) {
  json::Writer json({.Escape = json::Escaping::Unicode});
  json.BeginObject().Key("query").String(query);
  json.Key("startTime").String(GetTimeForUjrw(now));
  json.Key("endTime").String(GetTimeForUjrw(now.AddDate(0, 0, 1))).EndObject();
  return MUST(json.Finish());
}

bool IsTypeName(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char byte) {
    return text::IsAsciiAlphanumeric(byte) || byte == '_' || byte == '-' || byte == '.';
  });
}

std::string_view FirstNumber(std::string_view text) {
  const auto* const start = std::ranges::find_if(text, text::IsAsciiDigit);
  return {start, std::find_if_not(start, text.end(), text::IsAsciiDigit)};
}

/// A query that runs by itself.
struct Search {
  explicit Search(const Context& ctx) : Task(ctx) {}

  std::string Signature;
  tasks::Group Task;
};

std::string OnlySignature(const Context& ctx, const linelog::LineWriter& log, const UjrwExecutor& server,
                          std::string_view body) {
  const OstrelQueryResult result = TRY_OR(server.ExecuteOstrelQuery(ctx, body), "");
  if (const int64_t count = result.Status.Matched; count != 0 && count != 1) {
    log.Print(Level::Warn, "ostrel query matched with invalid count. match count: %d, ostrel query: %s", count, body);
  }
  return result.OnlySignature();
}

}  // namespace

std::string GetTimeForUjrw(const Time& time) {
  return time.Format("%Y%m%d_000000");
}

Result<std::string> QueryForSignature(std::string_view signature, const Time& now) {
  const auto [type, name, found] = text::Cut(signature, "#");
  if (!found || !IsTypeName(type)) {
    return Failure(http::StatusBadRequest, text::Format("signature %s is invalid", signature));
  }
  return QueryBody(Selector(type, "__sig__", Literally(signature)), now);
}

Result<std::vector<std::string>> QueriesForProcessor(std::string_view processor, std::string_view storageSerial,
                                                     const Time& now) {
  const std::string_view id = FirstNumber(processor);
  if (id.empty()) {
    return Failure(http::StatusBadRequest, text::Format("invalid processor name %s is specified.", processor));
  }
  const std::string ofStorage = "/&" + Selector("raidStorage", "serialNumber", Literally(storageSerial));
  const std::string name =
      text::Concat(Literally(text::Concat("raidMPB#", storageSerial, "-")), ".*", Literally(processor));
  return std::vector{QueryBody(Selector("raidMPB", "__sig__", name) + ofStorage, now),
                     QueryBody(Selector("raidMPB", "mpbId", Literally(id)) + ofStorage, now)};
}

Result<std::string> ExecuteNoMatchIgnore(const Context& ctx, const linelog::LineWriter& log, const UjrwExecutor& server,
                                         std::string_view body) {
  std::string signature = TRY(server.ExecuteOstrelQuery(ctx, body)).OnlySignature();
  if (signature.empty()) {
    log.Print(Level::Info, "query does not match. queries: %s", body);
  }
  return signature;
}

Result<std::string> ExecuteInParallel(const Context& ctx, const linelog::LineWriter& log, const UjrwExecutor& server,
                                      const std::vector<std::string>& bodies) {
  std::list<Search> searches;  // Their end breaks off those that still run.
  for (const std::string& body : bodies) {
    Search& search = searches.emplace_back(ctx);
    search.Task.Start([&](const Context& untilFound) -> Result<> {
      search.Signature = OnlySignature(untilFound, log, server, body);
      return {};
    });
  }
  for (Search& search : searches) {
    search.Task.Wait().Ignore();
    if (!search.Signature.empty()) {
      return std::move(search.Signature);
    }
  }
  log.Print(Level::Error, "all queries does not match. queries: %s", text::Join(bodies, ", "));
  return Failure(http::StatusNotFound, "no signature is matched.");
}

}  // namespace lumeris::ujrw
