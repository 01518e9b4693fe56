#pragma once

// The settings of single services that are records of their own.

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/time/duration.h"

namespace lumeris::setting {

/// The keys and values of each section [plugin.ID], by that id.
using PluginSettings = std::map<std::string, std::map<std::string, std::string>>;

struct SmtpSettings {
  bool Enabled = false;
  std::string Host;
  std::string User;
  std::string Password;
  std::string CertFile;
  std::string KeyFile;
  std::string FromAddress;
  std::string FromName;
  std::string EhloIdentity;
  std::string StartTLSPolicy;
  bool SkipVerify = false;

  bool SendWelcomeEmailOnSignUp = false;
  std::vector<std::string> TemplatesPatterns;
  std::vector<std::string> ContentTypes;
};

struct RemoteCacheOptions {
  std::string Name;  ///< The kind of cache.
  std::string ConnStr;
  std::string Prefix;
  bool Encryption = false;
};

/// Zero is no limit.
struct AnnotationCleanupSettings {
  Duration MaxAge{};
  int64_t MaxCount = 0;
};

struct DashboardPreviewsSettings {
  Duration SchedulerInterval{};
  Duration MaxCrawlDuration{};
  Duration RenderingTimeout{};
  uint32_t CrawlThreadCount = 0;
};

struct StorageSettings {
  bool AllowUnsanitizedSvgUpload = false;
};

struct SearchSettings {
  Duration FullReindexInterval{};
  Duration IndexUpdateInterval{};
  int64_t DashboardLoadingBatchSize = 0;
};

}  // namespace lumeris::setting
