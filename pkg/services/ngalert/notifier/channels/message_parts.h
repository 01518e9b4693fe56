#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/ngalert/notifier/channels/template_data.h"

// What the messages of several kinds have in common.
namespace lumeris::ngalert::channels {

inline constexpr const char* DefaultTitle = R"({{ template "default.title" . }})";
inline constexpr const char* DefaultMessage = R"({{ template "default.message" . }})";

/// For a setting that may be left empty.
void SetDefault(std::string& setting, std::string_view fallback);

/// "#D63232" for a group that fires, "#36a64f" for a resolved one.
std::string_view StatusColor(const ExtendedData& data);

/// For a text that is to show how many alerts there are, though its template may fail for one of them: then the
/// rendered part and their count, or the default title if nothing was rendered. Adds nothing if the rendered title
/// above the text has the count.
std::string RenderWithCount(TmplText& render, std::string_view text, std::string_view title = "");

/// For a text without which the service refuses the message: if nothing comes of it, the default title takes its place.
std::string RenderRequired(TmplText& render, std::string_view text);

/// Logs "failed to template WHAT" if a text has failed since the last call, and returns whether one has.
bool ReportFailure(TmplText& render, const logging::Logger& logger, std::string_view what);

/// An address whose template fails is used as it stands.
std::string RenderURL(TmplText& render, const logging::Logger& logger, std::string_view what, const std::string& url);

/// The images that everybody can fetch, each once, in the order of their alerts: as many as take at most `maxSize`
/// bytes of a request.
std::vector<std::string> ImageURLs(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                                   const alertmanager::types::AlertSlice& alerts, size_t maxSize);
/// The first URL of an image that everybody can fetch; empty if there is none.
std::string FirstImageURL(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                          const alertmanager::types::AlertSlice& alerts);

/// What services would refuse for its length ends with "..." instead. The cut divides no character, and no tag, entity
/// or link of HTML and Markdown.
std::string CutToBytes(std::string text, size_t limit);
std::string CutToCharacters(std::string text, size_t limit, std::string_view ellipsis = "...");

/// For services that limit the whole request, which `compose` makes of the texts: where it would have more than `limit`
/// bytes, the longest texts are cut. `compose` is called again for each attempt.
Result<std::string> ComposeWithin(size_t limit, std::initializer_list<std::string*> texts,
                                  const std::function<Result<std::string>()>& compose);

/// Writes a text into one segment of a path. Fails for "." and "..", which would lead elsewhere.
Result<std::string> PathSegment(std::string_view text);

/// For services that report a failure in a successful answer: `{"errcode":310000,"errmsg":"keywords not in content"}`.
Result<> CheckErrCode(std::string_view answer);

}  // namespace lumeris::ngalert::channels
