#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/yaml/yaml.h"
#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace datasourceproxy { class DataSourceProxyService; }
namespace datasources { struct DataSource; }
}  // namespace lumeris
// clang-format on

namespace lumeris::ngalert::api {

/// What an external system says when all is well.
struct UpstreamAnswer {
  std::string ContentType;
  std::string Body;

  /// Fails unless the content type has that word in it. `format` names it for people.
  Result<> CheckFormat(std::string_view word, std::string_view format) const;
};

/// Makes of an answer the JSON text that the caller gets.
using Extractor = Result<std::string> (*)(const UpstreamAnswer& answer);

template <class Record>
Result<std::string> JsonExtractor(const UpstreamAnswer& answer) {
  TRY(answer.CheckFormat("json", "JSON"));
  Record record{};
  TRY(json::Unmarshal(answer.Body, record));
  return json::Marshal(record);
}

/// Refuses keys that the record doesn't have.
template <class Record>
Result<Record> ReadYaml(const UpstreamAnswer& answer) {
  TRY(answer.CheckFormat("yaml", "YAML"));
  Record record{};
  TRY(yaml::Unmarshal(answer.Body, record, yaml::UnknownKeys::Refuse));
  return record;
}

template <class Record>
Result<std::string> YamlExtractor(const UpstreamAnswer& answer) {
  return json::Marshal(TRY(ReadYaml<Record>(answer)));
}

/// {"message": ...} with the answer's text.
Result<std::string> MessageExtractor(const UpstreamAnswer& answer);

/// Leads requests to external rulers and alert managers, which are data sources. Their answers are read whole.
class AlertingProxy {
 public:
  struct Outgoing {
    std::string_view Method;
    std::string Path;  ///< Escaped, below the data source's URL.
    std::string Body{};
    std::string_view ContentType{};
    std::optional<std::string> Query{};  ///< The caller's own, unless it is given.
  };

  AlertingProxy(const accesscontrol::AccessControl& accessControl, datasourceproxy::DataSourceProxyService& dataProxy)
      : accessControl(accessControl), dataProxy(dataProxy) {}

  /// A refusal of the external system is the caller's answer too. The exchange ends at the data source's time limit,
  /// and not when the caller leaves.
  response::Response WithReq(const lumeris::models::ReqContext& c, const datasources::DataSource& target,
                             Outgoing outgoing, Extractor extract) const;

 private:
  const accesscontrol::AccessControl& accessControl;
  datasourceproxy::DataSourceProxyService& dataProxy;
};

/// A route's parameter as one segment of a path. What would lead elsewhere is refused.
response::OrAnswer<std::string> Segment(const lumeris::models::ReqContext& c, std::string_view name);

}  // namespace lumeris::ngalert::api
