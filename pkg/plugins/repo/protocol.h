#pragma once

// What all who ask a plug-in repository have in common.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/io/io.h"
#include "base/records/records.h"
#include "pkg/plugins/installer.h"

namespace lumeris::http {
struct Response;
}
namespace lumeris::os {
class File;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::plugins::repo {

inline constexpr errors::Named ErrChecksum{"expected SHA256 checksum does not match the downloaded archive"};

struct ArchMeta {
  std::string SHA256;
};
RECORD(ArchMeta);

struct Version {
  std::string Version;
  std::optional<std::map<std::string, ArchMeta>> Arch;  ///< By platform, or "any". Absent: one build for all.

  /// The build for this system: null when there is none, and a build without a checksum when there is but one.
  const ArchMeta* BuildFor(const CompatOpts& options) const;
};
RECORD(Version);

struct Plugin {
  std::string ID;
  std::vector<repo::Version> Versions;  ///< The latest first.

  /// The first version that has a build for this system, or null.
  const repo::Version* LatestFor(const CompatOpts& options) const;
};
RECORD(Plugin);

/// The name of a platform's build: "linux-amd64".
std::string OSAndArch(const CompatOpts& options);

/// What a refusal says: its "message", or else its whole body. May be empty.
std::string MessageOf(http::Response& refusal);

/// Asks for an archive and returns the body.
using Request = std::function<Result<std::unique_ptr<io::Reader>>(const Context& ctx)>;

/// Tells whoever waits for an archive of a delay.
using ReportDelay = std::function<void(std::string_view message)>;

/// Writes an archive to `target`: the local file at `address`, if there is one, as it is, or else what `request` gives.
/// A requested archive must have the SHA-256 `checksum`, if that isn't empty, or the error is `ErrChecksum`. When its
/// body breaks off or stalls for a minute, it is requested once more. The download goes on when the caller leaves.
Result<> ReceiveArchive(const Context& ctx, const std::string& address, const Request& request,
                        std::string_view checksum, os::File& target, tasks::Clock& clock,
                        const ReportDelay& reportDelay);

}  // namespace lumeris::plugins::repo
