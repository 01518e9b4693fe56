#include "base/time/zone.h"

#include <cctz/time_zone.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>

#include "base/text/ascii.h"

namespace lumeris {

struct Zone::Rules {
  cctz::time_zone zone;
};

namespace {

constexpr int LongestOffset = 86400;

/// The zones made so far. Never destroyed: times that point at them may be used until the process is gone.
template <class Key>
struct KnownZones {
  std::mutex mutex;
  std::map<Key, const Zone*, std::less<>> zones;

  static KnownZones& Instance() {
    static auto* instance = new KnownZones;
    return *instance;
  }
};

bool IsNameCharacter(char byte) {
  return text::IsAsciiAlphanumeric(byte) || std::string_view("_-+/").contains(byte);
}

/// The path of the zone's file, or nothing. A name cannot leave the database's folder or spell one file in many ways,
/// and the library, which remembers every name that it is asked for, only hears of files that exist.
std::string ZoneFile(std::string_view name) {
  if (!std::all_of(name.begin(), name.end(), IsNameCharacter) || name.starts_with('/') || name.contains("//")) {
    return {};
  }
  const char* folder = std::getenv("TZDIR");
  std::string path = folder != nullptr && *folder == '/' ? folder : "/usr/share/zoneinfo";
  path.append("/").append(name);
  std::FILE* file = std::fopen(path.c_str(), "rb");
  if (file == nullptr) {
    return {};
  }
  std::fclose(file);
  return path;
}

}  // namespace

Zone::Zone(std::string name, Period constant, const Rules* rules)
    : name(std::move(name)), constant(constant), rules(rules) {}

const Zone& Zone::UTC() {
  static const Zone* utc = new Zone("UTC", {0, "UTC"}, nullptr);
  return *utc;
}

const Zone& Zone::Local() {
  static const Zone* local = new Zone("Local", {}, new Rules{cctz::local_time_zone()});
  return *local;
}

const Zone& Zone::Fixed(int offset) {
  if (offset == 0) {
    return UTC();
  }
  offset = std::clamp(offset, -LongestOffset, LongestOffset);
  auto& known = KnownZones<int>::Instance();
  std::scoped_lock lock(known.mutex);
  const Zone*& zone = known.zones[offset];
  if (zone == nullptr) {
    zone = new Zone("", {offset, ""}, nullptr);
  }
  return *zone;
}

Result<const Zone*> Zone::Load(std::string_view name) {
  if (name.empty() || name == "UTC") {
    return &UTC();
  }
  if (name == "Local") {
    return &Local();
  }
  auto& known = KnownZones<std::string>::Instance();
  std::scoped_lock lock(known.mutex);
  if (auto found = known.zones.find(name); found != known.zones.end()) {
    return found->second;
  }
  const std::string path = ZoneFile(name);
  cctz::time_zone loaded;
  if (path.empty() || !cctz::load_time_zone(path, &loaded)) {
    return errors::Format("unknown time zone %s", name);
  }
  const Zone* zone = new Zone(std::string(name), {}, new Rules{loaded});
  known.zones.emplace(name, zone);
  return zone;
}

Zone::Period Zone::At(int64_t unixSeconds) const {
  if (rules == nullptr) {
    return constant;
  }
  const auto found = rules->zone.lookup(cctz::time_point<cctz::seconds>(cctz::seconds(unixSeconds)));
  return {found.offset, found.abbr};
}

int64_t Zone::InstantOf(int64_t wallSeconds) const {
  if (rules == nullptr) {
    return wallSeconds - constant.Offset;
  }
  return rules->zone.lookup(cctz::civil_second(1970, 1, 1) + wallSeconds).pre.time_since_epoch().count();
}

}  // namespace lumeris
