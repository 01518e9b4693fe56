/*
 * Adds up how often the files of all readers in an organisation claim each uid and title, warns of
 * those claimed more than once, and restricts the readers involved. Validate works on what the
 * readers recorded in their last complete walks, so it reads no files itself. A reader that is in
 * no duplicate any more is freed by the same call.
 */
#include "pkg/services/provisioning/dashboards/duplicates.h"

#include "base/text/strings.h"

namespace lumeris::provisioning::dashboards {
namespace {

// Adds one reader's counts to those of the readers before it. If two readers claim a uid once
// each, the sum is 2 and both are involved. If one claims it twice, the sum is 2 as well, with
// that reader alone.
template <class Key>
void Count(const std::map<Key, int64_t>& usage, const std::string& reader, std::map<Key, Duplicate>& entries) {
  for (const auto& [key, count] : usage) {
    Duplicate& entry = entries[key];
    entry.Sum += count;
    entry.InvolvedReaders.insert(reader);
  }
}

template <class Key>
void AddInvolvedReaders(const std::map<Key, Duplicate>& entries, std::set<std::string>& involved) {
  for (const auto& [key, entry] : entries) {
    if (entry.Sum > 1) {
      involved.insert(entry.InvolvedReaders.begin(), entry.InvolvedReaders.end());
    }
  }
}

}  // namespace

void DuplicateValidator::Validate() const {
  std::set<std::string> restricted;
  for (const auto& [orgID, entries] : GetDuplicates()) {
    LogWarnings(orgID, entries);
    // Collected for each organisation, so a provider gets one warning there, however many
    // duplicates it has.
    std::set<std::string> involved;
    AddInvolvedReaders(entries.UIDs, involved);
    AddInvolvedReaders(entries.Titles, involved);
    for (const std::string& provider : involved) {
      logger.Warn("dashboards provisioning provider has no database write permissions because of duplicates",
                  "provider", provider, "orgId", orgID);
    }
    restricted.merge(involved);
  }
  // Set once for each reader: if it were freed first, and then restricted, a walk could save what it must not.
  for (const std::unique_ptr<FileReader>& reader : readers) {
    reader->RestrictWrites(restricted.contains(reader->Cfg.Name));
  }
}

std::map<int64_t, DuplicateEntries> DuplicateValidator::GetDuplicates() const {
  std::map<int64_t, DuplicateEntries> duplicates;
  for (const std::unique_ptr<FileReader>& reader : readers) {
    // Holding the pointer keeps these counts alive and unchanged if a walk puts new ones in place
    // meanwhile.
    const std::shared_ptr<const UsageTracker> seen = reader->GetUsageTracker();
    DuplicateEntries& entries = duplicates[reader->Cfg.OrgID];
    Count(seen->UIDUsage, reader->Cfg.Name, entries.UIDs);
    Count(seen->TitleUsage, reader->Cfg.Name, entries.Titles);
  }
  return duplicates;
}

void DuplicateValidator::LogWarnings(int64_t orgID, const DuplicateEntries& entries) const {
  for (const auto& [uid, entry] : entries.UIDs) {
    if (entry.Sum > 1) {
      logger.Warn("the same UID is used more than once", "orgId", orgID, "uid", uid, "times", entry.Sum, "providers",
                  text::Join(entry.InvolvedReaders, ", "));
    }
  }
  // Titles that differ only in ways that saving ignores share an entry, which is logged as the
  // first reader wrote it.
  for (const auto& [identity, entry] : entries.Titles) {
    if (entry.Sum > 1) {
      logger.Warn("dashboard title is not unique in folder", "orgId", orgID, "title", identity.Title, "folderID",
                  identity.FolderID, "times", entry.Sum, "providers", text::Join(entry.InvolvedReaders, ", "));
    }
  }
}

}  // namespace lumeris::provisioning::dashboards
