/*
 * Builds the addresses of objects in Google Cloud Storage and stores content there in a single
 * POST. A write trades the client's credentials for a token, sends the content and turns a refusal
 * into an error that carries the service's own message. Signing goes another way: it needs a
 * service account's private key but no client, and computes the URL locally from the object, the
 * time and the lifetime. Public and signed URLs share one shape, with the bucket as the first
 * element of the path.
 */
#include "pkg/components/imguploader/gcs/storage_client.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/http/content/sniff.h"
#include "base/jose/key.h"
#include "base/json/reader.h"
#include "base/url/strict_escape.h"
#include "pkg/components/imguploader/transfer.h"

namespace lumeris::gcs {
namespace {

constexpr std::string_view Host = "storage.googleapis.com";
constexpr std::string_view ReadWriteScope = "https://www.googleapis.com/auth/devstorage.read_write";
constexpr std::string_view SigningAlgorithm = "GOOG4-RSA-SHA256";
constexpr Duration MaxSignedLifetime = 7 * 24h;

// SignedURL puts this one spelling both into the text it signs and into the URL it returns; if the
// two differed, the signature would not match.
std::string EscapedPath(const StorageObject& object) {
  return url::StrictEscapePath(text::Concat("/", object.Bucket, "/", object.Name));
}

std::string UploadURL(const StorageObject& object, std::string_view acl) {
  url::Values query{{"uploadType", "media"}, {"name", object.Name}};
  // An empty `acl` leaves the parameter out altogether, which is what lets the bucket's default
  // hold.
  if (!acl.empty()) {
    query.Set("predefinedAcl", std::string(acl));
  }
  return text::Format("https://%s/upload/storage/v1/b/%s/o?%s", Host, url::PathEscape(object.Bucket), query.Encode());
}

Result<> CheckStored(const http::Response& response) {
  if (imguploader::IsAccepted(response)) {
    return {};
  }
  const std::string body = TRY(imguploader::ReadRefusal(response));
  // A body that is not JSON becomes null, and the lookup below then falls back to the raw text, so
  // the error still shows what was answered.
  const json::Value refusal = json::Parse(body).Or(nullptr);
  return errors::Format("%s: %s", response.Status, refusal["error"]["message"].AsString().value_or(body));
}

}  // namespace

std::string StorageObject::PublicURL() const {
  return url::URL{.Scheme = "https", .Host = std::string(Host), .Path = text::Concat("/", Bucket, "/", Name)}.String();
}

Result<std::string> StorageObject::SignedURL(const googleauth::ServiceAccount& signer, const Time& now,
                                             Duration lifetime) const {
  // Tested before the lifetime is rounded up to whole seconds, which cannot carry it past the
  // limit: seven days less half a second becomes 604800, exactly the maximum.
  if (lifetime > MaxSignedLifetime) {
    return errors::New("a signed URL must expire within seven days");
  }
  const jose::Key key = TRY(jose::Key::FromPEM(signer.PrivateKey));

  const std::string instant = now.UTC().Format("%Y%m%dT%H%M%SZ");
  // The day must be that of `instant`, so both are taken from the same `now` in UTC.
  const std::string scope = now.UTC().Format("%Y%m%d") + "/auto/storage/goog4_request";
  const std::string path = EscapedPath(*this);
  // In the order of their names, as they are signed.
  const std::string query = text::Format(
      "X-Goog-Algorithm=%s&X-Goog-Credential=%s&X-Goog-Date=%s&X-Goog-Expires=%d&X-Goog-SignedHeaders=host",
      SigningAlgorithm, url::StrictEscape(signer.Email + "/" + scope), instant,
      std::chrono::ceil<std::chrono::seconds>(lifetime).count());

  // The empty line ends the list of headers, and the `host` after it has to agree with
  // X-Goog-SignedHeaders in the query. The signature cannot cover itself, so it joins the URL only
  // after signing.
  const std::string canonicalRequest =
      text::Format("GET\n%s\n%s\nhost:%s\n\nhost\nUNSIGNED-PAYLOAD", path, query, Host);
  const std::string toSign = text::Join({SigningAlgorithm, instant, scope, crypto::Sha256Hex(canonicalRequest)}, "\n");
  const std::string signature = TRY(key.SignRS256(toSign));
  return text::Format("https://%s%s?%s&X-Goog-Signature=%s", Host, path, query, crypto::HexEncode(signature));
}

StorageClient::StorageClient(googleauth::Credentials credentials, const tasks::Clock& clock, http::Sender transport)
    : credentials(std::move(credentials)),
      clock(clock),
      client{.Transport = std::move(transport), .FollowRedirects = false} {}

Result<> StorageClient::Write(const Context& ctx, const StorageObject& object, std::string content,
                              std::string_view acl) const {
  const std::string scopes[] = {std::string(ReadWriteScope)};
  const oauth2::Token token = TRY(googleauth::FetchToken(ctx, credentials, scopes, clock));
  http::Request request = TRY(http::NewRequest(ctx, "POST", UploadURL(object, acl)));
  request.Header.Set("Authorization", token.Authorization());
  // The type is detected from the content, so this has to happen before the content is moved into
  // the body.
  request.Header.Set("Content-Type", http::DetectContentType(content));
  request.SetBody(std::move(content));
  return CheckStored(TRY(client.Do(std::move(request))));
}

}  // namespace lumeris::gcs
