#pragma once

#include <map>
#include <memory>
#include <string>

#include "plugin-sdk/backend/data.h"

namespace lumeris::backend::datasource {

/// Deals the queries of a request out to handlers by their `QueryType`, and merges the answers. Register all handlers
/// before the first request.
class QueryTypeMux final : public QueryDataHandler {
 public:
  QueryTypeMux();

  /// The handler of the empty type gets the queries of all types without a handler, and may be replaced. Until it is
  /// set, each such query gets an error. Throws for a null handler, and for a second one of any other type.
  void Handle(const std::string& queryType, std::shared_ptr<QueryDataHandler> handler);
  void HandleFunc(const std::string& queryType, QueryDataHandlerFunc::Function function);

  /// Calls each handler once with all its queries: one after the other, in the order of their first queries. The
  /// first that fails ends the call with its error.
  Result<QueryDataResponse> QueryData(const Context& ctx, const QueryDataRequest& request) override;

 private:
  /// Always has an entry for the empty type.
  std::map<std::string, std::shared_ptr<QueryDataHandler>> handlers;
};

}  // namespace lumeris::backend::datasource
