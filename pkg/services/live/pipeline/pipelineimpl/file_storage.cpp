/*
 * Keeps the channel rules and the write configurations of all organisations in two JSON files.
 * Nothing is cached: each operation takes the one mutex, reads the whole file and picks the
 * records of its organisation. A change is made to the list in memory, checked, and written back
 * as a whole file, with the records of other organisations carried along. Records get their owner
 * on the way into the list and lose it again on the way out, where the caller's organisation is
 * filled in.
 */
#include "pkg/services/live/pipeline/pipelineimpl/file_storage.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/os/staged_file.h"
#include "base/text/strings.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/util/shortid.h"

namespace lumeris::pipeline {
namespace {

/// To whom a record in a file belongs. It is left out for the first organisation.
struct Owner {
  // Zero stands for organisation 1 and is left out of the JSON.
  int64_t OwnerId = 0;
};
DESCRIBE(Owner, FIELD(OwnerId, .json = "orgId,omitempty"));

// Both parts are embedded, so the owner stands beside the members of the rule in one JSON object.
struct StoredRule : Owner, ChannelRule {};
DESCRIBE(StoredRule, EMBEDDED(Owner), EMBEDDED(ChannelRule));

struct StoredConfig : Owner, WriteConfig {};
DESCRIBE(StoredConfig, EMBEDDED(Owner), EMBEDDED(WriteConfig));

struct ChannelRules {
  std::vector<StoredRule> Rules;
};
DESCRIBE(ChannelRules, FIELD(Rules, .json = "rules"));

struct WriteConfigs {
  std::vector<StoredConfig> Configs;
};
DESCRIBE(WriteConfigs, FIELD(Configs, .json = "writeConfigs"));

// A missing file is an error and not an empty list, so it must exist before the first call, even
// before one that creates a rule.
Result<std::vector<StoredRule>> ReadRules(std::string_view path) {
  const std::string text = TRY_OR(
      os::ReadFile(path), errors::Format("can't read channel rules: can't read pipeline rules: %s: %w", path, error));
  auto file =
      TRY_OR(json::Unmarshal<ChannelRules>(text),
             errors::Format("can't read channel rules: can't unmarshal live-channel-rules.json data: %w", error));
  return std::move(file.Rules);
}

Result<std::vector<StoredConfig>> ReadConfigs(std::string_view path) {
  const std::string text =
      TRY_OR(os::ReadFile(path), errors::Format("can't read write configs: can't read %s file: %w", path, error));
  auto file = TRY_OR(json::Unmarshal<WriteConfigs>(text),
                     errors::Format("can't read write configs: can't unmarshal %s data: %w", path, error));
  return std::move(file.Configs);
}

template <class Record>
bool IsOf(const Record& record, int64_t orgID) {
  // Organisation 1 owns the records marked 0 as well as those marked 1; organisation 2 owns only
  // those marked 2.
  return record.OwnerId == orgID || (record.OwnerId == 0 && orgID == 1);
}

/// The first record of the organisation that has the key.
template <class Stored, class Record>
auto Find(std::vector<Stored>& all, int64_t orgID, std::string Record::* key, std::string_view value) {
  return std::ranges::find_if(all, [&](const Stored& record) { return IsOf(record, orgID) && record.*key == value; });
}

template <class Record, class Stored>
std::vector<Record> ListOf(const std::vector<Stored>& all, int64_t orgID) {
  std::vector<Record> records;
  for (const Stored& stored : all) {
    if (IsOf(stored, orgID)) {
      // Copies only the part that is a Record and drops the owner. The organisation is then set
      // from the argument, as the owner in the file may be 0.
      records.push_back(stored);
      records.back().OrgId = orgID;
    }
  }
  return records;
}

/// In place of the record at `place`, or at the end.
template <class Stored, class Record>
void Store(std::vector<Stored>& all, typename std::vector<Stored>::iterator place, const Record& record) {
  // Adding an element may move the others, so `place` is taken anew from emplace. A replaced
  // record keeps its position in the file.
  if (place == all.end()) {
    place = all.emplace(place);
  }
  *place = Stored{{.OwnerId = record.OrgId == 1 ? 0 : record.OrgId}, record};
}

/// Each conversion would fail. Only new rules are refused for it: one that is in the file already must not hold up the
/// others of its organisation.
Result<> CheckFieldsHaveTypes(const ConverterConfig& converter) {
  // Settings that are missing altogether pass here, and the trial build in Check finds them.
  if (converter.Type == "jsonExact" && converter.ExactJsonConverterConfig) {
    for (const Field& field : converter.ExactJsonConverterConfig->Fields.value_or(std::vector<Field>())) {
      if (!field.Type.Valid()) {
        return errors::Format("field %q has no type", field.Name);
      }
    }
  }
  return {};
}

/// Whether the rule is valid and can be built. The write configurations that it names may come later, so its outputs
/// get an endpoint that keeps them silent, and open nothing.
Result<> Check(const ChannelRule& rule, const RuleServices& services) {
  // The cheap checks come first, then a trial build whose rules are thrown away, with frames of
  // its own so that it leaves none in the real storage. The endpoint is empty but present, since
  // an absent one would mean an unknown uid.
  TRY(rule.Valid());
  TRY(CheckFieldsHaveTypes(rule.Settings.Converter.value_or(ConverterConfig())));
  FrameStorage frames;
  const auto findEndpoint = [](std::string_view) -> Result<std::optional<Endpoint>> { return Endpoint(); };
  return BuildLiveRules(services, frames, rule.OrgId, std::span(&rule, 1), findEndpoint).Status();
}

/// Writes nothing that can't be read again: the next start would fail.
template <class File>
Result<> Write(std::string_view path, const File& file, std::string_view whatFile, std::string_view what) {
  // The text is parsed again before any file is touched. It then goes into a staged file that
  // takes the place of the old one only on Publish, so an error before that leaves the old file as
  // it was. The permissions let only the file's owner read and write it.
  const std::string text = TRY(json::Marshal(file, {.Indent = true})) + "\n";
  TRY_OR(json::Unmarshal<File>(text), errors::Format("can't save %s to file: %w", what, error));
  os::StagedFile staged = TRY_OR(os::StagedFile::Create(path, {.Permissions = 0600}),
                                 errors::Format("can't open channel %s file: %w", whatFile, error));
  TRY_OR(staged.Fill(text), errors::Format("can't save %s to file: %w", what, error));
  TRY_OR(staged.Publish(), errors::Format("can't save %s to file: %w", what, error));
  return {};
}

Result<> WriteRules(std::string_view path, int64_t orgID, std::vector<StoredRule> rules) {
  // Checks the rules of this organisation together, as they will be after the change. Deleting
  // comes through here as well. The check works on copies and has to come before the list is moved
  // away.
  TRY(CheckRulesValid(orgID, ListOf<ChannelRule>(rules, orgID)));
  return Write(path, ChannelRules{std::move(rules)}, "rule", "rules");
}

Result<> WriteAll(std::string_view path, std::vector<StoredConfig> configs) {
  return Write(path, WriteConfigs{std::move(configs)}, "write configs", "write configs");
}

}  // namespace

FileStorage::FileStorage(std::string_view dataPath, const RuleServices& services, secrets::Service& secrets)
    : rulesPath(text::Concat(dataPath, "/pipeline/live-channel-rules.json")),
      configsPath(text::Concat(dataPath, "/pipeline/write-configs.json")),
      services(services),
      secrets(secrets) {}

Result<std::vector<ChannelRule>> FileStorage::ListChannelRules(const Context& ctx, int64_t orgID) {
  const auto lock = TRY(mutex.Lock(ctx));
  return ListOf<ChannelRule>(TRY(ReadRules(rulesPath)), orgID);
}

Result<ChannelRule> FileStorage::CreateChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleCreateCmd& cmd) {
  // Creating and updating differ only in what Put does with a pattern that exists. Updating one
  // that doesn't exist adds it.
  return Put(ctx, {.OrgId = orgID, .Pattern = cmd.Pattern, .Settings = cmd.Settings}, Existing::Refused);
}

Result<ChannelRule> FileStorage::UpdateChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleUpdateCmd& cmd) {
  return Put(ctx, {.OrgId = orgID, .Pattern = cmd.Pattern, .Settings = cmd.Settings}, Existing::Replaced);
}

Result<ChannelRule> FileStorage::Put(const Context& ctx, ChannelRule rule, Existing existing) {
  // Held from reading to writing, as two changes at once would otherwise start from the same list
  // and the later one would undo the earlier.
  const auto lock = TRY(mutex.Lock(ctx));
  std::vector<StoredRule> rules = TRY(ReadRules(rulesPath));
  TRY_OR(Check(rule, services), errors::New(text::Concat("invalid channel rule: ", error.Text())));
  const auto place = Find(rules, rule.OrgId, &ChannelRule::Pattern, rule.Pattern);
  if (place != rules.end() && existing == Existing::Refused) {
    return errors::Format("pattern already exists in org: %s", rule.Pattern);
  }
  Store(rules, place, rule);
  TRY(WriteRules(rulesPath, rule.OrgId, std::move(rules)));
  return rule;
}

Result<> FileStorage::DeleteChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleDeleteCmd& cmd) {
  const auto lock = TRY(mutex.Lock(ctx));
  std::vector<StoredRule> rules = TRY(ReadRules(rulesPath));
  // The pattern is compared as text and must be the same in each character.
  const auto place = Find(rules, orgID, &ChannelRule::Pattern, cmd.Pattern);
  if (place == rules.end()) {
    return errors::New("rule not found");
  }
  rules.erase(place);
  return WriteRules(rulesPath, orgID, std::move(rules));
}

Result<std::vector<WriteConfig>> FileStorage::ListWriteConfigs(const Context& ctx, int64_t orgID) {
  const auto lock = TRY(mutex.Lock(ctx));
  return ListOf<WriteConfig>(TRY(ReadConfigs(configsPath)), orgID);
}

Result<std::optional<WriteConfig>> FileStorage::GetWriteConfig(const Context& ctx, int64_t orgID,
                                                               const WriteConfigGetCmd& cmd) {
  // ListWriteConfigs takes the lock and releases it, so the search runs on a copy. An unknown uid
  // gives nothing rather than an error, unlike in DeleteWriteConfig.
  const std::vector<WriteConfig> configs = TRY(ListWriteConfigs(ctx, orgID));
  const auto found = std::ranges::find(configs, cmd.UID, &WriteConfig::UID);
  return found != configs.end() ? std::optional(*found) : std::nullopt;
}

Result<WriteConfig> FileStorage::CreateWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigCreateCmd& cmd) {
  // An empty uid is replaced by a generated one, which the caller learns from the returned
  // configuration.
  return Put(ctx,
             {.OrgId = orgID, .UID = cmd.UID.empty() ? util::GenerateShortUID() : cmd.UID, .Settings = cmd.Settings},
             cmd.SecureSettings, Existing::Refused);
}

Result<WriteConfig> FileStorage::UpdateWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigUpdateCmd& cmd) {
  return Put(ctx, {.OrgId = orgID, .UID = cmd.UID, .Settings = cmd.Settings}, cmd.SecureSettings, Existing::Replaced);
}

// The new configuration replaces the stored one entirely: settings that the command leaves out,
// secure ones included, aren't carried over.
Result<WriteConfig> FileStorage::Put(const Context& ctx, WriteConfig config,
                                     std::map<std::string, std::string> secureSettings, Existing existing) {
  const auto lock = TRY(mutex.Lock(ctx));
  std::vector<StoredConfig> configs = TRY(ReadConfigs(configsPath));
  // Comes before the encryption, so what it changes in `secureSettings` is encrypted too. That is
  // why the map is taken by value.
  HidePassword(config.Settings, secureSettings);
  config.SecureSettings = TRY_OR(secrets.EncryptJsonData(ctx, secureSettings, secrets::RootScope),
                                 errors::Format("error encrypting data: %w", error));
  // Checked only now, when the configuration is complete with its encrypted settings.
  TRY_OR(config.Valid(), errors::New(text::Concat("invalid write config: ", error.Text())));
  const auto place = Find(configs, config.OrgId, &WriteConfig::UID, config.UID);
  if (place != configs.end() && existing == Existing::Refused) {
    return errors::Format("backend already exists in org: %s", config.UID);
  }
  Store(configs, place, config);
  TRY(WriteAll(configsPath, std::move(configs)));
  return config;
}

Result<> FileStorage::DeleteWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigDeleteCmd& cmd) {
  const auto lock = TRY(mutex.Lock(ctx));
  std::vector<StoredConfig> configs = TRY(ReadConfigs(configsPath));
  const auto place = Find(configs, orgID, &WriteConfig::UID, cmd.UID);
  if (place == configs.end()) {
    return errors::New("write config not found");
  }
  configs.erase(place);
  // Rules that name this uid aren't looked at.
  return WriteAll(configsPath, std::move(configs));
}

}  // namespace lumeris::pipeline
