#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/api/v2/models/models.h"
#include "base/http/testkit/test_server.h"
#include "base/net/listener.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/notifier/notifierimpl/registry.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::notifier::testkit {

/// Alert managers beside those of the console, on its database but with files of their own, and a peer for their
/// webhooks.
class AlertmanagersTest : public store::testkit::StoresTest, private store::OrgStore {
 protected:
  AlertmanagersTest();

  /// Starts the alert managers. Before that, stops those of the last run as the server does at its end.
  void Start();
  void Stop();

  /// For alert managers that a test makes itself. They must not outlive the next `Start`.
  Services ServicesOfAlertmanagers();

  /// That of organisation 1, which must be ready.
  Alertmanager& Own() const { return *MUST(Alertmanagers->AlertmanagerFor(1)); }

  /// The text with URLs for "{peer}" and for "{silent}", a peer that never answers.
  std::string Expanded(std::string_view text) const;

  /// Posts a configuration that groups by name and notifies at once. `parts` go into it in JSON, expanded.
  Result<> Apply(std::string_view parts) const;
  /// With one contact point, which notifies the peer.
  Result<> ApplyWebhook() const { return Apply(WebhookReceiver); }

  /// Posts an alert with these labels, which fires for another hour or has just been resolved.
  Result<> Put(alertmanager::types::LabelSet labels, bool fires = true) const;

  /// The status and the names of the alerts in the next notification that the peer gets: "firing A B".
  std::string NextCall();

  static constexpr std::string_view WebhookReceiver =
      R"("receivers":[{"name":"ops","zephrin_managed_receiver_configs":[)"
      R"({"name":"hook","type":"webhook","settings":{"url":"{peer}"}}]}])";

  const lumeris::testkit::LogCapture Log;
  const lumeris::testkit::TempFolder Data;
  const setting::Cfg Cfg;
  std::vector<int64_t> Orgs{1};
  bool OrgsAreUnknown = false;

 private:
  Result<std::vector<int64_t>> GetOrgs(const Context& ctx) override;

  std::unique_ptr<prom::Registry> registry;
  std::unique_ptr<metrics::MultiOrgAlertmanager> metrics;
  tasks::Queue<std::string> calls{100};
  http::testkit::TestServer peer;
  const std::unique_ptr<net::Listener> silent;

 protected:
  std::unique_ptr<Registry> Alertmanagers;
};

}  // namespace lumeris::ngalert::notifier::testkit
