/*
 * Uploads an image file to Azure Blob Storage with one signed PUT and returns the blob's URL. The
 * uploader reads the file and picks a name, the storage client builds and sends the request, and
 * `CheckStored` turns a refusal into an `Error` with the service's own code. `SignRequest` reads
 * the finished header, so it must be the last step before sending.
 */
#include "pkg/components/imguploader/azure_blob.h"

#include <algorithm>
#include <set>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/http/client.h"
#include "base/http/content/date.h"
#include "base/http/content/media_types.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/url/strict_escape.h"
#include "base/xml/xml.h"
#include "pkg/components/imguploader/transfer.h"
#include "pkg/infra/log/log.h"
#include "pkg/util/encoding.h"

namespace lumeris::imguploader {
namespace {

// A PUT replaces a blob of the same name, and nothing here looks whether there is one, so the
// random part must be long enough that names do not meet by chance.
constexpr size_t NameLength = 30;

// The order is part of the signed text. A field that the request lacks still takes its line, left
// empty.
constexpr std::string_view SignedFields[] = {
    "Content-Encoding",  "Content-Language", "Content-Length", "Content-MD5",         "Content-Type", "Date",
    "If-Modified-Since", "If-Match",         "If-None-Match",  "If-Unmodified-Since", "Range"};

std::string CanonicalizedHeaders(const http::Header& header) {
  // The set sorts the lines and merges repeated fields: `Get` gives the first value each time, so
  // two "X-Ms-B" fields make the same line.
  std::set<std::string> lines;
  for (const http::Header::Field& field : header) {
    if (const std::string name = text::AsciiLower(field.Name); name.starts_with("x-ms-")) {
      lines.insert(text::Concat(name, ":", header.Get(name)));
    }
  }
  return text::Join(lines, "\n");
}

std::string CanonicalizedResource(std::string_view account, const url::URL& target) {
  // The path stays first because a slash sorts before digits and letters. For "?b=2&Z=z&b=1" the
  // lines "Z:z" and "b:1,2" follow.
  std::set<std::string> lines{text::Concat("/", account, target.Path)};
  for (auto [name, values] : target.Query()) {
    std::ranges::sort(values);
    lines.insert(text::Concat(name, ":", text::Join(values, ",")));
  }
  return text::Join(lines, "\n");
}

/// The bytes of the groups of four digits before the first fault.
std::string DecodeKey(std::string_view encoded) {
  constexpr size_t GroupSize = 4;
  for (;;) {
    if (Result<std::string> key = crypto::Base64Decode(encoded)) {
      return std::move(*key);
    }
    // Cuts to the greatest multiple of 4 below the size: 10 becomes 8, then 4, then 0. The empty
    // text decodes to nothing, which ends the loop before the subtraction could wrap.
    encoded = encoded.substr(0, (encoded.size() - 1) / GroupSize * GroupSize);
  }
}

std::string ParseAzureCode(std::string_view body) {
  // A body that cannot be parsed becomes an empty element, whose name does not match, so it gives
  // no code instead of hiding the refusal behind a second error.
  const xml::Element root = xml::Parse(body).Or({});
  return std::string(root.Name == "Error" ? root.ChildText("Code") : "");
}

Result<> CheckStored(const http::Response& response) {
  if (IsAccepted(response)) {
    return {};
  }
  const std::string body = TRY(ReadRefusal(response));
  return errors::Of(Error{.Code = response.StatusCode,
                          .Status = response.Status,
                          .Body = body,
                          .Header = response.Header,
                          .AzureCode = ParseAzureCode(body)});
}

/// The blob service of one account.
class StorageClient {
 public:
  // With redirects off, a 307 comes back as the answer and ends as an `Error`. The clock is kept
  // by reference and must outlive the client.
  StorageClient(Auth auth, const tasks::Clock& clock, http::Sender transport)
      : auth(std::move(auth)), clock(clock), client{.Transport = std::move(transport), .FollowRedirects = false} {}

  std::string AbsUrl(std::string_view container, std::string_view blobName) const {
    return text::Format("https://%s.blob.core.windows.net/%s/%s", auth.Account, container,
                        url::StrictEscapePath(blobName));
  }

  Result<http::Response> FileUpload(const Context& ctx, std::string_view container, std::string_view blobName,
                                    std::string content) const {
    http::Request request = TRY(http::NewRequest(ctx, "PUT", AbsUrl(container, blobName), std::move(content)));
    request.Header.AddVerbatim("x-ms-blob-type", "BlockBlob");
    request.Header.AddVerbatim("x-ms-version", "2017-04-17");
    request.Header.Add("Accept-Charset", "UTF-8");
    request.Header.AddVerbatim("x-ms-date", http::FormatDate(clock.Now()));
    request.Header.Add("Content-Type", http::TypeByExtension(path::Ext(blobName)));
    request.Header.Add("Content-Length", text::FormatInt(request.ContentLength));
    auth.SignRequest(request);
    return client.Do(std::move(request));
  }

 private:
  const Auth auth;
  const tasks::Clock& clock;
  const http::Client client;
};

class AzureBlobUploader final : public ImageUploader {
 public:
  AzureBlobUploader(StorageClient storage, std::string containerName)
      : storage(std::move(storage)), containerName(std::move(containerName)) {}

  Result<std::string> Upload(const Context& ctx, std::string_view imagePath) const override {
    std::string image = TRY(ReadAndClose(TRY(os::File::Open(imagePath)), log));
    // The ending is ".png" whatever the file's own extension is, and `FileUpload` derives the
    // content type from it.
    const std::string blobName = util::GetRandomString(NameLength) + ".png";
    log.Debug("Uploading image to azure_blob", "container_name", containerName, "blob_name", blobName);
    const http::Response response = TRY(storage.FileUpload(ctx, containerName, blobName, std::move(image)));
    TRY(CheckStored(response));
    // This URL carries no signature, so it opens only where the container lets the public read its
    // blobs.
    return storage.AbsUrl(containerName, blobName);
  }

 private:
  const StorageClient storage;
  const std::string containerName;
  const log::Logger log = log::New("azureBlobUploader");
};

}  // namespace

std::unique_ptr<ImageUploader> NewAzureBlobUploader(AzureBlobSettings settings, const tasks::Clock& clock,
                                                    http::Sender transport) {
  Auth auth{.Account = std::move(settings.AccountName), .Key = std::move(settings.AccountKey)};
  return std::make_unique<AzureBlobUploader>(StorageClient(std::move(auth), clock, std::move(transport)),
                                             std::move(settings.ContainerName));
}

std::string Error::Text() const {
  return text::Format("status %d: %s", Code, Body);
}

void Auth::SignRequest(http::Request& request) const {
  const std::string fields =
      text::Join(SignedFields, "\n", [&](std::string_view name) { return request.Header.Get(name); });
  // The service builds the same text from what it receives, so each byte counts: the method, 11
  // fields, the "x-ms-" lines, then path and query.
  const std::string toSign = text::Join({text::AsciiUpper(request.Method), fields, CanonicalizedHeaders(request.Header),
                                         CanonicalizedResource(Account, request.URL)},
                                        "\n");
  const std::string signature = crypto::Base64Encode(crypto::Hmac(crypto::Algorithm::Sha256, DecodeKey(Key), toSign));
  request.Header.Set("Authorization", text::Concat("SharedKey ", Account, ":", signature));
}

}  // namespace lumeris::imguploader
