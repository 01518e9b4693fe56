/*
 * Makes the functions that fetch AWS credentials. Simple sources read the environment or a file or
 * ask a service; ChainCredentials, AssumedRoleCredentials and Cached wrap other sources, so they
 * can be nested. Between calls, fetched credentials are remembered in two places: SharedFile has
 * its last good read, and Cache has the present credentials. Both sit behind shared pointers and
 * guard their state with a mutex, so copies of a source share it across threads.
 */
#include "plugin-sdk/aws/sigv4/credentials.h"

#include <mutex>

#include "base/ini/ini.h"
#include "base/os/environment.h"
#include "base/tasks/clock.h"
#include "base/tasks/once.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "plugin-sdk/aws/sigv4/services.h"

namespace lumeris::sigv4 {
namespace {

// Tells a web identity that isn't set up from one that failed: FindDefault goes on to the shared
// file only after this error.
constexpr errors::Named ErrNoWebIdentity{"no web identity"};

/// How long credentials that don't say when they expire are taken for the present ones.
constexpr Duration LastingLifetime = 1min;

std::string FirstNotEmpty(std::string first, std::string second) {
  return first.empty() ? std::move(second) : std::move(first);
}

bool HasKeys(const Credentials& credentials) {
  return !credentials.AccessKey.empty() && !credentials.SecretKey.empty();
}

Result<Credentials> ReadEnvironment() {
  Credentials credentials{.AccessKey = os::GetEnv("AWS_ACCESS_KEY_ID"),
                          .SecretKey = os::GetEnv("AWS_SECRET_ACCESS_KEY"),
                          .SessionToken = os::GetEnv("AWS_SESSION_TOKEN")};
  if (!HasKeys(credentials)) {
    return errors::New("none in the environment");
  }
  return credentials;
}

/// Fails with `ErrNoWebIdentity` when there is none to try.
Result<Credentials> AssumeWebIdentity(const Context& ctx, std::string_view region) {
  const std::string tokenFile = os::GetEnv("AWS_WEB_IDENTITY_TOKEN_FILE");
  if (tokenFile.empty()) {
    return ErrNoWebIdentity;
  }
  return AssumeRoleWithWebIdentity(ctx, tokenFile, os::GetEnv("AWS_ROLE_ARN"), region);
}

Result<Credentials> ReadSharedFile(const std::string& wanted) {
  const std::string profile = FirstNotEmpty(wanted, FirstNotEmpty(os::GetEnv("AWS_PROFILE"), "default"));
  const std::string file =
      FirstNotEmpty(os::GetEnv("AWS_SHARED_CREDENTIALS_FILE"), path::Join(os::GetEnv("HOME"), "/.aws/credentials"));
  const ini::Document document =
      TRY_OR(ini::Document::Load(file), errors::Format("failed to load the shared credentials file: %w", error));

  const ini::Section section = document.Section(profile);
  Credentials credentials{.AccessKey = section.Key("aws_access_key_id").Value(),
                          .SecretKey = section.Key("aws_secret_access_key").Value(),
                          .SessionToken = section.Key("aws_session_token").Value()};
  // A file that is only half written may load but lack the secret key. That has to count as a
  // failure, or SharedFile would replace its last good read with it.
  if (!HasKeys(credentials)) {
    return errors::Format("the shared credentials file has no keys for the profile %q", profile);
  }
  return credentials;
}

/// A profile of the shared file, and what it had when it could be read last.
class SharedFile {
 public:
  explicit SharedFile(std::string profile) : profile(std::move(profile)) {}

  Result<Credentials> Read() {
    // The file is read outside the lock, which guards only `last`. A failed read is hidden once
    // there has been a good one; until then its error goes to the caller.
    Result<Credentials> present = ReadSharedFile(profile);
    const std::lock_guard lock(mutex);
    if (present) {
      last = *present;
    }
    return last ? *last : present;
  }

 private:
  const std::string profile;
  std::mutex mutex;
  std::optional<Credentials> last;
};

Result<Credentials> FindDefault(const Context& ctx, const std::string& region, SharedFile& sharedFile) {
  if (Result<Credentials> fromEnvironment = ReadEnvironment()) {
    return fromEnvironment;
  }
  // A success and a real failure both end the search here.
  if (Result<Credentials> assumed = AssumeWebIdentity(ctx, region); !assumed.Is(ErrNoWebIdentity)) {
    return assumed;
  }
  const Result<Credentials> shared = sharedFile.Read();
  if (shared) {
    return shared;
  }
  // Asks one of the two services, not both in turn. The shared file's error is added because the
  // role's error alone would not say why the file was passed over.
  return TRY_OR(RunsInContainer() ? FetchContainerRole(ctx) : FetchInstanceRole(ctx),
                errors::Format("no AWS credentials found: none in the environment; %v; %w", shared.Err(), error));
}

class Cache {
 public:
  Cache(CredentialSource source, Duration margin, tasks::Clock& clock)
      : source(std::move(source)), margin(margin), clock(clock) {}

  Result<Credentials> Get(const Context& ctx) {
    if (std::optional<Credentials> fresh = Fresh()) {
      return std::move(*fresh);
    }
    // All callers use the same key, so those who find nothing fresh at the same time share one
    // call of the source.
    return renewals.DoPersistently(ctx, {}, [&] { return Renew(ctx); });
  }

 private:
  std::optional<Credentials> Fresh() {
    const std::lock_guard lock(mutex);
    // With an expiry at 12:00 and a margin of 15 minutes, renewal is due from 11:45. Before the
    // first success `current` is empty, so nothing is due, and the empty value itself tells Get to
    // renew.
    const bool isDue = current && (current->Expires.IsZero() ? clock.Since(renewedAt) >= LastingLifetime
                                                             : clock.Now() + margin >= current->Expires);
    return isDue ? std::nullopt : current;
  }

  Result<Credentials> Renew(const Context& ctx) {
    // Runs the source before taking the lock, so a slow fetch doesn't hold up Fresh. A failure
    // returns here with `current` as it was, and the next Get tries again.
    const Credentials renewed = TRY(source(ctx));
    const std::lock_guard lock(mutex);
    current = renewed;
    renewedAt = clock.Monotonic();
    return renewed;
  }

  const CredentialSource source;
  const Duration margin;
  // Not owned: it must outlive every copy of the source that Cached returns.
  tasks::Clock& clock;

  tasks::SingleFlight<Credentials> renewals;
  std::mutex mutex;
  std::optional<Credentials> current;
  Instant renewedAt;
};

}  // namespace

CredentialSource StaticCredentials(Credentials credentials) {
  return [credentials = std::move(credentials)](const Context&) -> Result<Credentials> {
    if (!HasKeys(credentials)) {
      return errors::New("static credentials are empty");
    }
    return credentials;
  };
}

CredentialSource EnvironmentCredentials() {
  return [](const Context&) { return ReadEnvironment(); };
}

CredentialSource WebIdentityCredentials(std::string region) {
  return [region = std::move(region)](const Context& ctx) { return AssumeWebIdentity(ctx, region); };
}

CredentialSource SharedFileCredentials(std::string profile) {
  return [file = std::make_shared<SharedFile>(std::move(profile))](const Context&) { return file->Read(); };
}

CredentialSource InstanceRoleCredentials() {
  return FetchInstanceRole;
}

CredentialSource ContainerRoleCredentials() {
  return FetchContainerRole;
}

CredentialSource ChainCredentials(std::vector<CredentialSource> sources) {
  return [sources = std::move(sources)](const Context& ctx) -> Result<Credentials> {
    std::vector<std::string> reasons;
    for (const CredentialSource& source : sources) {
      Result<Credentials> found = source(ctx);
      if (found) {
        return found;
      }
      // Once the context is done, its own error goes out and the remaining sources are not tried.
      TRY(ctx.Check());
      reasons.emplace_back(found.Err().Text());
    }
    return errors::Format("no AWS credentials found: %s", text::Join(reasons, "; "));
  };
}

CredentialSource DefaultCredentials(std::string region) {
  return [region = std::move(region), file = std::make_shared<SharedFile>("")](const Context& ctx) {
    return FindDefault(ctx, region, *file);
  };
}

CredentialSource AssumedRoleCredentials(CredentialSource own, std::string roleARN, std::string region) {
  return [own = std::move(own), roleARN = std::move(roleARN),
          region = std::move(region)](const Context& ctx) -> Result<Credentials> {
    // Asked at each call, so the role is assumed with what `own` gives at that moment. Each call
    // also opens a new session unless Cached is put around this source.
    const Credentials credentials = TRY(own(ctx));
    return AssumeRole(ctx, credentials, roleARN, region);
  };
}

CredentialSource Cached(CredentialSource source, Duration margin, tasks::Clock& clock) {
  return [cache = std::make_shared<Cache>(std::move(source), margin, clock)](const Context& ctx) {
    return cache->Get(ctx);
  };
}

}  // namespace lumeris::sigv4
