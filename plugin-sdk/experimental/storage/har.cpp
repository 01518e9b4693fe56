#include "plugin-sdk/experimental/storage/har.h"

#include <map>
#include <mutex>

#include "base/crypto/random.h"
#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/path.h"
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

class HAR final : public Storage {
 public:
  HAR(std::string file, const tasks::Clock& clock) : file(std::move(file)), clock(clock), mutex(MutexOf(this->file)) {}

  Result<> Add(http::Request& request, http::Response& response) override {
    Value entry = TRY(ToHAREntry(request, response, Now(), crypto::NewUuid()));
    const std::unique_lock lock = Lock();
    const Value archive = Load();
    EntriesOf(archive).Append(std::move(entry));
    return Save(archive);
  }

  std::optional<http::Response> Match(http::Request& request) override {
    const Value entries = LoadEntries();
    for (const Value& stored : entries.Items()) {
      Result<Entry> entry = FromHAREntry(stored);
      if (!entry) {
        logging::Default().Warn("Failed to create request", "err", entry.Err());
      } else if (entry->Match(request)) {
        return std::move(entry->Response);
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
    return EntriesOf(Load());
  }

  Value Load() const {
    const Value archive = json::Unmarshal<Value>(os::ReadFile(file).Or("")).Or({});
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
        {"id", crypto::NewUuid()},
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
  std::mutex& mutex;
};

}  // namespace

std::unique_ptr<Storage> NewHARStorage(std::string path, const tasks::Clock& clock) {
  return std::make_unique<HAR>(std::move(path), clock);
}

}  // namespace lumeris::experimental::storage
