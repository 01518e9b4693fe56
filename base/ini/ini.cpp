/*
 * Keeps sections and keys in memory and reads their values as typed settings. A typed read expands
 * the references in a value, strips blanks and quotes, and parses the rest; if that fails, the
 * fallback is stored in the key and a listener may be told. One mutex per document guards the
 * entries, the values and the listener. The public methods take it and the helpers that touch keys
 * expect it to be held, so a method must not call another locking method while it holds the lock.
 */
#include "base/ini/ini.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"

namespace lumeris::ini {
namespace {

// Stops endless expansion: if `a` holds "%(b)s" and `b` holds "%(b)s", reading `a` would put in
// the same text for ever. After 99 steps the reference stays in the text.
constexpr int MaxReferences = 99;

/// Named entries in the order of their making, at addresses that never change.
template <class Entry>
class Entries {
 public:
  Entry* Find(std::string_view name) const {
    const auto found = byName.find(name);
    return found != byName.end() ? found->second : nullptr;
  }

  template <class Owner>
  Entry& FindOrAdd(std::string_view name, Owner& owner) {
    if (Entry* found = Find(name)) {
      return *found;
    }
    Entry& entry = *ordered.emplace_back(new Entry{owner, std::string(name)});
    // The map's key must view the entry's own name, not the argument, whose text may be gone after
    // the call. Entries live on the heap, so growth of the vector moves neither them nor their
    // names.
    byName.emplace(entry.name, &entry);
    return entry;
  }

  const std::vector<std::unique_ptr<Entry>>& All() const { return ordered; }

 private:
  std::vector<std::unique_ptr<Entry>> ordered;
  std::map<std::string_view, Entry*> byName;
};

}  // namespace

struct KeyData {
  SectionData& section;
  const std::string name;
  std::string value;
  std::string reportedUnreadable;  ///< So that no value is reported twice.
};

struct SectionData {
  DocumentData& document;
  const std::string name;
  Entries<KeyData> keys;
};

struct DocumentData {
  std::mutex mutex;
  Entries<SectionData> sections;
  std::function<void(const Unreadable&)> unreadableListener;
};

namespace {

std::mutex& MutexOf(const KeyData& key) {
  return key.section.document.mutex;
}

/// The key that a reference in the value of `from` means. A key that names itself means the default section's.
const KeyData* Referent(const KeyData& from, std::string_view name) {
  // The key's own section comes first. The default section is there from the document's
  // construction on, so the second pointer is not null.
  for (const SectionData* section : {&from.section, from.section.document.sections.Find(DefaultSection)}) {
    if (const KeyData* key = section->keys.Find(name); key != nullptr && key != &from) {
      return key;
    }
  }
  return nullptr;
}

// Replaces each "%(name)s" by the value of that key. With `root` set to "/srv", "%(root)s/log"
// becomes "/srv/log". References inside inserted text are looked up from the section of `key`, not
// from the one they came from. The caller must hold the lock.
std::string Resolved(const KeyData& key) {
  std::string value = key.value;
  int followed = 0;
  for (size_t start = value.find("%("); start != std::string::npos && followed < MaxReferences;
       start = value.find("%(", start)) {
    // Stopping at an opening bracket too lets a broken start pass: in "%(a%(b)s" the first "%(" is
    // skipped and the second is still resolved.
    const size_t close = value.find_first_of("()", start + 2);
    const KeyData* referent = nullptr;
    if (close != std::string::npos && value.compare(close, 2, ")s") == 0) {
      referent = Referent(key, std::string_view(value).substr(start + 2, close - start - 2));
    }
    if (referent == nullptr) {
      // An unknown or unfinished reference stays in the text as it is, and the search goes on
      // behind its "%(".
      start += 2;
      continue;
    }
    // What was put in is searched next: it may hold references of its own.
    value.replace(start, close + 2 - start, referent->value);
    ++followed;
  }
  return value;
}

std::optional<bool> ReadBool(std::string_view text) {
  for (const std::string_view word : {"y", "yes", "YES", "Yes", "on", "ON", "On"}) {
    if (text == word) {
      return true;
    }
  }
  for (const std::string_view word : {"n", "no", "NO", "No", "off", "OFF", "Off"}) {
    if (text == word) {
      return false;
    }
  }
  return text::ParseBool(text).OrNothing();
}

std::optional<int64_t> ReadInt(std::string_view text) {
  return text::ParseInt(text, text::BaseFromPrefix).OrNothing();
}

// Empty text counts as unreadable, so that callers use their fallback.
std::optional<std::string> ReadWord(std::string_view text) {
  return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

/// Ends the lock, so that the listener may use the document.
void NotifyListener(KeyData& key, std::unique_lock<std::mutex> lock, const std::string& value, std::string inForce) {
  // The copy is needed because the listener may be replaced as soon as the lock is released.
  const auto listener = key.section.document.unreadableListener;
  if (!listener || BareWord(value).empty() || value == key.reportedUnreadable) {
    return;
  }
  // Set before the unlock, so that another thread reading the same value does not report it again.
  key.reportedUnreadable = value;
  lock.unlock();
  listener({key.section.name, key.name, value, std::move(inForce)});
}

/// Reading and storing are one step, so that a value set meanwhile is never overwritten by a fallback.
template <class T, class Read>
T ReadOrStore(KeyData& key, T fallback, Read read) {
  std::unique_lock lock(MutexOf(key));
  const std::string written = Resolved(key);
  const std::string_view word = BareWord(written);
  if (std::optional<T> value = read(word)) {
    // A stored ` "yes" ` becomes plain `yes`. When there was nothing to strip, the stored text is
    // left alone and keeps its references.
    if (word != written) {
      key.value = word;
    }
    return *std::move(value);
  }
  // Later reads find the fallback as if it had been set. The text before it goes to the listener,
  // unless it is blank or was the last one reported.
  key.value = text::ToString(fallback);
  NotifyListener(key, std::move(lock), written, text::ToString(fallback));
  return fallback;
}

}  // namespace

std::string_view BareWord(std::string_view text) {
  text = text::TrimSpace(text);
  // One pair of equal quotes is removed. The size test keeps a lone quote from counting as both
  // ends of a pair.
  const bool isQuoted =
      text.size() >= 2 && text.front() == text.back() && (text.front() == '"' || text.front() == '\'');
  return isQuoted ? text::TrimSpace(text.substr(1, text.size() - 2)) : text;
}

const std::string& Key::Name() const {
  return data->name;
}

std::string Key::Value() const {
  std::scoped_lock lock(MutexOf(*data));
  return data->value;
}

void Key::SetValue(std::string_view value) const {
  std::scoped_lock lock(MutexOf(*data));
  data->value = value;
}

std::string Key::String() const {
  std::scoped_lock lock(MutexOf(*data));
  return Resolved(*data);
}

std::string Key::MustString(std::string_view fallback) const {
  std::scoped_lock lock(MutexOf(*data));
  const std::string value = Resolved(*data);
  // Only an empty result takes the fallback. Quotes and blanks are kept here, unlike in the typed
  // reads.
  return value.empty() ? data->value = fallback : value;
}

std::optional<bool> Key::Bool() const {
  // Stores nothing and reports nothing: text that can't be read gives an empty result.
  return ReadBool(BareWord(String()));
}

bool Key::MustBool(bool fallback) const {
  return ReadOrStore(*data, fallback, ReadBool);
}

int64_t Key::MustInt(int64_t fallback) const {
  return ReadOrStore(*data, fallback, ReadInt);
}

uint64_t Key::MustUint64(uint64_t fallback) const {
  return ReadOrStore(*data, fallback,
                     [](std::string_view text) { return text::ParseUint(text, text::BaseFromPrefix).OrNothing(); });
}

double Key::MustFloat64(double fallback) const {
  return ReadOrStore(*data, fallback, [](std::string_view text) { return text::ParseFloat(text).OrNothing(); });
}

Duration Key::MustDuration(Duration fallback) const {
  return ReadOrStore(*data, fallback, [](std::string_view text) { return ParsePlainDuration(text).OrNothing(); });
}

std::string Key::In(std::string_view fallback, std::initializer_list<std::string_view> candidates) const {
  return ReadOrStore(*data, std::string(fallback), [&](std::string_view text) {
    // The fallback is not checked against the candidates; it is stored and returned even if it is
    // none of them.
    return std::ranges::find(candidates, text) != candidates.end() ? ReadWord(text) : std::nullopt;
  });
}

std::string Key::MustWord(std::string_view fallback) const {
  return ReadOrStore(*data, std::string(fallback), ReadWord);
}

// Without a fallback the stored text stays as it was, and the listener is told that 0 is in force.
int64_t Key::MustInt() const {
  if (const std::optional<int64_t> value = ReadInt(BareWord(String()))) {
    return *value;
  }
  ReportUnreadable("0");
  return 0;
}

void Key::ReportUnreadable(std::string_view inForce) const {
  std::unique_lock lock(MutexOf(*data));
  NotifyListener(*data, std::move(lock), Resolved(*data), std::string(inForce));
}

Error Key::WrapError(const Error& cause) const {
  return errors::Format("[%s] %s: %w", data->section.name, data->name, cause);
}

const std::string& Section::Name() const {
  return data->name;
}

Key Section::Key(std::string_view name) const {
  std::scoped_lock lock(data->document.mutex);
  // Asking for an unknown key creates it with an empty value, so it shows up in later listings;
  // FindKey does not do this.
  return ini::Key(data->keys.FindOrAdd(name, *data));
}

std::optional<Key> Section::FindKey(std::string_view name) const {
  std::scoped_lock lock(data->document.mutex);
  KeyData* key = data->keys.Find(name);
  return key != nullptr ? std::optional(ini::Key(*key)) : std::nullopt;
}

std::vector<Key> Section::Keys() const {
  std::scoped_lock lock(data->document.mutex);
  std::vector<ini::Key> keys;
  for (const auto& key : data->keys.All()) {
    keys.push_back(ini::Key(*key));
  }
  return keys;
}

Document::Document() : data(std::make_shared<DocumentData>()) {
  // Made first, so it also comes first among the listed sections.
  data->sections.FindOrAdd(DefaultSection, *data);
}

Section Document::Section(std::string_view name) const {
  std::scoped_lock lock(data->mutex);
  return ini::Section(data->sections.FindOrAdd(name.empty() ? DefaultSection : name, *data));
}

Result<Section> Document::GetSection(std::string_view name) const {
  // This check takes and releases the lock by itself before Section takes it again. Entries offers
  // no removal, so a section found here is still there then.
  if (!HasSection(name)) {
    return errors::Format("section %q does not exist", name);
  }
  return Section(name);
}

bool Document::HasSection(std::string_view name) const {
  std::scoped_lock lock(data->mutex);
  return name.empty() || data->sections.Find(name) != nullptr;
}

std::vector<Section> Document::Sections() const {
  std::scoped_lock lock(data->mutex);
  std::vector<ini::Section> sections;
  for (const auto& section : data->sections.All()) {
    sections.push_back(ini::Section(*section));
  }
  return sections;
}

void Document::OnUnreadable(std::function<void(const Unreadable&)> listener) const {
  std::scoped_lock lock(data->mutex);
  data->unreadableListener = std::move(listener);
}

}  // namespace lumeris::ini
