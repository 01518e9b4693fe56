/*
 * Turns the notification channels of each organisation into an alert manager configuration in
 * JSON, and labels the migrated rules so that their alerts reach the channels they named.
 * SetupAlertmanagerConfigs loads the channels and gives each organisation a Builder, which makes
 * receivers with their routes, then the root route, and then validates the notifiers. Build must
 * come before ContactsOf, which looks up names that Build has recorded. The set of seen uids is
 * shared by all organisations, while receiver names are tracked per Builder. The first error ends
 * the work for all organisations.
 */
#include "pkg/services/sqlstore/migrations/ualert/alertmanager_config.h"

#include <algorithm>
#include <set>
#include <variant>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "brelko/session.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"
#include "pkg/services/sqlstore/migrations/ualert/uid_set.h"
#include "pkg/services/sqlstore/migrator/migrator.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encryption.h"

namespace lumeris::ualert {
namespace {

// The routes match on this label and the rules are given it, so both sides must use the same name.
constexpr const char* ContactLabel = "__contacts__";
constexpr const char* DefaultReceiverName = "autogen-contact-point-default";

/// A row of the table "alert_notification".
struct NotificationChannel {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::string Uid;  ///< Old ones have none.
  std::string Name;
  std::string Type;
  bool DisableResolveMessage = false;
  bool IsDefault = false;
  // A JSON object as text, with the plain settings.
  std::string Settings;
  // A JSON object as text whose values are encrypted, or empty if there are none.
  std::string SecureSettings;
};
DESCRIBE(NotificationChannel, FIELD(ID, .orm = "id"), FIELD(OrgID, .orm = "org_id"), FIELD(Uid), FIELD(Name),
         FIELD(Type), FIELD(DisableResolveMessage), FIELD(IsDefault), FIELD(Settings), FIELD(SecureSettings));

struct PostableZephrinReceiver {
  std::string UID;
  // Has to equal the name of the receiver that holds it.
  std::string Name;
  std::string Type;
  bool DisableResolveMessage = false;
  json::Value Settings;
  encryption::SecureJsonData SecureSettings;
};
DESCRIBE(PostableZephrinReceiver, FIELD(UID, .json = "uid"), FIELD(Name, .json = "name"), FIELD(Type, .json = "type"),
         FIELD(DisableResolveMessage, .json = "disableResolveMessage"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings"));

// Holds one notifier when made from a channel. The generated default receiver holds a copy for
// each default channel, which can be none.
struct PostableApiReceiver {
  std::string Name;
  std::vector<PostableZephrinReceiver> ZephrinManagedReceivers;
};
DESCRIBE(PostableApiReceiver, FIELD(Name, .json = "name"),
         FIELD(ZephrinManagedReceivers, .json = "zephrin_managed_receiver_configs,omitempty"));

struct Route {
  std::string Receiver;
  std::vector<std::vector<std::string>> ObjectMatchers;  ///< Each a label's name, an operator and a value.
  std::vector<Route> Routes;
  // When set, an alert that this route takes is also offered to the routes after it.
  bool Continue = false;
  std::vector<std::string> GroupByStr;
};
DESCRIBE(Route, FIELD(Receiver, .json = "receiver,omitempty"),
         FIELD(ObjectMatchers, .json = "object_matchers,omitempty"), FIELD(Routes, .json = "routes,omitempty"),
         FIELD(Continue, .json = "continue,omitempty"), FIELD(GroupByStr, .json = "group_by,omitempty"));

struct PostableApiAlertingConfig {
  ualert::Route Route;
  std::vector<std::string> Templates;
  std::vector<PostableApiReceiver> Receivers;
};
// Templates stays empty here and is written as null, while an empty list of receivers is left out.
DESCRIBE(PostableApiAlertingConfig, FIELD(Route, .json = "route"),
         FIELD(Templates, .json = "templates", .emptyAsNull = true), FIELD(Receivers, .json = "receivers,omitempty"));

struct PostableUserConfig {
  std::map<std::string, std::string> TemplateFiles;
  PostableApiAlertingConfig AlertmanagerConfig;
};
DESCRIBE(PostableUserConfig, FIELD(TemplateFiles, .json = "template_files", .emptyAsNull = true),
         FIELD(AlertmanagerConfig, .json = "alertmanager_config"));

/// The settings of a channel that belong to its secure ones.
std::vector<std::string_view> SecureKeys(std::string_view type) {
  // A kind that is not listed has nothing moved out of its plain settings. Its stored secure
  // settings are carried over all the same.
  static const std::map<std::string_view, std::vector<std::string_view>> keys{
      {"line", {"token"}},
      {"opsgenie", {"apiKey"}},
      {"pagerduty", {"integrationKey"}},
      {"prometheus-alertmanager", {"basicAuthPassword"}},
      {"pushover", {"apiToken", "userKey"}},
      {"sensugo", {"apikey"}},
      {"slack", {"url", "token"}},
      {"telegram", {"bottoken"}},
      {"threema", {"api_secret"}},
      {"webhook", {"password"}},
  };
  const auto found = keys.find(type);
  return found != keys.end() ? found->second : std::vector<std::string_view>();
}

/// The channels of each organisation, without those of kinds that are gone.
Result<std::map<int64_t, std::vector<NotificationChannel>>> GetNotificationChannelMap(brelko::Session& session,
                                                                                      const log::Logger& logger) {
  // The order by id decides which of several channels with the same name keeps it, and the order
  // of receivers and routes.
  session.SQL(
      "SELECT id, org_id, uid, name, type, disable_resolve_message, is_default, settings, secure_settings "
      "FROM alert_notification ORDER BY id");
  std::map<int64_t, std::vector<NotificationChannel>> channels;
  for (NotificationChannel& channel :
       TRY_OR(session.Find<NotificationChannel>(), errors::Format("failed to load notification channels: %w", error))) {
    // Rules that refer to such a channel find no receiver later, and ContactsOf drops the
    // reference with a warning. An organisation with no other channels gets no entry, and so no
    // configuration.
    if (channel.Type == "hipchat" || channel.Type == "sensu") {
      logger.Error("alert migration error: discontinued notification channel found", "type", channel.Type, "name",
                   channel.Name, "uid", channel.Uid);
      continue;
    }
    channels[channel.OrgID].push_back(std::move(channel));
  }
  return channels;
}

/// Makes the configuration of one organisation.
class Builder {
 public:
  // The Builder refers to the migrator's settings and logger and to seenUIDs, so it must not
  // outlive them.
  Builder(const migrator::Migrator& mg, ContactPointFactories factories, UidSet& seenUIDs, int64_t orgID)
      : cfg(mg.Cfg()), logger(mg.Logger()), factories(factories), seenUIDs(seenUIDs), orgID(orgID) {}

  // To be called once, as it moves the configuration out.
  Result<PostableUserConfig> Build(const std::vector<NotificationChannel>& channels);

  /// The value of the label with which a rule reaches the channels of its alert. Empty for a rule that needs none.
  std::string ContactsOf(const MigratedRule& rule) const;

 private:
  using UidOrID = std::variant<std::string, int64_t>;

  Result<> CreateReceivers(const std::vector<NotificationChannel>& channels);
  Result<> CreateDefaultRouteAndReceiver();
  Result<PostableZephrinReceiver> CreateNotifier(const NotificationChannel& channel);
  Result<std::string> DetermineChannelUid(const NotificationChannel& channel);
  Result<> MigrateSettingsToSecureSettings(const NotificationChannel& channel, PostableZephrinReceiver& notifier) const;
  std::string FreeReceiverName(const NotificationChannel& channel);
  Result<> Validate(const PostableZephrinReceiver& notifier) const;

  const setting::Cfg& cfg;
  const log::Logger& logger;
  const ContactPointFactories factories;
  UidSet& seenUIDs;
  const int64_t orgID;

  PostableUserConfig config;
  // The receiver names in use, including the default one while it is reserved.
  std::set<std::string> names;
  std::map<UidOrID, std::string> receivers;  ///< Their names by the channel's uid and by its id.
  // The receiver names of the channels marked as default. Being sets, this and the contacts of a
  // rule are sorted, which ContactsOf relies on.
  std::set<std::string> defaultReceivers;
};

Route CreateRoute(const std::string& receiver) {
  // The receiver ops gives the pattern .*"ops".* and so matches the label "dev","ops" but not
  // "devops", thanks to the quotes. QuoteMeta keeps a dot in a name from matching any character.
  // The outer .* are needed because the alert manager matches a pattern against the whole value.
  const std::string pattern = text::Concat(".*", regex::QuoteMeta(text::Concat("\"", receiver, "\"")), ".*");
  // Without Continue, an alert that names several contacts would stop at the first matching route.
  return {.Receiver = receiver, .ObjectMatchers = {{ContactLabel, "=~", pattern}}, .Continue = true};
}

Result<PostableUserConfig> Builder::Build(const std::vector<NotificationChannel>& channels) {
  // With exactly one default channel, its own receiver serves the root route. Otherwise a receiver
  // is generated under the reserved name, so the name is taken before any channel can claim it; a
  // channel that is called the same gets a suffix.
  if (std::ranges::count(channels, true, &NotificationChannel::IsDefault) != 1) {
    names.insert(DefaultReceiverName);
  }
  TRY_OR(CreateReceivers(channels), errors::Format("failed to create receiver in orgId %d: %w", orgID, error));
  TRY_OR(CreateDefaultRouteAndReceiver(),
         errors::Format("failed to create default route & receiver in orgId %d: %w", orgID, error));
  // Runs last, so that the copies in the generated default receiver are checked too.
  for (const PostableApiReceiver& receiver : config.AlertmanagerConfig.Receivers) {
    for (const PostableZephrinReceiver& notifier : receiver.ZephrinManagedReceivers) {
      TRY_OR(Validate(notifier), errors::Format("failed to validate AlertmanagerConfig in orgId %d: %w", orgID, error));
    }
  }
  // Only the configuration leaves. The maps of receivers and defaults stay for ContactsOf.
  return std::move(config);
}

Result<> Builder::CreateReceivers(const std::vector<NotificationChannel>& channels) {
  for (const NotificationChannel& channel : channels) {
    PostableZephrinReceiver notifier = TRY(CreateNotifier(channel));
    // Replaces the channel's raw name, which may contain quotes or be in use already.
    notifier.Name = FreeReceiverName(channel);
    // A copy, because the notifier is moved into its receiver below and the name is needed after
    // that.
    const std::string name = notifier.Name;
    config.AlertmanagerConfig.Route.Routes.push_back(CreateRoute(name));
    config.AlertmanagerConfig.Receivers.push_back({name, {std::move(notifier)}});
    // Rules refer to a channel by uid or by id, so both lead to the name. The key is the channel's
    // old uid, even if the notifier was given a new one. The variant keeps the uid "7" apart from
    // the id 7.
    if (!channel.Uid.empty()) {
      receivers[channel.Uid] = name;
    }
    receivers[channel.ID] = name;
    if (channel.IsDefault) {
      defaultReceivers.insert(name);
    }
  }
  return {};
}

Result<> Builder::CreateDefaultRouteAndReceiver() {
  Route& root = config.AlertmanagerConfig.Route;
  root.GroupByStr = {"zephrin_folder", "alertname"};
  // Names are unique, so the size is the number of default channels. One means that no receiver
  // has to be generated.
  if (defaultReceivers.size() == 1) {
    root.Receiver = *defaultReceivers.begin();
    return {};
  }
  root.Receiver = DefaultReceiverName;
  // With no default channel this receiver stays empty, and alerts that only the root route takes
  // notify nobody. The root route still has a receiver to name.
  PostableApiReceiver receiver{.Name = DefaultReceiverName};
  for (const PostableApiReceiver& ofChannel : config.AlertmanagerConfig.Receivers) {
    if (defaultReceivers.contains(ofChannel.Name)) {
      // CreateReceivers puts exactly one notifier into each receiver, so the first is the whole of
      // it.
      PostableZephrinReceiver copy = ofChannel.ZephrinManagedReceivers.at(0);
      // The original stays in its own receiver, so the copy needs another uid.
      copy.UID = TRY(seenUIDs.GenerateUid());
      copy.Name = DefaultReceiverName;  // With another name, an update through the API would move it out of here.
      receiver.ZephrinManagedReceivers.push_back(std::move(copy));
    }
  }
  // Added after the loop, which walks this same list: growing it there could invalidate the
  // iteration.
  config.AlertmanagerConfig.Receivers.push_back(std::move(receiver));
  return {};
}

Result<PostableZephrinReceiver> Builder::CreateNotifier(const NotificationChannel& channel) {
  PostableZephrinReceiver notifier{
      .Name = channel.Name, .Type = channel.Type, .DisableResolveMessage = channel.DisableResolveMessage};
  notifier.UID = TRY(DetermineChannelUid(channel));
  TRY_OR(MigrateSettingsToSecureSettings(channel, notifier),
         errors::Format("notification channel %q: %w", channel.Name, error));
  return notifier;
}

// An empty uid and one that is already in the set both lead to a generated uid; they differ only
// in what is logged.
Result<std::string> Builder::DetermineChannelUid(const NotificationChannel& channel) {
  if (!channel.Uid.empty() && !seenUIDs.Contains(channel.Uid)) {
    return channel.Uid;
  }
  std::string uid = TRY(seenUIDs.GenerateUid());
  if (channel.Uid.empty()) {
    logger.Info("Legacy notification had an empty uid, generating a new one", "id", channel.ID, "uid", uid);
  } else {
    logger.Warn("Legacy notification had a UID that collides with a migrated record, generating a new one", "id",
                channel.ID, "old", channel.Uid, "new", uid);
  }
  return uid;
}

// Decrypts the stored secure settings, moves the kind's secure keys over from the plain ones, and
// encrypts the whole set again. For a slack channel with the plain settings url and recipient and
// nothing stored, url ends up encrypted, recipient stays plain, and token, which has no value,
// appears in neither.
Result<> Builder::MigrateSettingsToSecureSettings(const NotificationChannel& channel,
                                                  PostableZephrinReceiver& notifier) const {
  notifier.Settings = TRY(json::Unmarshal<json::Value>(channel.Settings));
  if (!notifier.Settings.IsObject()) {
    return errors::New("type assertion to map[string]interface{} failed");
  }
  encryption::SecureJsonData stored;
  // An empty text is not valid JSON, so parsing it would fail a channel that simply has no secure
  // settings.
  if (!channel.SecureSettings.empty()) {
    TRY(json::Unmarshal(channel.SecureSettings, stored));
  }
  auto secure =
      encryption::DecryptEach(stored, [&](std::string_view payload) { return util::Decrypt(payload, cfg.SecretKey); });
  if (!secure) {
    log::New("securejsondata").Error(secure.Err().Text());
    return secure.Err();
  }
  for (const std::string_view key : SecureKeys(channel.Type)) {
    // The lookup inserts an empty entry for a missing key, which is why the entry is erased below
    // if no value turns up.
    std::string& value = (*secure)[std::string(key)];
    // A stored secure value wins over a plain one; the plain one is only the fallback.
    if (value.empty()) {
      value = notifier.Settings[key].AsString().value_or("");
    }
    if (value.empty()) {
      secure->erase(std::string(key));
    } else {
      // Also removes a plain value that lost to a stored one, so that none is left readable in the
      // settings.
      notifier.Settings.Erase(key);
    }
  }
  // Covers stored values under keys that SecureKeys does not list as well.
  notifier.SecureSettings = TRY(
      encryption::EncryptEach(*secure, [&](std::string_view value) { return util::Encrypt(value, cfg.SecretKey); }));
  return {};
}

std::string Builder::FreeReceiverName(const NotificationChannel& channel) {
  constexpr size_t DigestDigits = 6;
  // Quotes delimit the names in the label and in the route's pattern, so a name must not contain
  // any.
  std::string name = text::ReplaceAll(channel.Name, "\"", "_");
  if (names.contains(name)) {
    // The digest is of the name before the replacement, so a"b and a_b, which both become a_b, get
    // different suffixes if they collide.
    const std::string suffix = "_" + crypto::Md5Hex(channel.Name).substr(0, DigestDigits);
    // Channels with equal names have equal suffixes too: the second x becomes x_h, where h is the
    // digest, and the third x_h_h. Each round makes the name longer, so the loop ends.
    while (names.contains(name)) {
      name += suffix;
    }
    logger.Warn("alert contains duplicate contact name after sanitization, appending unique suffix", "type",
                channel.Type, "name", channel.Name, "new_name", name, "uid", channel.Uid);
  }
  names.insert(name);
  return name;
}

Result<> Builder::Validate(const PostableZephrinReceiver& notifier) const {
  const ContactPointFactory factory = factories(notifier.Type);
  if (factory == nullptr) {
    return errors::Format("notification channel %q: notifier %s is not supported", notifier.Name, notifier.Type);
  }
  const auto decrypt = [this](const encryption::SecureJsonData& values, const std::string& key,
                              std::string_view fallback) {
    return encryption::DecryptOne(values, key, fallback,
                                  [this](std::string_view payload) { return util::Decrypt(payload, cfg.SecretKey); });
  };
  // Building the contact point is the check. The result is dropped and only its status is
  // returned.
  return factory({.Config = {.OrgID = orgID,
                             .UID = notifier.UID,
                             .Name = notifier.Name,
                             .Type = notifier.Type,
                             .DisableResolveMessage = notifier.DisableResolveMessage,
                             .Settings = simplejson::Json(notifier.Settings),
                             .SecureSettings = notifier.SecureSettings},
                  .DecryptFunc = decrypt,
                  .Services = cfg.NotificationServices})
      .Status();
}

std::string Builder::ContactsOf(const MigratedRule& rule) const {
  std::set<std::string> contacts;
  for (const DashAlertNot& notification : rule.Notifications) {
    // Such an entry refers to no channel at all, so it is skipped without a warning.
    if (notification.UID.empty() && notification.ID <= 0) {
      continue;
    }
    // The uid takes precedence when an entry has both.
    const UidOrID reference = notification.UID.empty() ? UidOrID(notification.ID) : UidOrID(notification.UID);
    if (const auto receiver = receivers.find(reference); receiver != receivers.end()) {
      contacts.insert(receiver->second);
    } else {
      logger.Warn("alert linked to obsolete notification channel, ignoring", "alert", rule.Rule.Title, "uid",
                  notification.UID.empty() ? std::to_string(notification.ID) : notification.UID);
    }
  }
  // Also true when no contacts were found. With the defaults a and b, a rule for a alone gets no
  // label and notifies both.
  if (std::ranges::includes(defaultReceivers, contacts)) {
    return "";  // The root route notifies these contacts.
  }
  // An alert that one of the channel routes takes does not fall back to the root route, so the
  // defaults have to be named as well. With the defaults a and b, a rule for c gets the label
  // "a","b","c".
  contacts.insert(defaultReceivers.begin(), defaultReceivers.end());
  std::set<std::string> quoted;
  for (const std::string& name : contacts) {
    quoted.insert(text::Concat("\"", name, "\""));
  }
  return text::Join(quoted, ",");
}

}  // namespace

DESCRIBE(AlertConfiguration, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(OrgID, .orm = "org_id"),
         FIELD(AlertmanagerConfiguration), FIELD(ConfigurationVersion), FIELD(CreatedAt));

Result<std::map<int64_t, std::string>> SetupAlertmanagerConfigs(brelko::Session& session, const migrator::Migrator& mg,
                                                                ContactPointFactories factories, UidSet& seenUIDs,
                                                                std::vector<MigratedRule>& rules) {
  std::map<int64_t, std::string> configs;
  for (const auto& [orgID, channels] : TRY(GetNotificationChannelMap(session, mg.Logger()))) {
    // A new Builder for each organisation lets two organisations use the same receiver name.
    Builder builder(mg, factories, seenUIDs, orgID);
    const PostableUserConfig config = TRY(builder.Build(channels));
    configs[orgID] = TRY(json::Marshal(config));
    for (MigratedRule& rule : rules) {
      if (rule.Rule.OrgID != orgID) {
        continue;
      }
      // Labels are set on the rules in place, so this has to happen before they are stored. Rules
      // of an organisation without channels are left as they are.
      if (std::string contacts = builder.ContactsOf(rule); !contacts.empty()) {
        rule.Rule.Labels[ContactLabel] = std::move(contacts);
      }
    }
  }
  return configs;
}

}  // namespace lumeris::ualert
