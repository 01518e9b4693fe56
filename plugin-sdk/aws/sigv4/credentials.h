#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "plugin-sdk/aws/sigv4/signature.h"

namespace lumeris::tasks {
class Clock;
}

/// Where AWS credentials come from. The environment variables named here are those that all AWS tools know.
namespace lumeris::sigv4 {

/// Gets credentials anew at each call, from any thread.
using CredentialSource = std::function<Result<Credentials>(const Context& ctx)>;

/// Fails when a key is empty.
CredentialSource StaticCredentials(Credentials credentials);

/// The keys in AWS_ACCESS_KEY_ID and AWS_SECRET_ACCESS_KEY, with AWS_SESSION_TOKEN.
CredentialSource EnvironmentCredentials();

/// The role AWS_ROLE_ARN for the token in AWS_WEB_IDENTITY_TOKEN_FILE, in a session named AWS_ROLE_SESSION_NAME or else
/// after the time. From the region's token service (or AWS_ENDPOINT_URL_STS).
CredentialSource WebIdentityCredentials(std::string region);

/// A profile of the file AWS_SHARED_CREDENTIALS_FILE, or else ~/.aws/credentials. Without a name it is AWS_PROFILE, or
/// else "default". While the file can't be read, for a tool is writing it, the source gives what it has read last.
CredentialSource SharedFileCredentials(std::string profile);

/// The role of the EC2 instance, from its metadata service (or AWS_EC2_METADATA_SERVICE_ENDPOINT).
CredentialSource InstanceRoleCredentials();

/// The role of the container, from AWS_CONTAINER_CREDENTIALS_RELATIVE_URI or else AWS_CONTAINER_CREDENTIALS_FULL_URI.
CredentialSource ContainerRoleCredentials();

/// The credentials of the first source that does not fail. When all fail, the error gives every reason.
CredentialSource ChainCredentials(std::vector<CredentialSource> sources);

/// The first of these that is there: the keys in the environment; the web identity, whose failure is final; the shared
/// file; the role of the container; that of the instance. A role never takes the place of a file that was there.
CredentialSource DefaultCredentials(std::string region);

/// A session of 15 minutes in another role, from the region's token service (or AWS_ENDPOINT_URL_STS).
CredentialSource AssumedRoleCredentials(CredentialSource own, std::string roleARN, std::string region);

/// Keeps the credentials of `source` until `margin` before they expire, and for a minute when they never do: a tool may
/// have written others into the file by then. Callers that come during a renewal share it.
CredentialSource Cached(CredentialSource source, Duration margin, tasks::Clock& clock);

}  // namespace lumeris::sigv4
