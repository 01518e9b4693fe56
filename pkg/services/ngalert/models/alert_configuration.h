#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/records/records.h"

namespace lumeris::ngalert::models {

/// A row of the table "alert_configuration": a version of an organisation's alert manager configuration. The newest has
/// the highest id.
struct AlertConfiguration {
  int64_t ID = 0;
  std::string AlertmanagerConfiguration;  ///< The document, as JSON.
  std::string ConfigurationHash;          ///< The MD5 of the document in hexadecimal digits.
  std::string ConfigurationVersion;       ///< Of the document's format.
  int64_t CreatedAt = 0;                  ///< Unix seconds.
  bool Default = false;                   ///< It is the one that every organisation starts with.
  int64_t OrgID = 0;

  static std::string_view TableName() { return "alert_configuration"; }
};
RECORD(AlertConfiguration);

struct SaveAlertmanagerConfigurationCmd {
  std::string AlertmanagerConfiguration;
  std::string FetchedConfigurationHash;  ///< Of the version that the writer has read. Only an update looks at it.
  std::string ConfigurationVersion;
  bool Default = false;
  int64_t OrgID = 0;
};

}  // namespace lumeris::ngalert::models
