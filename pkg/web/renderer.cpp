#include "pkg/web/renderer.h"

#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/tmpl/template.h"
#include "pkg/setting/process.h"

namespace lumeris::web {
namespace {

Result<> ParseFolder(tmpl::Set& templates, std::string_view top, std::string_view folder) {
  for (const os::FileInfo& entry : os::ReadDirectory(path::Join(top, folder)).Or({})) {
    const std::string file = path::Join(folder, entry.Name);
    const std::string_view extension = path::Ext(file);
    if (entry.IsDirectory()) {
      TRY(ParseFolder(templates, top, file));
    } else if (extension == ".html" || extension == ".tmpl") {
      const std::string source = TRY(os::ReadFile(path::Join(top, file)));
      TRY(templates.Parse(text::TrimSuffix(file, extension), source));
    }
  }
  return {};
}

std::shared_ptr<const tmpl::Set> CompileTemplates(std::string_view directory, const tmpl::Options& options,
                                                  std::string_view failurePrefix) {
  auto templates = std::make_shared<tmpl::Set>(options);
  if (const Result<> parsed = ParseFolder(*templates, directory, ""); !parsed) {
    errors::Fail("%s%w", failurePrefix, parsed.Err());
  }
  return templates;
}

}  // namespace

Middleware Renderer(std::string directory, std::string leftDelimiter, std::string rightDelimiter) {
  const tmpl::Options options{.Produces = tmpl::Output::Html,
                              .LeftDelimiter = std::move(leftDelimiter),
                              .RightDelimiter = std::move(rightDelimiter)};
  const auto compiled = CompileTemplates(directory, options, "Renderer: ");

  return [=](http::Handler next) -> http::Handler {
    return [=, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      const bool afresh = setting::Process().Env == setting::Dev;
      ContextOf(request).SetTemplates(afresh ? CompileTemplates(directory, options, "Context.HTML:") : compiled);
      next(writer, request);
    };
  };
}

}  // namespace lumeris::web
