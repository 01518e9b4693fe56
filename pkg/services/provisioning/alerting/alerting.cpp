#include "pkg/services/provisioning/alerting/alerting.h"

#include <algorithm>
#include <functional>
#include <set>

#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/provisioning/alert_rules.h"
#include "pkg/services/ngalert/provisioning/contact_points.h"
#include "pkg/services/ngalert/provisioning/errors.h"
#include "pkg/services/ngalert/provisioning/mute_timings.h"
#include "pkg/services/ngalert/provisioning/notification_policies.h"
#include "pkg/services/ngalert/provisioning/templates.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/services/ngalert/store/rules.h"
#include "pkg/services/provisioning/alerting/config.h"
#include "pkg/services/provisioning/utils/conflicts.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/folders.h"
#include "pkg/services/provisioning/utils/orgs.h"
#include "pkg/services/provisioning/utils/passed_over.h"
#include "pkg/util/cmputil/reporter.h"

namespace lumeris::provisioning::alerting {
namespace {

using ngalert::definitions::EmbeddedContactPoint;
using ngalert::models::AlertRule;
using ngalert::models::AlertRuleKeyWithVersion;
using ngalert::models::ErrAlertRuleMissing;
using ngalert::models::ErrAlertRuleTitleConflict;
using ngalert::models::ProvenanceFile;
using ngalert::provisioning::ProvisionedRule;

/// Somebody else has changed the organisation's configuration, of which all resources but the rules are parts.
bool IsConflict(const Error& error) {
  return error.Is(ngalert::store::ErrConfigurationHashMismatch);
}

/// Whether a rule is already what the file says. To write it again would give it a new version, with which its alerts
/// end and begin anew, on each server.
bool IsUpToDate(const ProvisionedRule& stored, AlertRule rule) {
  return rule.SetDashboardAndPanelFromAnnotations() && stored.Provenance == ProvenanceFile &&
         stored.Rule.Diff(rule, {"ID", "Version", "Regroupings", "Updated", "IntervalSeconds", "RuleGroupIndex"})
             .empty();
}

/// The organisation of an entry. Entries of `ResetPolicies` are nothing but that.
template <class Entry>
int64_t OrgIDOf(const Entry& entry) {
  if constexpr (std::is_same_v<Entry, int64_t>) {
    return entry;
  } else {
    return entry.OrgID;
  }
}

/// A rule of a file, with its folder and group.
struct RuleEntry {
  std::string Filename;
  AlertRule Rule;

  Error Failure(const Error& error) const { return utils::InEntry(Filename, Rule.Title, error); }
};

/// Creates and updates resources of one kind. An organisation's resources are listed when a run first comes to it; a
/// resource that the run has created and then meets again is created again, which is refused.
class Upserts {
 public:
  using IDs = std::set<std::string>;

  explicit Upserts(std::function<Result<IDs>(int64_t orgID)> list) : list(std::move(list)) {}

  template <class Create, class Update>
  Result<> Apply(const Context& ctx, int64_t orgID, const std::string& id, const Create& create, const Update& update) {
    if (!existing.contains(orgID)) {
      existing[orgID] = TRY(list(orgID));
    }
    IDs& known = existing[orgID];
    const auto upsert = [&]() -> Result<> {
      if (known.contains(id)) {
        return update();
      }
      TRY(create());
      created.insert({orgID, id});
      return {};
    };
    return utils::ApplyDespiteConflicts(ctx, upsert, [&](const Error& error) {
      return IsConflict(error) || (!created.contains({orgID, id}) && HasChanged(orgID, id, known));
    });
  }

 private:
  /// Whether another server has created or deleted the resource since `known` was read.
  bool HasChanged(int64_t orgID, const std::string& id, IDs& known) const {
    const Result<IDs> now = list(orgID);
    if (!now || now->contains(id) == known.contains(id)) {
      return false;
    }
    known = *now;
    return true;
  }

  const std::function<Result<IDs>(int64_t orgID)> list;
  std::map<int64_t, IDs> existing;
  std::set<std::pair<int64_t, std::string>> created;
};

class Provisioner {
 public:
  Provisioner(const Context& ctx, const Services& services) : ctx(ctx), services(services) {}

  Result<> Apply(std::string_view directory) {
    files = TRY(ReadConfig(directory));
    logger.Info("starting to provision alerting");
    logger.Debug("read all alerting files", "file_count", files.size());
    for (AlertingFile& file : files) {
      // `DeleteRules` does no harm where there is no organisation.
      TRY(PassOverMissingOrgs(file.Filename, file.Groups, file.ContactPoints, file.DeleteContactPoints, file.Policies,
                              file.ResetPolicies, file.MuteTimes, file.DeleteMuteTimes, file.Templates,
                              file.DeleteTemplates));
    }
    // What policies refer to comes before them, and goes after them.
    constexpr std::pair<std::string_view, Result<> (Provisioner::*)(const AlertingFile&)> Steps[] = {
        {"alert rules", &Provisioner::DeleteRules},  // A new rule may have the title of one that goes.
        {"alert rules", &Provisioner::ProvisionRules},
        {"contact points", &Provisioner::ProvisionContactPoints},
        {"mute times", &Provisioner::ProvisionMuteTimes},
        {"text templates", &Provisioner::ProvisionTemplates},
        {"notification policies", &Provisioner::ProvisionPolicies},
        {"notification policies", &Provisioner::ResetPolicies},
        {"contact points", &Provisioner::DeleteContactPoints},
        {"mute times", &Provisioner::DeleteMuteTimes},
        {"text templates", &Provisioner::DeleteTemplates},
    };
    for (const auto& [resources, apply] : Steps) {
      for (const AlertingFile& file : files) {
        TRY_OR((this->*apply)(file), errors::Format("%s: %w", resources, error));
      }
    }
    logger.Info("finished to provision alerting");
    return passedOver.Outcome();
  }

 private:
  Result<std::vector<AlertingFile>> ReadConfig(std::string_view directory) const {
    logger.Debug("looking for alerting provisioning files", "path", directory);
    std::vector<AlertingFile> files;
    const std::string absolute = TRY(os::AbsolutePath(directory));
    const Result<std::vector<std::string>> names = os::ReadNames(absolute);
    if (!names) {
      logger.Error("can't read alerting provisioning files from directory", "path", directory, "error", names.Err());
      return files;
    }
    for (const std::string& name : *names) {
      if (utils::IsCompanionFile(name)) {
        continue;
      }
      logger.Debug("parsing alerting provisioning file", "path", directory, "file.Name", name);
      if (!name.ends_with(".yaml") && !name.ends_with(".yml") && !name.ends_with(".json")) {
        logger.Warn(text::Format("file has invalid suffix '%s' (.yaml,.yml,.json accepted), skipping", name));
        continue;
      }
      const utils::File file = TRY_OR(utils::ReadRegularFile(path::Join(absolute, name)), ParseFailure(name, error));
      if (std::optional<AlertingFile> parsed =
              TRY(ParseAlertingFile(name, file.Content, services.NotificationServices))) {
        files.push_back(std::move(*parsed));
      }
    }
    return files;
  }

  /// Takes the entries of organisations that don't exist out of a file's lists.
  template <class... Entry>
  Result<> PassOverMissingOrgs(std::string_view filename, std::vector<Entry>&... lists) {
    std::set<int64_t> orgIDs;
    (std::ranges::transform(lists, std::inserter(orgIDs, orgIDs.end()), OrgIDOf<Entry>), ...);
    for (const int64_t orgID : orgIDs) {
      if (const Result<> found = utils::CheckOrgExists(ctx, services.Store, orgID); !found) {
        TRY(passedOver.Note(errors::Format("%s: orgId %d: %w", filename, orgID, found.Err())));
        (std::erase_if(lists, [&](const Entry& entry) { return OrgIDOf(entry) == orgID; }), ...);
      }
    }
    return {};
  }

  Result<> ProvisionRules(const AlertingFile& file) {
    for (const AlertRuleGroup& group : file.Groups) {
      const Result<std::string> folder = FolderOf(file, group);
      if (!folder) {
        TRY(passedOver.Note(folder.Err()));
        continue;
      }
      const std::string& folderUID = *folder;
      logger.Debug("provisioning alert rule group", "org", group.OrgID, "folder", group.Folder, "folderUID", folderUID,
                   "name", group.Name);
      for (const RuleEntry& entry : RulesOf(file, group, folderUID)) {
        TRY(ProvisionRule(entry));
      }
      TRY_OR(utils::ApplyDespiteConflicts(
                 ctx,
                 [&] {
                   return services.Rules.UpdateRuleGroup(ctx, group.OrgID, folderUID, group.Name, group.Interval / 1s);
                 },
                 [](const Error& error) { return error.Is(ngalert::store::ErrVersionConflict); }),
             utils::InEntry(file.Filename, group.Name, error));
    }
    // A rule that stands both in a group and in `deleteRules` is deleted again.
    return DeleteRules(file);
  }

  Result<std::string> FolderOf(const AlertingFile& file, const AlertRuleGroup& group) const {
    return TRY_OR(utils::GetOrCreateFolder(ctx, services.Dashboards, group.OrgID, group.Folder),
                  utils::InEntry(file.Filename, group.Name, error))
        .Uid;
  }

  static std::vector<RuleEntry> RulesOf(const AlertingFile& file, const AlertRuleGroup& group,
                                        const std::string& folderUID) {
    std::vector<RuleEntry> entries;
    for (const AlertRule& rule : group.Rules) {
      entries.push_back({file.Filename, rule});
      entries.back().Rule.NamespaceUID = folderUID;
      entries.back().Rule.RuleGroup = group.Name;
    }
    return entries;
  }

  Result<> DeleteRules(const AlertingFile& file) {
    for (const RuleDelete& deletion : file.DeleteRules) {
      TRY_OR(services.Rules.DeleteAlertRule(ctx, deletion.OrgID, deletion.UID, ProvenanceFile),
             utils::InEntry(file.Filename, deletion.UID, error));
    }
    return {};
  }

  Result<> ProvisionRule(const RuleEntry& entry) const {
    logger.Debug("provisioning alert rule", "uid", entry.Rule.UID, "org", entry.Rule.OrgID);
    std::optional<ProvisionedRule> stored;
    const auto upsert = [&](const Context& within) -> Result<> {
      stored = TRY(Find(within, entry));
      return Save(within, entry, stored);
    };
    const auto isConflict = [&](const Error& error) {
      // Another rule may have the title for good. If another server has just created this rule, its uid is found too.
      return error.Is(ngalert::store::ErrVersionConflict) || error.Is(ErrAlertRuleMissing) ||
             (!stored && Find(ctx, entry).Or({}).has_value());
    };
    const Result<> saved = utils::ApplyDespiteConflicts(ctx, [&] { return upsert(ctx); }, isConflict);
    if (!saved.Is(ErrAlertRuleTitleConflict)) {
      return saved;
    }
    // The rule that has the title may be about to give it up.
    return utils::ApplyDespiteConflicts(ctx, [&] { return SaveRenamedRules(upsert); }, isConflict);
  }

  Result<std::optional<ProvisionedRule>> Find(const Context& within, const RuleEntry& entry) const {
    Result<ProvisionedRule> found = services.Rules.GetAlertRule(within, entry.Rule.OrgID, entry.Rule.UID);
    if (found.Is(ErrAlertRuleMissing)) {
      return std::nullopt;
    }
    return TRY_OR(std::move(found), entry.Failure(error));
  }

  Result<> Save(const Context& within, const RuleEntry& entry, const std::optional<ProvisionedRule>& stored) const {
    if (stored && IsUpToDate(*stored, entry.Rule)) {
      return {};
    }
    logger.Debug(stored ? "updating rule" : "creating rule", "uid", entry.Rule.UID, "org", entry.Rule.OrgID);
    TRY_OR(stored ? services.Rules.UpdateAlertRule(within, entry.Rule, ProvenanceFile)
                  : services.Rules.CreateAlertRule(within, entry.Rule, ProvenanceFile, 0),
           entry.Failure(error));
    return {};
  }

  /// Saves the rules of all files that get another title or folder, and then runs `saveNext`, in one transaction, so
  /// that a rule can have the title that another gives up. Unchanged rules must stay out of it: with a temporary title,
  /// a rule is saved anew, and its alerts end.
  Result<> SaveRenamedRules(const std::function<Result<>(const Context&)>& saveNext) const {
    std::vector<RuleEntry> renamed;
    std::vector<AlertRuleKeyWithVersion> versions;
    for (const AlertingFile& file : files) {
      for (const AlertRuleGroup& group : file.Groups) {
        const Result<std::string> folderUID = FolderOf(file, group);
        if (!folderUID) {
          TRY(utils::PassedOver().Note(folderUID.Err()));  // `ProvisionRules` notes it for the end.
          continue;
        }
        for (const RuleEntry& entry : RulesOf(file, group, *folderUID)) {
          const std::optional<ProvisionedRule> found = TRY(Find(ctx, entry));
          if (found && (found->Rule.Title != entry.Rule.Title || found->Rule.NamespaceUID != *folderUID)) {
            renamed.push_back(entry);
            versions.push_back({found->Rule.GetKey(), found->Rule.Version, found->Rule.ID});
          }
        }
      }
    }
    return services.Rules.WithTemporaryTitles(ctx, versions, [&](const Context& within) -> Result<> {
      for (const RuleEntry& entry : renamed) {
        TRY(Save(within, entry, TRY(Find(within, entry))));
      }
      return saveNext(within);
    });
  }

  Result<> ProvisionContactPoints(const AlertingFile& file) {
    for (const ContactPoint& group : file.ContactPoints) {
      for (const EmbeddedContactPoint& contactPoint : group.ContactPoints) {
        const auto create = [&] {
          return services.ContactPoints.CreateContactPoint(ctx, group.OrgID, contactPoint, ProvenanceFile).Status();
        };
        const auto update = [&] {
          return services.ContactPoints.UpdateContactPoint(ctx, group.OrgID, contactPoint, ProvenanceFile);
        };
        TRY_OR(contactPoints.Apply(ctx, group.OrgID, contactPoint.UID, create, update),
               utils::InEntry(file.Filename, contactPoint.Name, error));
      }
    }
    return {};
  }

  Result<> ProvisionMuteTimes(const AlertingFile& file) {
    for (const auto& [orgID, written] : file.MuteTimes) {
      ngalert::definitions::MuteTimeInterval timing = written;
      timing.Provenance = ProvenanceFile;
      const auto create = [&] { return services.MuteTimings.CreateMuteTiming(ctx, timing, orgID); };
      const auto update = [&]() -> Result<> {
        const bool isThere = TRY(services.MuteTimings.UpdateMuteTiming(ctx, timing, orgID));
        return isThere ? Result<>() : ngalert::provisioning::ObjectNotFoundError;
      };
      TRY_OR(muteTimings.Apply(ctx, orgID, timing.Name, create, update),
             utils::InEntry(file.Filename, timing.Name, error));
    }
    return {};
  }

  Result<> ProvisionTemplates(const AlertingFile& file) {
    for (const auto& [orgID, written] : file.Templates) {
      ngalert::definitions::MessageTemplate tmpl = written;
      tmpl.Provenance = ProvenanceFile;
      TRY_OR(Change([&] { return services.Templates.SetTemplate(ctx, orgID, tmpl).Status(); }),
             utils::InEntry(file.Filename, tmpl.Name, error));
    }
    return {};
  }

  Result<> ProvisionPolicies(const AlertingFile& file) {
    for (const auto& [orgID, tree] : file.Policies) {
      TRY_OR(Change([&] { return services.Policies.UpdatePolicyTree(ctx, orgID, tree, ProvenanceFile); }),
             errors::Format("%s: %w", file.Filename, error));
    }
    return {};
  }

  Result<> ResetPolicies(const AlertingFile& file) {
    for (const int64_t orgID : file.ResetPolicies) {
      TRY_OR(Change([&] { return services.Policies.ResetPolicyTree(ctx, orgID).Status(); }),
             errors::Format("%s: %w", file.Filename, error));
    }
    return {};
  }

  Result<> DeleteContactPoints(const AlertingFile& file) {
    for (const auto& [orgID, uid] : file.DeleteContactPoints) {
      TRY_OR(Change([&] { return services.ContactPoints.DeleteContactPoint(ctx, orgID, uid); }),
             utils::InEntry(file.Filename, uid, error));
    }
    return {};
  }

  Result<> DeleteMuteTimes(const AlertingFile& file) {
    for (const auto& [orgID, name] : file.DeleteMuteTimes) {
      TRY_OR(Change([&] { return services.MuteTimings.DeleteMuteTiming(ctx, name, orgID); }),
             utils::InEntry(file.Filename, name, error));
    }
    return {};
  }

  Result<> DeleteTemplates(const AlertingFile& file) {
    for (const auto& [orgID, name] : file.DeleteTemplates) {
      TRY_OR(Change([&] { return services.Templates.DeleteTemplate(ctx, orgID, name); }),
             utils::InEntry(file.Filename, name, error));
    }
    return {};
  }

  template <class Apply>
  Result<> Change(const Apply& apply) const {
    return utils::ApplyDespiteConflicts(ctx, apply, IsConflict);
  }

  const Context& ctx;
  const Services& services;
  const log::Logger logger = log::New("provisioning.alerting");
  std::vector<AlertingFile> files;
  utils::PassedOver passedOver;
  Upserts contactPoints{[this](int64_t orgID) -> Result<Upserts::IDs> {
    Upserts::IDs uids;
    for (const EmbeddedContactPoint& each : TRY(services.ContactPoints.GetContactPoints(ctx, orgID))) {
      uids.insert(each.UID);
    }
    return uids;
  }};
  Upserts muteTimings{[this](int64_t orgID) -> Result<Upserts::IDs> {
    Upserts::IDs names;
    for (const auto& each : TRY(services.MuteTimings.GetMuteTimings(ctx, orgID))) {
      names.insert(each.Name);
    }
    return names;
  }};
};

}  // namespace

Result<> Provision(const Context& ctx, std::string_view directory, const Services& services) {
  return Provisioner(ctx, services).Apply(directory);
}

}  // namespace lumeris::provisioning::alerting
