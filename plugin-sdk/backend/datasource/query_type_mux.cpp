/*
 * Splits a request into one request per handler and joins the answers by RefID. QueryData forms
 * all groups before it calls a handler, so a handler sees its queries together. Types without a
 * handler fall to the entry for the empty type, which the constructor fills with RefuseAll and
 * Handle may replace.
 */
#include "plugin-sdk/backend/datasource/query_type_mux.h"

#include <algorithm>

namespace lumeris::backend::datasource {
namespace {

Result<QueryDataResponse> RefuseAll(const Context& /*ctx*/, const QueryDataRequest& request) {
  QueryDataResponse response;
  for (const DataQuery& query : request.Queries) {
    response.Responses[query.RefID].Error = errors::Format("no handler found for query type '%s'", query.QueryType);
  }
  return response;
}

struct Group {
  std::string queryType;
  QueryDataRequest request;
};

}  // namespace

QueryTypeMux::QueryTypeMux() {
  HandleFunc("", RefuseAll);
}

void QueryTypeMux::Handle(const std::string& queryType, std::shared_ptr<QueryDataHandler> handler) {
  if (!handler) {
    errors::Fail("datasource: nil handler");
  }
  // The empty type is exempt, as the constructor has already registered it.
  if (!queryType.empty() && handlers.contains(queryType)) {
    errors::Fail("datasource: multiple registrations for %s", queryType);
  }
  handlers[queryType] = std::move(handler);
}

void QueryTypeMux::HandleFunc(const std::string& queryType, QueryDataHandlerFunc::Function function) {
  Handle(queryType, function ? std::make_shared<QueryDataHandlerFunc>(std::move(function)) : nullptr);
}

Result<QueryDataResponse> QueryTypeMux::QueryData(const Context& ctx, const QueryDataRequest& request) {
  std::vector<Group> groups;
  for (const DataQuery& query : request.Queries) {
    // Only the group gets the empty type; the query keeps its own, which RefuseAll names in its
    // error.
    const std::string queryType = handlers.contains(query.QueryType) ? query.QueryType : "";
    auto group = std::ranges::find(groups, queryType, &Group::queryType);
    if (group == groups.end()) {
      // Insertion may move the vector's elements, so the iterator is taken anew.
      group = groups.insert(group, {queryType, {.PluginContext = request.PluginContext, .Headers = request.Headers}});
    }
    group->request.Queries.push_back(query);
  }

  QueryDataResponse merged;
  for (const Group& group : groups) {
    QueryDataResponse answer = TRY(handlers.at(group.queryType)->QueryData(ctx, group.request));
    for (auto& [refID, response] : answer.Responses) {
      // If two groups answer the same RefID, the later one wins.
      merged.Responses[refID] = std::move(response);
    }
  }
  return merged;
}

}  // namespace lumeris::backend::datasource
