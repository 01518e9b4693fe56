#include "plugin-sdk/experimental/storage/har.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/http/proxy/inspect.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/path.h"
#include "plugin-sdk/backend/log/log.h"
#include "plugin-sdk/experimental/storage/har_entry.h"

namespace lumeris::experimental::storage {
namespace {

using json::Value;

std::mutex& MutexOf(const std::string& path) {
  static std::mutex tableMutex;
  static auto* const table = new std::map<std::string, std::mutex>;  // Never destroyed, like the tasks that use it.
  const std::lock_guard lock(tableMutex);
  return (*table)[path];
}

Value EntriesOf(const Value& archive) {
  return archive["log"]["entries"];
}

std::optional<Entry> Rebuilt(const Value& stored) {
  Result<Entry> entry = FromHAREntry(stored);
  if (!entry) {
    backend::Logger().Warn("Failed to create request", "err", entry.Err());
    return std::nullopt;
  }
  return std::move(*entry);
}

class HAR final : public Storage {
 public:
  HAR(std::string file, const tasks::Clock& clock, UUIDFunc newUUID)
      : file(std::move(file)), clock(clock), newUUID(std::move(newUUID)), mutex(MutexOf(this->file)) {}

  Result<> Add(http::Request& request, http::Response& response) override {
    // Bodies may be slow to come, so they are read before the lock is taken.
    Value entry = TRY(ToHAREntry(request, response, Now()));
    const std::unique_lock lock = Lock();
    const Value archive = Load();
    entry.Set("comment", newUUID());
    EntriesOf(archive).Append(std::move(entry));
    return Save(archive);
  }

  bool Delete(http::Request& request) override {
    TRY_OR(http::PeekBody(request), false);
    const std::unique_lock lock = Lock();
    const Value archive = Read();
    Value entries = EntriesOf(archive);
    const auto found = std::ranges::find_if(entries.Items(), [&](const Value& stored) {
      std::optional<Entry> entry = Rebuilt(stored);
      return entry && entry->Match(request);
    });
    if (found == entries.Items().end()) {
      return false;
    }
    entries.EraseAt(static_cast<size_t>(found - entries.Items().begin()));
    const Result<> saved = Save(archive);
    if (!saved) {
      backend::Logger().Error(text::Format("Failed to delete entry: %s", saved.Err()));
    }
    return saved.Ok();
  }

  std::vector<Entry> Entries() override {
    const Value stored = LoadEntries();
    std::vector<Entry> entries;
    for (const Value& item : stored.Items()) {
      if (std::optional<Entry> entry = Rebuilt(item)) {
        entries.push_back(std::move(*entry));
      }
    }
    return entries;
  }

  std::optional<http::Response> Match(http::Request& request) override {
    for (Entry& entry : Entries()) {
      if (entry.Match(request)) {
        return std::move(entry.Response);
      }
    }
    return std::nullopt;
  }

 private:
  std::unique_lock<std::mutex> Lock() const {
    tasks::AboutToWait();
    return std::unique_lock(mutex);
  }

  std::string Now() const { return clock.Now().Format(layouts::RFC3339); }

  Value LoadEntries() const {
    const std::unique_lock lock = Lock();
    return EntriesOf(Read());
  }

  /// Null when the file is missing or damaged.
  Value Read() const { return json::Unmarshal<Value>(os::ReadFile(file).Or("")).Or({}); }

  /// An archive that can be added to.
  Value Load() const {
    const Value archive = Read();
    if (!archive["log"].IsObject()) {
      return NewArchive();
    }
    if (!EntriesOf(archive).IsArray()) {
      archive.Get("log").Set("entries", Value::Array());
    }
    return archive;
  }

  Value NewArchive() const {
    const Value page = Value::Object({
        {"startedDateTime", Now()},
        {"id", newUUID()},
        {"title", "Zephrin E2E"},
        {"pageTimings", Value::Object()},
    });
    const Value log = Value::Object({
        {"version", "1.2"},
        {"creator", Value::Object({{"name", "zephrin-plugin-sdk"}, {"version", "experimental"}})},
        {"pages", Value::Array({page})},
        {"entries", Value::Array()},
    });
    return Value::Object({{"log", log}});
  }

  Result<> Save(const Value& archive) const {
    const std::string content = TRY(json::Marshal(archive));
    TRY(os::MakeDirectories(path::Dir(file), 0777));
    return os::WriteFile(file, content, 0600);
  }

  const std::string file;
  const tasks::Clock& clock;
  const UUIDFunc newUUID;
  std::mutex& mutex;
};

}  // namespace

std::unique_ptr<Storage> NewHARStorage(std::string path, const tasks::Clock& clock, UUIDFunc newUUID) {
  return std::make_unique<HAR>(std::move(path), clock, std::move(newUUID));
}

}  // namespace lumeris::experimental::storage
