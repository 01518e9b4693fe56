/*
 * Collects the data of a running span and hands it to the batcher once. The optional data is the
 * span's state: setters change it under the mutex while it is there and do nothing after End has
 * taken it out. Limits are applied as things are added, so memory stays bounded however long the
 * span runs.
 */
#include "pkg/infra/tracing/tracingimpl/recording.h"

#include <algorithm>

#include "base/text/utf8.h"
#include "pkg/infra/tracing/tracingimpl/batcher.h"

namespace lumeris::tracing::tracingimpl {

// Two clocks are read: the wall clock for the start that is exported, the monotonic one for
// measuring. Times of events and the duration derive from the latter.
Recording::Recording(SpanContext context, std::string_view name, SpanKind kind, const SpanLimits& limits,
                     Batcher& batcher, const tasks::Clock& clock)
    : limits(limits),
      batcher(batcher),
      clock(clock),
      started(clock.Monotonic()),
      data(SpanData{.Context = std::move(context), .Name = std::string(name), .Kind = kind, .Start = clock.Now()}) {
  // Baggage is not exported, and would only weigh on the queue.
  data->Context.Baggage = nullptr;
}

bool Recording::IsOpen() const {
  // The answer may be outdated once the lock is released, so setters check again for themselves.
  const std::lock_guard lock(mutex);
  return data.has_value();
}

void Recording::SetName(std::string_view name) {
  const std::lock_guard lock(mutex);
  if (data) {
    data->Name = name;
  }
}

void Recording::SetAttribute(std::string_view key, AttributeValue value) {
  Shorten(value);
  const std::lock_guard lock(mutex);
  if (!data) {
    return;
  }
  Set(data->Attributes, key, std::move(value));
  // Checked after setting, so that a known key can still get a new value when the span is full.
  // Removing the last one relies on new keys being put at the end.
  if (data->Attributes.size() > limits.AttributeCount) {
    data->Attributes.pop_back();
    ++data->DroppedAttributes;
  }
}

void Recording::SetStatus(StatusCode code, std::string_view description) {
  const std::lock_guard lock(mutex);
  // Relies on the order Unset, Error, Ok. An equal code passes, so a later error replaces the
  // description of an earlier one.
  if (data && code >= data->Status) {
    data->Status = code;
    data->StatusDescription = code == StatusCode::Error ? description : "";
  }
}

void Recording::AddEvent(std::string_view name, Attributes attributes) {
  // With a limit of 128, 130 attributes keep the first 128 and report 2 as dropped.
  const size_t kept = std::min(attributes.size(), limits.EventAttributeCount);
  const auto surplus = static_cast<uint32_t>(attributes.size() - kept);
  attributes.resize(kept);
  for (Attribute& attribute : attributes) {
    Shorten(attribute.Value);
  }
  const std::lock_guard lock(mutex);
  if (!data) {
    return;
  }
  data->Events.push_back({data->Start + clock.Since(started), std::string(name), std::move(attributes), surplus});
  if (data->Events.size() > limits.EventCount) {
    data->Events.erase(data->Events.begin());
    ++data->DroppedEvents;
  }
}

void Recording::AddLink(const SpanContext& other) {
  const std::lock_guard lock(mutex);
  if (!data) {
    return;
  }
  // Unlike with events, the first links stay and later ones are only counted.
  if (data->Links.size() < limits.LinkCount) {
    data->Links.push_back(other);
  } else {
    ++data->DroppedLinks;
  }
}

void Recording::End() {
  std::unique_lock lock(mutex);
  // Taking the data out under the lock lets just one caller of End have it. The batcher is called
  // after unlocking, so the span's mutex is not held meanwhile.
  std::optional<SpanData> ended = std::exchange(data, std::nullopt);
  lock.unlock();
  if (ended) {
    ended->Elapsed = clock.Since(started);
    batcher.Add(std::move(*ended));
  }
}

void Recording::Shorten(AttributeValue& value) const {
  // The size in bytes is never below the count of characters, so short texts skip the decoding.
  // 3000 characters of two bytes pass this check at a limit of 4096, yet are kept whole.
  if (auto* content = std::get_if<std::string>(&value); content != nullptr && content->size() > limits.ValueLength) {
    content->resize(text::FirstRunes(*content, limits.ValueLength).size());
  }
}

// Zero and the empty text count as not given; with both, the list is empty.
Attributes EventAttributes(std::string_view key, const EventValue& value) {
  Attributes attributes;
  if (!value.Str.empty()) {
    attributes.push_back({std::string(key), value.Str});
  }
  if (value.Num != 0) {
    attributes.push_back({std::string(key), value.Num});
  }
  return attributes;
}

}  // namespace lumeris::tracing::tracingimpl
