#include "pkg/services/provisioning/datasources/links.h"

#include <algorithm>

#include "pkg/services/provisioning/utils/conflicts.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::provisioning::datasources {
namespace {

using correlations::CreateCorrelationCommand;

Result<CreateCorrelationCommand> MakeCreateCorrelationCommand(const json::Value& correlation,
                                                              std::string_view sourceUID, int64_t orgID) {
  const auto textOf = [&](std::string_view key) { return std::string(correlation[key].AsString().value_or("")); };
  if (!correlation["targetUID"].IsString()) {
    return errors::New("correlation missing targetUID");
  }
  return CreateCorrelationCommand{.TargetUID = textOf("targetUID"),
                                  .Label = textOf("label"),
                                  .Description = textOf("description"),
                                  .SourceUID = std::string(sourceUID),
                                  .OrgId = orgID,
                                  .SkipReadOnlyCheck = true};
}

}  // namespace

void Links::AddUID(int64_t orgID, const std::string& uid) {
  formerUIDs.erase({orgID, uid});
}

void Links::RemoveUID(int64_t orgID, const std::string& uid, const std::string& newUID) {
  formerUIDs[{orgID, uid}] = newUID;
}

Result<> Links::Collect(const Configs& file, const UpsertDataSourceFromConfig& entry, const std::string& uid) {
  if (entry.Correlations.empty()) {
    return {};
  }
  // Data sources of several organisations may have one uid, and then they share its correlations.
  auto outgoing = std::ranges::find(ofFile, uid, &Outgoing::SourceUID);
  if (outgoing == ofFile.end()) {
    outgoing = ofFile.insert(outgoing, {.SourceUID = uid, .Name = entry.Name, .Path = file.Path});
  }
  for (const json::Value& correlation : entry.Correlations) {
    Result<CreateCorrelationCommand> command = MakeCreateCorrelationCommand(correlation, uid, entry.OrgID);
    if (!command) {
      logger.Error("failed to parse correlation", "correlation", correlation);
      return command.Err();
    }
    outgoing->Commands.push_back(std::move(*command));
  }
  return {};
}

void Links::EndFile() {
  for (Outgoing& outgoing : std::exchange(ofFile, {})) {
    for (const CreateCorrelationCommand& command : outgoing.Commands) {
      // A target that is gone by now is this file's mistake: only later files' changes are followed.
      formerUIDs.erase({command.OrgId, command.TargetUID});
    }
    bySource[outgoing.SourceUID] = std::move(outgoing);
  }
}

Result<> Links::Apply(const Context& ctx, const std::vector<Configs>& files, utils::PassedOver& passedOver) {
  // Another server may have deleted what a file deletes and makes anew.
  const bool mayComeBack =
      std::ranges::any_of(files, [](const Configs& file) { return !file.DeleteDatasources.empty(); });
  utils::Conflicts conflicts;  // One for all, so that the run waits ten seconds at most.
  for (auto& [uid, outgoing] : bySource) {
    FollowTargets(outgoing.Commands);
    Result<> replaced;
    do {
      replaced = ReplaceCorrelations(ctx, outgoing);
    } while (mayComeBack && replaced.Is(correlations::ErrTargetDataSourceDoesNotExists) && TRY(conflicts.Pause(ctx)));
    // A later file may have deleted the source, or given it another uid. And a server that is making it anew makes its
    // correlations, too.
    if (!replaced && !replaced.Is(correlations::ErrSourceDataSourceDoesNotExists)) {
      TRY(passedOver.Note(utils::InEntry(outgoing.Path, outgoing.Name, replaced.Err())));
    }
  }
  return {};
}

void Links::FollowTargets(std::vector<CreateCorrelationCommand>& commands) const {
  for (CreateCorrelationCommand& command : std::exchange(commands, {})) {
    if (const auto former = formerUIDs.find({command.OrgId, command.TargetUID}); former != formerUIDs.end()) {
      if (former->second.empty()) {
        continue;
      }
      command.TargetUID = former->second;
    }
    commands.push_back(std::move(command));
  }
}

Result<> Links::ReplaceCorrelations(const Context& ctx, const Outgoing& outgoing) const {
  const auto replace = [&](const Context& transaction) -> Result<> {
    // Servers that replace the correlations at the same time take turns, or they would leave each of them twice.
    TRY(services.Store.WithDbSession(transaction, [&](db::DBSession& session) {
      return session.Table("data_source")
          .Cols("id")
          .Where("uid = ?", outgoing.SourceUID)
          .Asc("id")
          .ForUpdate()
          .Find<int64_t>()
          .Status();
    }));
    TRY(services.Correlations.DeleteCorrelationsBySourceUID(transaction, {outgoing.SourceUID}));
    for (const CreateCorrelationCommand& command : outgoing.Commands) {
      TRY(services.Correlations.CreateCorrelation(transaction, command));
    }
    return {};
  };
  TRY_OR(services.Store.InTransaction(ctx, replace), errors::Format("err=%w source=%s", error, outgoing.SourceUID));
  return {};
}

}  // namespace lumeris::provisioning::datasources
