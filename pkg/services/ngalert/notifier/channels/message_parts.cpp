/*
 * Renders, cuts and measures the texts, URLs and images that several notifiers put into their
 * requests. The rendering functions share the state of one TmplText: a failing template leaves its
 * error in render.Failure, where it stays until ReportFailure logs and clears it. The cutting
 * functions pick a length in bytes or characters, and EndAfter moves the end forward of markup it
 * would divide. ComposeWithin uses them to search for a cut with which a whole request fits.
 */
#include "pkg/services/ngalert/notifier/channels/message_parts.h"

#include <algorithm>
#include <numeric>

#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/url/escape.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/notifier/channels/images.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr std::string_view Ellipsis = "...";
constexpr std::string_view Subject = R"({{ template "__subject" . }})";

/// What stands around an image's URL in a request, at most.
constexpr size_t SizeAroundImage = 64;

/// The first `size` bytes and an ellipsis; fewer where they would end within a tag, an entity or a link.
std::string EndAfter(std::string_view text, size_t size, std::string_view ellipsis) {
  // Anchored, so that it matches only at the opening character found below. A tag needs a
  // non-space right after its bracket, so "0 < 4 > 89" is plain text.
  static const auto markup = regex::Regex::MustCompile(R"(^(?:<[^\s<>][^<>\n]*>|&#?\w+;|\[[^\[\]\n]*\]\([^()\n]*\)))");
  for (const char first : {'<', '&', '['}) {
    if (const size_t start = text.substr(0, size).rfind(first); start != std::string_view::npos) {
      const std::optional<regex::Match> found = markup.Find(text.substr(start));
      // The match runs over the uncut text, so its end may lie beyond the cut. With 6 bytes of
      // "0123&lt;89" to keep, the entity spans 4 to 8, so only 4 are kept; markup that ends
      // exactly at the cut stays.
      if (found && start + found->End() > size) {
        size = start;
      }
    }
  }
  return text::Concat(text.substr(0, size), ellipsis);
}

}  // namespace

void SetDefault(std::string& setting, std::string_view fallback) {
  if (setting.empty()) {
    setting = fallback;
  }
}

std::string_view StatusColor(const ExtendedData& data) {
  return data.Status == "firing" ? "#D63232" : "#36a64f";
}

std::string RenderWithCount(TmplText& render, std::string_view text, std::string_view title) {
  // Set aside, so that render.Failure below tells of this text alone; put back afterwards, so that
  // the earlier error is the one reported.
  const std::optional<Error> earlier = std::exchange(render.Failure, std::nullopt);
  std::string rendered = render(text);
  if (render.Failure && (title.empty() || !title.contains(text::TrimSpace(render(Subject))))) {
    // Below a title, the default title could be the same line again: people may define it anew.
    rendered = text::TrimSpace(rendered).empty() ? render(title.empty() ? DefaultTitle : Subject)
                                                 : text::Concat(rendered, Ellipsis, " ", render(Subject));
  }
  if (earlier) {
    render.Failure = earlier;
  }
  return rendered;
}

std::string RenderRequired(TmplText& render, std::string_view text) {
  std::string rendered = RenderWithCount(render, text);
  // People may define the default title anew, so that it says nothing either.
  for (const std::string_view fallback : {std::string_view(DefaultTitle), Subject}) {
    if (text::TrimSpace(rendered).empty()) {
      rendered = render(fallback);
    }
  }
  return rendered;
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
  // A failure still pending from an earlier text would count here too and return the URL
  // unrendered, so report that one first.
  return ReportFailure(render, logger, what) ? url : rendered;
}

std::vector<std::string> ImageURLs(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                                   const alertmanager::types::AlertSlice& alerts, size_t maxSize) {
  std::vector<std::string> urls;
  size_t size = 0;
  WithDistinctImages(ctx, logger, images, alerts, [&](size_t, const models::Image& image) {
    if (image.HasURL()) {
      // Measured as JSON, with quotes and escapes. A URL of 134 plain characters counts 136 + 64 =
      // 200, so 20 of them fit into 4,000.
      size += MUST(json::Marshal(image.URL)).size() + SizeAroundImage;
      if (size > maxSize) {
        return false;
      }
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
  if (text.size() <= limit) {
    return text;
  }
  // The limit must be at least 3: the difference is unsigned and would wrap around.
  return EndAfter(text, text::FirstBytes(text, limit - Ellipsis.size()).size(), Ellipsis);
}

std::string CutToCharacters(std::string text, size_t limit, std::string_view ellipsis) {
  if (text::RuneCount(text) <= limit) {
    return text;
  }
  return EndAfter(text, text::FirstRunes(text, limit - text::RuneCount(ellipsis)).size(), ellipsis);
}

Result<std::string> ComposeWithin(size_t limit, std::initializer_list<std::string*> texts,
                                  const std::function<Result<std::string>()>& compose) {
  std::string request = TRY(compose());
  if (request.size() <= limit) {
    return request;
  }
  // Copies, as each attempt overwrites the caller's texts, which `compose` reads.
  std::vector<std::string> whole;
  for (const std::string* text : texts) {
    whole.push_back(text->substr(0, limit));  // More would never fit.
  }
  const auto composeWith = [&](size_t longest) {
    for (size_t index = 0; index < whole.size(); ++index) {
      *texts.begin()[index] = CutToBytes(whole[index], longest);
    }
    return compose();
  };
  const size_t tolerance = limit / 100;  // Saves two attempts in three.
  size_t fitting = Ellipsis.size();
  // Bisects between a length taken to fit and one that is too long. With a limit of 8,000 and a
  // text at least that long, the gap of 7,997 is halved seven times, to about 62, which is within
  // the tolerance of 80.
  for (size_t tooLong = std::ranges::max(whole, {}, &std::string::size).size(); fitting + tolerance < tooLong;) {
    const size_t longest = std::midpoint(fitting, tooLong);
    (TRY(composeWith(longest)).size() <= limit ? fitting : tooLong) = longest;
  }
  // The last attempt may have been too long, so the texts are cut once more to the length that
  // fits.
  return composeWith(fitting);
}

Result<std::string> PathSegment(std::string_view text) {
  // Escaping leaves dots as they are, so these two would survive it.
  if (text == "." || text == "..") {
    return errors::Format("%q can't be part of a URL", text);
  }
  return url::PathEscape(text);
}

Result<> CheckErrCode(std::string_view answer) {
  const json::Value document = json::Parse(answer).Or({});
  // An answer that isn't JSON or has no errcode counts as success.
  if (document["errcode"].AsInt64().value_or(0) == 0) {
    return {};
  }
  return errors::New(document["errmsg"].String());
}

}  // namespace lumeris::ngalert::channels
