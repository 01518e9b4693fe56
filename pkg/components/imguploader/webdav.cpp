#include "pkg/components/imguploader/webdav.h"

#include "base/http/client.h"
#include "base/http/transport.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/components/imguploader/transfer.h"
#include "pkg/util/encoding.h"

namespace lumeris::imguploader {
namespace {

constexpr size_t NameLength = 20;
constexpr std::string_view FilePlaceholder = "${file}";
constexpr Duration RequestTimeout = 60s;

/// One pool of connections for the process, since callers may make an uploader for each image.
const http::Sender& SharedTransport() {
  // Never destroyed: tasks may upload while the process ends.
  static const auto* const transport =
      new http::Sender(http::NewTransport({.Dial = http::DialTCP({.Timeout = 60s}), .TLSHandshakeTimeout = 5s}));
  return *transport;
}

class WebdavUploader final : public ImageUploader {
 public:
  WebdavUploader(WebdavSettings settings, http::Sender transport)
      : settings(std::move(settings)),
        client{.Transport = transport ? std::move(transport) : SharedTransport(), .Timeout = RequestTimeout} {}

  Result<std::string> Upload(const Context& ctx, std::string_view imagePath) const override {
    http::Request request = TRY(http::NewRequest(ctx, "PUT", settings.URL));
    const std::string fileName = util::GetRandomString(NameLength) + ".png";
    url::URL location = TRY(request.URL.JoinPath(fileName));
    request.URL = location;
    request.SetBody(TRY(os::ReadFile(imagePath)));
    TRY(Send(std::move(request)));

    if (!settings.PublicURL.empty()) {
      return PublicURL(fileName);
    }
    location.User.reset();  // Whoever gets a notification must not learn how to write to the server.
    return location.String();
  }

 private:
  Result<> Send(http::Request request) const {
    if (!settings.Username.empty()) {
      request.SetBasicAuth(settings.Username, settings.Password);
    }
    const http::Response response = TRY(client.Do(std::move(request)));
    if (response.StatusCode == http::StatusCreated) {
      return {};
    }
    const std::string body = TRY_OR(ReadRefusal(response), errors::Format("failed to read response body: %w", error));
    return errors::Format("failed to upload image, statuscode: %d, body: %s", response.StatusCode, body);
  }

  Result<std::string> PublicURL(std::string_view fileName) const {
    if (settings.PublicURL.contains(FilePlaceholder)) {
      return text::ReplaceAll(settings.PublicURL, FilePlaceholder, fileName);
    }
    const url::URL folder = TRY(url::Parse(settings.PublicURL));
    return TRY(folder.JoinPath(fileName)).String();
  }

  const WebdavSettings settings;
  const http::Client client;
};

}  // namespace

std::unique_ptr<ImageUploader> NewWebdavUploader(WebdavSettings settings, http::Sender transport) {
  return std::make_unique<WebdavUploader>(std::move(settings), std::move(transport));
}

}  // namespace lumeris::imguploader
