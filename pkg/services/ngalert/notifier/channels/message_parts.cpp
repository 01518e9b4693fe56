#include "pkg/services/ngalert/notifier/channels/message_parts.h"

#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/url/escape.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/images.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr std::string_view Ellipsis = "...";

}  // namespace

void SetDefault(std::string& setting, std::string_view fallback) {
  if (setting.empty()) {
    setting = fallback;
  }
}

std::string_view StatusColor(const ExtendedData& data) {
  return data.Status == "firing" ? "#D63232" : "#36a64f";
}

bool ReportFailure(TmplText& render, const logging::Logger& logger, std::string_view what) {
  if (!render.Failure) {
    return false;
  }
  logger.Warn(text::Concat("failed to template ", what), "err", *render.Failure);
  render.Failure.reset();
  return true;
}

std::string RenderURL(TmplText& render, const logging::Logger& logger, std::string_view what, const std::string& url) {
  std::string rendered = render(url);
  return ReportFailure(render, logger, what) ? url : rendered;
}

std::vector<std::string> ImageURLs(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                                   const alertmanager::types::AlertSlice& alerts) {
  std::vector<std::string> urls;
  WithStoredImages(ctx, logger, images, alerts, [&](size_t, const models::Image& image) {
    if (image.HasURL()) {
      urls.push_back(image.URL);
    }
    return true;
  });
  return urls;
}

std::string FirstImageURL(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                          const alertmanager::types::AlertSlice& alerts) {
  std::string url;
  WithStoredImages(ctx, logger, images, alerts, [&](size_t, const models::Image& image) {
    url = image.URL;
    return url.empty();
  });
  return url;
}

std::string CutToBytes(std::string text, size_t limit) {
  return text.size() <= limit ? text : text::Concat(text::FirstBytes(text, limit - Ellipsis.size()), Ellipsis);
}

std::string CutToCharacters(std::string text, size_t limit) {
  return text::RuneCount(text) <= limit ? text
                                        : text::Concat(text::FirstRunes(text, limit - Ellipsis.size()), Ellipsis);
}

Result<std::string> PathSegment(std::string_view text) {
  if (text == "." || text == "..") {
    return errors::Format("%q can't be part of a URL", text);
  }
  return url::PathEscape(text);
}

Result<> CheckErrCode(std::string_view answer) {
  const json::Value document = json::Parse(answer).Or({});
  if (document["errcode"].AsInt64().value_or(0) == 0) {
    return {};
  }
  return errors::New(document["errmsg"].String());
}

}  // namespace lumeris::ngalert::channels
