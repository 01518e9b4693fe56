#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/template/template.h"
#include "base/context/context.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}

// What the messages of contact points are made of. The JSON form of the data is what webhooks receive.
namespace lumeris::ngalert::channels {

/// An alert of alertmanager/template, without the labels and annotations that are only meant for us ("__name__"), but
/// with fields for what these say.
struct ExtendedAlert {
  std::string Status;  ///< "firing" or "resolved".
  alertmanager::templates::KV Labels;
  alertmanager::templates::KV Annotations;
  Time StartsAt;
  Time EndsAt;  ///< The zero time while it fires.
  std::string GeneratorURL;
  std::string Fingerprint;
  std::string SilenceURL;  ///< To a new silence for its labels. This and the next two may be empty.
  std::string DashboardURL;
  std::string PanelURL;
  std::string ValueString;    ///< The numbers behind it.
  std::string ImageURL;       ///< The contact point fills in this and the next one.
  std::string EmbeddedImage;  ///< The name of a file that goes with the message.
};
RECORD(ExtendedAlert);

/// Templates pick from them again and again, so the lists share their alerts.
struct ExtendedAlerts : std::vector<std::shared_ptr<ExtendedAlert>> {
  using vector::vector;

  ExtendedAlerts Firing() const;
  ExtendedAlerts Resolved() const;

  static tmpl::FuncMap TemplateMethods();
};
RECORD(ExtendedAlerts);

/// One notification.
struct ExtendedData {
  std::string Receiver;
  std::string Status;  ///< "firing" as long as any of the alerts is.
  ExtendedAlerts Alerts;
  alertmanager::templates::KV GroupLabels;
  alertmanager::templates::KV CommonLabels;
  alertmanager::templates::KV CommonAnnotations;
  std::string ExternalURL;
};
RECORD(ExtendedData);

/// Renders the texts of one notification:
///
///   TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
///   const std::string title = render(settings.Title);
///   if (render.Failure) { ... }
class TmplText {
 public:
  /// `tmpl` must outlive it.
  TmplText(const Context& ctx, const alertmanager::templates::Template& tmpl,
           const alertmanager::types::AlertSlice& alerts, const tasks::Clock& clock, const logging::Logger& logger);

  /// After a failure, whatever was written before it. Where a contact point is only tried out, the trial fails with it.
  std::string operator()(std::string_view text);

  /// Later texts see what is changed here.
  ExtendedData Data;
  /// Of the first text that failed since it was last reset.
  std::optional<Error> Failure;

 private:
  const Context ctx;
  const alertmanager::templates::Template& tmpl;
};

/// The page with the list of alert rules.
std::string RuleListURL(const alertmanager::templates::Template& tmpl);

/// The definitions of "default.title", "default.message" and "teams.default.message", which contact points render
/// unless their settings say otherwise. Every set of templates has them.
std::string_view DefaultTemplateText();

}  // namespace lumeris::ngalert::channels
