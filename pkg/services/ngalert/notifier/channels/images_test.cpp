/*
 * Checks which alerts get their image when tokens are empty, missing or fail in the store, and how
 * reading an image's file fails. A small store decides by the token alone what it returns.
 */
#include "pkg/services/ngalert/notifier/channels/images.h"

#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/store/images.h"

namespace lumeris::ngalert::channels {
namespace {

// Knows no image for "gone", fails for "broken", and has one for any other token.
class Images final : public store::ImageStore {
 public:
  Result<models::Image> GetImage(const Context& /*ctx*/, std::string_view token) override {
    if (token == "gone") {
      return models::ErrImageMissing;
    }
    return token == "broken" ? Result<models::Image>(errors::New("no database"))
                             : models::Image{.Token = std::string(token)};
  }
};

/// The places and tokens of the images that are shown, until one is "last".
std::vector<std::string> Shown(const std::vector<std::string>& tokens) {
  alertmanager::types::AlertSlice alerts;
  for (const std::string& token : tokens) {
    alertmanager::types::Alert alert;
    alert.Annotations = {{std::string(models::ImageTokenAnnotation), token}};
    alerts.push_back(std::make_shared<alertmanager::types::Alert>(alert));
  }
  Images images;
  std::vector<std::string> shown;
  // The index is recorded with the token to show that it is the place in the whole list.
  WithStoredImages({}, testkit::CapturedLog(), images, alerts, [&](size_t index, const models::Image& image) {
    shown.push_back(text::Format("%d %s", index, image.Token));
    return image.Token != "last";
  });
  return shown;
}

TEST(StoredImages, AreShownUntilTheStoreFails) {
  using Strings = std::vector<std::string>;
  // The empty token and "gone" are skipped without ending the walk, so "b" keeps its place 3.
  EXPECT_EQ(Shown({"", "a", "gone", "b"}), (Strings{"1 a", "3 b"}));
  // The failure at place 1 ends the walk, and "b" isn't reached.
  EXPECT_EQ(Shown({"a", "broken", "b"}), (Strings{"0 a"}));
  EXPECT_EQ(Shown({"last", "b"}), (Strings{"0 last"}));
}

TEST(ReadImage, DistinguishesAMissingFileFromOtherFailures) {
  const testkit::TempFolder folder;
  EXPECT_EQ(MUST(ReadImage(folder.Write("a.png", "png"))), "png");
  EXPECT_FAILS(ReadImage(folder / "b.png"), models::ErrImageMissing);
  // Reading the folder itself is neither missing nor forbidden, so the system's own error comes
  // through.
  EXPECT_FAILS(ReadImage(folder.Path()), testing::HasSubstr("directory"));
}

}  // namespace
}  // namespace lumeris::ngalert::channels
