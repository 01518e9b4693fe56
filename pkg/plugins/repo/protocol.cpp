/*
 * Chooses which build of a plug-in suits a system, and brings its archive into a file.
 * ReceiveArchive copies from a local path if the address is one; otherwise it downloads through
 * Receive, which hashes the data as it passes and gives up after a long silence. A download that
 * breaks off in its body is tried once more, from an empty file. The digest is then compared with
 * the expected checksum, if there is one.
 */
#include "pkg/plugins/repo/protocol.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/http/round_tripper.h"
#include "base/http/server.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::plugins::repo {
namespace {

/// Without an end to silence, a download could hold up all later installations and the server's own end.
constexpr Duration LongestSilence = 60s;
// 1 MiB, the limit for reading the body of a refusal.
constexpr size_t MaxRefusalSize = size_t{1} << 20;

/// The payload when a download stops in its body, which may go better another time.
struct BrokenOff {
  Error Reason;

  std::string Text() const { return std::string(Reason.Text()); }
  const Error& Cause() const { return Reason; }
};

/// Passes on what it is given, and keeps its digest. Each piece starts the timeout anew.
class HashingWriter final : public io::Writer {
 public:
  HashingWriter(io::Writer& target, tasks::Timer& timeout) : target(target), timeout(timeout) {}

  Result<> Write(std::string_view data) override {
    // The limit is on the gap between pieces, not on the whole: a download with a piece every 50
    // seconds may go on for hours.
    timeout.Set(LongestSilence);
    hasher.Update(data);
    Result<> written = target.Write(data);
    // Remembers that the target failed and not the source. Receive needs the difference, because a
    // new download wouldn't help a target that can't be written.
    isFull = !written;
    return written;
  }

  std::string Digest() const { return crypto::HexEncode(hasher.Sum()); }
  bool IsFull() const { return isFull; }

 private:
  io::Writer& target;
  tasks::Timer& timeout;
  crypto::Hasher hasher{crypto::Algorithm::Sha256};
  bool isFull = false;
};

/// Returns the digest of what has come.
Result<std::string> Receive(const Context& ctx, const Request& request, io::Writer& target, tasks::Clock& clock) {
  const CancelScope receiving = ctx.WithCancel();
  // The callback refers to the scope, which is declared first and so outlives the timer.
  tasks::Timer timeout(clock, [&] { receiving.Cancel(errors::New("the repository has stopped sending")); });
  // Started before the request, so that waiting for the answer is limited as well.
  timeout.Set(LongestSilence);
  // After a cancellation, the error of the interrupted call would hide why it was interrupted, so
  // the reason for the cancellation replaces it.
  const auto reason = [&](const Error& error) { return receiving.IsDone() ? receiving.Reason().Err() : error; };
  // A failure here comes before the body and isn't a BrokenOff, so ReceiveArchive doesn't retry
  // it.
  const std::unique_ptr<io::Reader> body = TRY_OR(request(receiving), reason(error));
  HashingWriter hashing(target, timeout);
  if (const auto copied = io::Copy(hashing, *body); !copied.Ok()) {
    const Error failure = errors::Format("failed to compute SHA256 checksum: %w", reason(copied.Err()));
    return hashing.IsFull() ? failure : errors::Of(BrokenOff{failure});
  }
  return hashing.Digest();
}

}  // namespace

DESCRIBE(ArchMeta, FIELD(SHA256, .json = "sha256"));
DESCRIBE(Version, FIELD(Version, .json = "version"), FIELD(Arch, .json = "arch"));
DESCRIBE(Plugin, FIELD(ID, .json = "id"), FIELD(Versions, .json = "versions"));

std::string OSAndArch(const CompatOpts& options) {
  return text::Concat(text::ToLower(options.OS), "-", options.Arch);
}

const ArchMeta* Version::BuildFor(const CompatOpts& options) const {
  // Stands for a version that lists no platforms and so suits all systems. It is static because
  // its address is returned.
  static const ArchMeta only;
  if (!Arch) {
    return &only;
  }
  // The exact platform wins over "any": for the OS "Linux" and the architecture "amd64",
  // "linux-amd64" is looked up first.
  for (const std::string& platform : {OSAndArch(options), std::string("any")}) {
    if (const auto found = Arch->find(platform); found != Arch->end()) {
      return &found->second;
    }
  }
  return nullptr;
}

const Version* Plugin::LatestFor(const CompatOpts& options) const {
  // Takes the first version that has a fitting build and compares no numbers, so the list must
  // have the newest first. If 3.0 has only a Windows build and 2.0 has "any", a Linux system gets
  // 2.0.
  const auto latest =
      std::ranges::find_if(Versions, [&](const repo::Version& each) { return each.BuildFor(options) != nullptr; });
  return latest == Versions.end() ? nullptr : &*latest;
}

std::string MessageOf(http::Response& refusal) {
  std::string body = io::ReadAll(*refusal.Body, MaxRefusalSize).Or("");
  // A body that doesn't parse as a map of texts counts as one without members, and is then
  // returned whole.
  const auto members = json::Unmarshal<std::map<std::string, std::string>>(body).Or({});
  const auto message = members.find("message");
  // {"message":"gone"} gives "gone", but {"message":""} gives the body as it came.
  return message != members.end() && !message->second.empty() ? message->second : body;
}

Result<> ReceiveArchive(const Context& ctx, const std::string& address, const Request& request,
                        std::string_view checksum, os::File& target, tasks::Clock& clock,
                        const ReportDelay& reportDelay) {
  if (os::Stat(address)) {
    os::File source = TRY_OR(os::File::Open(address), errors::Format("Failed to read plugin archive: %w", error));
    TRY_OR(io::Copy(target, source), errors::Format("Failed to copy plugin archive: %w", error));
    return {};
  }
  // What was begun for a caller who has left is still wanted.
  const http::DetachedScope detached(ctx);
  Result<std::string> digest = Receive(detached, request, target, clock);
  if (!digest && digest.Err().As<BrokenOff>() != nullptr) {
    reportDelay("Failed downloading. Will retry once.");
    // The first attempt may have written a part, which would otherwise stay in front of the
    // second. The digest starts afresh too, as Receive makes a new hasher.
    TRY(target.Empty());
    digest = Receive(detached, request, target, clock);
  }
  // A second failure is final, whatever its kind.
  const std::string received = TRY(std::move(digest));
  return checksum.empty() || received == checksum ? Result<>() : ErrChecksum;
}

}  // namespace lumeris::plugins::repo
