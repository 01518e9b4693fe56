#pragma once

#include <atomic>
#include <mutex>

#include "base/tasks/mutex.h"
#include "base/text/text_type.h"
#include "pkg/services/thumbs/thumbsimpl/ds_uids_lookup.h"

// clang-format off
namespace lumeris {
namespace live { class Publisher; }
namespace rendering { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::thumbs {

/// What a crawl is for. It is only logged.
struct CrawlerMode : text::TextType<CrawlerMode> {
  using TextType::TextType;
};
RECORD(CrawlerMode);

inline const CrawlerMode CrawlerModeThumbs{"thumbs"};

struct CrawlStatus {
  std::string State;  ///< "initializing", "running", "stopping" or "stopped".
  Time Started;
  Time Finished;
  int64_t Complete = 0;
  int64_t Errors = 0;
  int64_t Queue = 0;  ///< The dashboards that still wait.
  Time Last;          ///< When the last one was done, or failed.
};
RECORD(CrawlStatus);

/// Renders the previews that are missing or stale, one theme at a time, and tells a live channel how it gets on. Safe
/// to use from any thread.
class SimpleCrawler {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    rendering::Service& Rendering;
    live::Publisher& Live;
    const SQLThumbnailRepository& Thumbnails;
    const DsUidsLookup& DsUids;
    const CrawlerAuth& Auth;
    tasks::Clock& Clock;
  };

  explicit SimpleCrawler(const Services& services);

  /// Returns when the crawl has ended; at once when another one is under way. What fails for single dashboards is only
  /// counted.
  Result<> Run(const Context& ctx, const CrawlerMode& mode, const models::Theme& theme,
               const models::ThumbnailKind& kind);

  /// Lets the dashboards at hand be finished, and doesn't wait for that.
  CrawlStatus Stop();

  CrawlStatus Status() const;

 private:
  struct Crawl;
  struct Item;

  Result<> CheckRenderer(const Context& ctx) const;
  Result<bool> Begin(const Context& ctx, Crawl& crawl);
  Result<std::optional<Item>> Next(const Context& ctx, Crawl& crawl);
  void Walk(const Context& ctx, Crawl& crawl, int64_t walkerID);
  bool Render(const Context& ctx, const Crawl& crawl, const Item& item, const DatasourceUIDs& uids,
              const log::Logger& itemLogger) const;
  void Count(bool isComplete);
  bool IsIn(std::string_view state) const;
  void BroadcastStatus() const;

  const Services services;
  const log::Logger logger = log::New("thumbnails_crawler");

  /// Held while a crawl is set up, and while a walker takes a dashboard.
  tasks::Mutex queueMutex;
  std::atomic<int64_t> queueLength = 0;

  mutable std::mutex statusMutex;
  CrawlStatus status;
};

}  // namespace lumeris::thumbs
