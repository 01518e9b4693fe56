#include "base/tmpl/template.h"

#include "base/text/strings.h"
#include "pkg/util/errutil/errutil.h"

namespace lumeris::errutil {
namespace {

tmpl::Map TemplateInput(const Details& privateDetails, const Details& publicDetails,
                        const std::optional<lumeris::Error>& cause) {
  return {{"Private", tmpl::Value::Of(privateDetails)},
          {"Public", tmpl::Value::Of(publicDetails)},
          {"Error", cause ? tmpl::Value(cause->Text()) : tmpl::Value(nullptr)}};
}

/// A template on its own, so that the public one can't call the private one.
class Pattern {
 public:
  static Result<Pattern> Parse(std::string name, std::string_view text) {
    Pattern pattern;
    pattern.name = std::move(name);
    TRY(pattern.set.Parse(pattern.name, text));
    return pattern;
  }

  Result<std::string> Render(const tmpl::Value& input) const { return set.Render(name, input); }

 private:
  std::string name;
  tmpl::Set set{tmpl::Options{}};
};

}  // namespace

struct Template::Parsed {
  Pattern logTemplate;
  std::optional<Pattern> publicTemplate;
};

Result<Template> Base::Template(std::string_view pattern, std::optional<PublicPattern> option) const {
  auto parsed = std::make_shared<errutil::Template::Parsed>();
  parsed->logTemplate = TRY(Pattern::Parse(text::Concat(messageID, "~private"), pattern));
  if (option) {
    parsed->publicTemplate = TRY(Pattern::Parse(text::Concat(messageID, "~public"), option->Text));
  }
  return errutil::Template(*this, std::move(parsed));
}

Template Base::MustTemplate(std::string_view pattern, std::optional<PublicPattern> option) const {
  return MUST(Template(pattern, option));
}

lumeris::Error Template::Build(TemplateData data) const {
  if (!parsed) {
    return errors::New("cannot initialize error using missing template");
  }
  const std::string logMessage = TRY(parsed->logTemplate.Render(TemplateInput(data.Private, data.Public, data.Error)));
  Error occurrence = Base.WithLogMessage(logMessage);
  occurrence.PublicMessage.clear();
  if (parsed->publicTemplate) {
    const Details nothing;
    occurrence.PublicMessage = TRY(parsed->publicTemplate->Render(TemplateInput(nothing, data.Public, std::nullopt)));
  }
  occurrence.PublicPayload = std::move(data.Public);
  occurrence.Underlying = std::move(data.Error);
  return errors::Of(std::move(occurrence));
}

}  // namespace lumeris::errutil
