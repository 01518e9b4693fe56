#pragma once

#include <list>
#include <optional>
#include <string>

#include "base/http/round_tripper.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "pkg/components/imguploader/imguploader.h"

namespace lumeris::imguploader::testkit {

/// An image on disk, and uploaders that are made from the shipped settings.
class UploaderTest : public testing::Test {
 protected:
  UploaderTest();
  ~UploaderTest() override;

  /// `keys` are lines of the provider's own section. The uploader sends through `transport`.
  Result<std::unique_ptr<ImageUploader>> NewUploader(std::string_view provider, std::string_view keys) const;

  /// Makes `transport` lead the requests for every host to this port of the loopback host, without TLS.
  void LeadTo(int port);

  /// Fetches the URL through `transport`, as a stranger would.
  void ExpectServesImage(std::string_view url, std::string_view contentType = "image/png") const;

  /// Until the end of the test.
  void SetEnv(std::string name, std::optional<std::string> value);

  const lumeris::testkit::TempFolder folder;
  /// Begins like a PNG, goes on with any bytes, and is too large to be sent in one piece.
  const std::string image;
  const std::string imagePath = folder.Write("panel.jpeg", image);
  lumeris::testkit::ManualClock clock;
  http::Sender transport;

 private:
  std::list<lumeris::testkit::ScopedEnv> environment;
};

}  // namespace lumeris::imguploader::testkit
