#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <variant>

#include "base/json/value.h"
#include "pkg/expr/command.h"
#include "pkg/expr/request.h"
#include "pkg/infra/log/log.h"

namespace lumeris::expr {

enum class CommandType : int { Math = 1, Reduce, Resample, ClassicConditions };

/// Takes "math", "reduce", "resample" and "classic_conditions".
Result<CommandType> ParseCommandType(std::string_view text);

/// An expression.
struct CMDNode {
  CommandType CMDType;
  std::unique_ptr<const expr::Command> Command;
};

/// What it takes to ask a data source.
struct DataServices {
  backend::QueryDataHandler& BackEnds;
  datasources::DataSourceService& DataSources;
  const log::Logger& Logger;
};

/// A query of a data source.
struct DSNode {
  datasources::DataSourcePtr DataSource;
  QueryDataRequestEnricher QueryEnricher;
  backend::QueryDataRequest Request;  ///< Whole but for the data source's settings.

  /// Asks the data source, and takes its answer apart into numbers and series.
  Result<mathexp::Results> Execute(const Context& ctx, const DataServices& services) const;
};

/// One query of a request, made ready.
struct Node {
  std::string RefID;
  json::Value Hide;  ///< What the model says about keeping its values out of the answer.
  std::variant<CMDNode, DSNode> Kind;
};

Result<Node> BuildNode(const Request& request, const Query& query);

/// The failure of one query: what its data source reports, or that there is no such data source.
struct QueryError {
  std::string RefID;
  Error Err;

  std::string Text() const;
  Error Cause() const { return Err; }
};

/// The error of a query whose data source reports `error`. It has the same text; that of its `QueryError`, which alerts
/// show, has only the scheme and host of the URL that was asked for.
Error FailureOf(const std::string& refID, const Error& error);

}  // namespace lumeris::expr
