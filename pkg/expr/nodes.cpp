#include "pkg/expr/nodes.h"

#include <limits>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/time/duration_text.h"
#include "base/url/url.h"
#include "pkg/expr/answer.h"
#include "pkg/expr/classic/classic.h"
#include "pkg/expr/commands.h"
#include "pkg/expr/data_source.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::expr {
namespace {

constexpr int64_t DefaultIntervalMS = 64;
constexpr int64_t DefaultMaxDP = 5000;

Result<CommandType> ReadCommandType(std::string_view refID, const json::Value& model) {
  const json::Value* type = model.Find("type");
  if (type == nullptr) {
    return errors::Format("no expression command type in query for refId %v", refID);
  }
  if (!type->IsString()) {
    return errors::Format("expected expression command type to be a string, got type %s", TypeName(*type));
  }
  return ParseCommandType(*type->AsString());
}

Result<std::unique_ptr<Command>> UnmarshalCommand(CommandType type, const Query& query, const json::Value& model) {
  switch (type) {
    case CommandType::Math:
      return UnmarshalMathCommand(query.RefID, model);
    case CommandType::Reduce:
      return UnmarshalReduceCommand(query.RefID, model);
    case CommandType::Resample:
      return UnmarshalResampleCommand(query.RefID, model, query.TimeRange);
    case CommandType::ClassicConditions:
      return classic::UnmarshalConditionsCmd(model);
  }
  errors::Fail("no such command type");
}

Result<CMDNode> BuildCMDNode(const Query& query, const json::Value& model) {
  const CommandType type = TRY_OR(ReadCommandType(query.RefID, model),
                                  errors::Format("invalid command type in expression '%v': %w", query.RefID, error));
  std::unique_ptr<Command> command = TRY_OR(UnmarshalCommand(type, query, model),
                                            errors::Format("failed to parse expression '%v': %w", query.RefID, error));
  return CMDNode{type, std::move(command)};
}

/// A number of the model without its fraction. What no integer holds counts as the nearest one.
Result<int64_t> ReadCount(std::string_view refID, const json::Value& model, std::string_view key, int64_t fallback) {
  const json::Value* member = model.Find(key);
  if (member == nullptr) {
    return fallback;
  }
  if (!member->IsNumber()) {
    return errors::Format("expected %s to be an float64, got type %s for refId %v", key, TypeName(*member), refID);
  }
  const double beyond = std::numeric_limits<double>::infinity() * (member->NumberText().starts_with('-') ? -1 : 1);
  return data::TruncateClamped<int64_t>(member->AsDouble().value_or(beyond));
}

Result<DSNode> BuildDSNode(const Request& request, const Query& query, const json::Value& model) {
  const int64_t intervalMS = TRY(ReadCount(query.RefID, model, "intervalMs", DefaultIntervalMS));
  const int64_t maxDP = TRY(ReadCount(query.RefID, model, "maxDataPoints", DefaultMaxDP));
  std::string json = TRY(json::Marshal(model));
  DSNode node{.DataSource = query.DataSource, .QueryEnricher = query.QueryEnricher, .Request = {}};
  node.Request.PluginContext.OrgID = request.OrgId;
  node.Request.PluginContext.PluginID = query.DataSource->Type;
  node.Request.PluginContext.User = request.User;
  node.Request.Headers = request.Headers;
  node.Request.Queries.push_back({.RefID = query.RefID,
                                  .QueryType = query.QueryType,
                                  .MaxDataPoints = maxDP,
                                  .Interval = SpanOf(intervalMS, 1ms),
                                  .TimeRange = query.TimeRange,
                                  .JSON = std::move(json)});
  return node;
}

/// The text of an error as an alert may show it: of a URL that was asked for, only the scheme and host. The rest can
/// hold a password, and holds the times of the query, which change with each evaluation.
std::string ShownText(const Error& error) {
  // The error of a plug-in in a process of its own is only a text. It has such URLs in quotes, and links for the reader
  // without. The URLs of {instance="https://a/b"} say which series the error means.
  static const auto labelsOrQuotedURL =
      regex::Regex::MustCompile(R"re((\{\s*(?:\w+[=!~]+\\?"[^"]*"[,\s]*)+\})|"([\w+.-]+://[^"]*[^"\\]))re");
  const auto* request = error.As<http::RequestError>();
  const std::string shown =
      request != nullptr ? http::RequestError{request->Method, url::SchemeAndHost(request->URL), request->Err}.Text()
                         : std::string(error.Text());
  return text::ToValidUtf8(labelsOrQuotedURL.ReplaceAllWith(shown, [](const regex::Match& match) {
    return match.Has(1) ? std::string(match[1]) : text::Concat("\"", url::SchemeAndHost(match[2]));
  }));
}

}  // namespace

Result<CommandType> ParseCommandType(std::string_view text) {
  static constexpr std::pair<std::string_view, CommandType> Types[] = {
      {"math", CommandType::Math},
      {"reduce", CommandType::Reduce},
      {"resample", CommandType::Resample},
      {"classic_conditions", CommandType::ClassicConditions},
  };
  for (const auto& [name, type] : Types) {
    if (name == text) {
      return type;
    }
  }
  return errors::Format("'%v' is not a recognized expression type", text);
}

Result<Node> BuildNode(const Request& request, const Query& query) {
  if (!query.DataSource || query.DataSource->Uid.empty()) {
    return errors::Format("missing datasource uid in query with refId %v", query.RefID);
  }
  json::Value model;
  if (!query.JSON.empty()) {
    model = TRY(json::Unmarshal<json::Value>(query.JSON));
  }
  if (!model.IsObject() && !model.IsNull()) {
    return errors::Format("the model of the query with refId %v is no object but of type %s", query.RefID,
                          TypeName(model));
  }
  Node node{.RefID = query.RefID, .Hide = model["hide"], .Kind = {}};
  if (IsDataSource(query.DataSource->Uid)) {
    node.Kind = TRY(BuildCMDNode(query, model));
  } else {
    node.Kind = TRY(BuildDSNode(request, query, model));
  }
  return node;
}

Result<mathexp::Results> DSNode::Execute(const Context& ctx, const DataServices& services) const {
  backend::QueryDataRequest request = Request;
  request.PluginContext.DataSourceInstanceSettings =
      TRY_OR(InstanceSettings(ctx, services.DataSources, *DataSource),
             errors::Format("failed to convert datasource instance settings: %w", error));
  const Context asking = QueryEnricher ? QueryEnricher(ctx, request) : ctx;
  const backend::QueryDataResponse answer =
      TRY_OR(services.BackEnds.QueryData(asking, request), FailureOf(Request.Queries.front().RefID, error));
  return ReadAnswer(answer, DataSource->Type, services.Logger.FromContext(ctx));
}

Error FailureOf(const std::string& refID, const Error& error) {
  return errors::New(std::string(error.Text()), errors::Of(QueryError{refID, errors::New(ShownText(error), error)}));
}

std::string QueryError::Text() const {
  return text::Format("failed to execute query %s: %s", RefID, Err);
}

}  // namespace lumeris::expr
