#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/cache/lru_map.h"
#include "base/localcache/cache.h"
#include "base/oauth2/token.h"
#include "base/tasks/signal.h"

namespace lumeris::oidc {

/// How long a session lasts without a request, and how long a browser may take to sign in.
inline constexpr Duration CacheExpiration = 360s;

/// The memory for all sign-ins that are under way: anybody can begin one, and each keeps the address asked for.
inline constexpr size_t MaxUnfinishedSize = size_t{64} << 20;

/// The secrets of one attempt to sign in. The first is the value of the browser's cookie.
struct LumerisSession {
  std::string SessionId;
  std::string State;
  std::string Nonce;
};

struct LumerisEntry;
using EntryPtr = std::shared_ptr<const LumerisEntry>;

/// What became of an entry's token when it was renewed. Refresh tokens may be good for one use, so there is one
/// renewal, and whoever comes with the old token takes its outcome.
struct Renewal {
  std::once_flag Started;
  tasks::Signal Done;
  Result<EntryPtr> Successor = ErrCanceled;  ///< To be read when it is done.
};

/// A sign-in that is under way, or a session. It never changes; another takes its place.
struct LumerisEntry {
  LumerisEntry(LumerisSession session, std::string redirectURL, std::optional<oauth2::Token> token = {})
      : Session(std::move(session)), RedirectURL(std::move(redirectURL)), Token(std::move(token)) {}

  LumerisSession Session;
  std::string RedirectURL;             ///< Which the sign-on server was given for this attempt.
  std::optional<oauth2::Token> Token;  ///< Nothing while the browser is still to come back.

  const std::unique_ptr<Renewal> TokenRenewal = std::make_unique<Renewal>();
};

/// The entries by the ids of their sessions. Safe to use from any thread.
class SessionCache {
 public:
  explicit SessionCache(tasks::Clock& clock) : entries(clock, CacheExpiration, CacheExpiration) {}

  /// Null when there is none.
  EntryPtr Find(std::string_view id) const;

  /// Where the sign-ins that are under way take too much, the oldest of them go. Sessions neither count nor go.
  void Add(EntryPtr entry);

  /// Puts `next`, which may be the same, in the place of an entry, and gives it a new lifetime. Does nothing when
  /// `seen` is no longer there: a session that was ended meanwhile stays so.
  void Replace(const EntryPtr& seen, EntryPtr next);

  /// Removes an entry, unless another has taken its place.
  void Remove(const EntryPtr& seen);

  /// Removes the session's entry, whatever it is by now.
  void Remove(std::string_view id);

 private:
  void Put(EntryPtr entry);
  void Forget(std::string_view id);
  /// Takes a sign-in that is over, or has become a session, off `unfinished`.
  void EndSignIn(std::string_view id);

  std::mutex changing;  ///< Held from the look at an entry to its change.
  localcache::CacheService entries;

  /// The sizes of the sign-ins that are under way, the latest first. An expired one counts until room is needed, and is
  /// then the oldest.
  cache::LruMap<size_t> unfinished;
  size_t unfinishedSize = 0;
};

}  // namespace lumeris::oidc
