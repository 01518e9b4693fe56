#pragma once

// Internal: the readers that fill a `Cfg` from its `Raw`, a few sections each.

#include "base/errors/result.h"
#include "pkg/setting/cfg.h"

namespace lumeris::setting {

/// All of them, in the order in which they depend on each other. `HomePath` and `Raw` must be set.
Result<> ReadAllSettings(Cfg& cfg);

// read_server.cpp
Result<> ReadServerSettings(Cfg& cfg);
void ReadDataProxySettings(Cfg& cfg);
void ReadRenderingSettings(Cfg& cfg);
Result<> ReadLiveSettings(Cfg& cfg);

// read_access.cpp
void ReadSecuritySettings(Cfg& cfg);
Result<> ReadUserSettings(Cfg& cfg);
Result<> ReadAuthSettings(Cfg& cfg);
void ReadAccessControlSettings(Cfg& cfg);
void ReadLDAPConfig(Cfg& cfg);

// read_alerting.cpp
void ReadAlertingSettings(Cfg& cfg);
void ReadNotificationServicesSettings(Cfg& cfg);
Result<> ReadUnifiedAlertingSettings(Cfg& cfg);

// read_services.cpp
void ReadPluginSettings(Cfg& cfg);
void ReadAWSSettings(Cfg& cfg);
void ReadAzureSettings(Cfg& cfg);
void ReadSmtpSettings(Cfg& cfg);
Result<> ReadAnnotationSettings(Cfg& cfg);
Result<> ReadEnvironmentMetrics(Cfg& cfg);
void ReadSnapshotsSettings(Cfg& cfg);
DashboardPreviewsSettings ReadDashboardPreviewsSettings(const ini::Document& document);
SearchSettings ReadSearchSettings(const ini::Document& document);
RemoteCacheOptions ReadRemoteCacheOptions(const ini::Document& document);

// quota.cpp
void ReadQuotaSettings(Cfg& cfg);

// frontend.cpp
void ReadDateFormats(Cfg& cfg);
void ReadFrontendLogging(Cfg& cfg);
void ReadGeomapSettings(Cfg& cfg);

/// The path in a key. A relative one starts at the home path, and an empty one is the home path.
std::string ReadPath(const Cfg& cfg, std::string_view section, std::string_view key);

/// The parts between commas, trimmed. An empty text is one empty part.
std::vector<std::string> SplitAtCommas(std::string_view text);

/// `SplitAtCommas` without the empty parts.
std::vector<std::string> SplitAtCommasDroppingEmpty(std::string_view text);

}  // namespace lumeris::setting
