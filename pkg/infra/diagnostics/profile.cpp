/*
 * Writes a profile either as gzipped pprof data or as text. The Encoder goes through the samples
 * once and replaces stacks, functions and strings by numbers, given out at first use. It then
 * writes a table for each kind of number, in an order that lets an earlier table still add to a
 * later one. Both forms look up symbols only here, so a Profile itself holds bare addresses.
 */
#include "pkg/infra/diagnostics/profile.h"

#include <algorithm>
#include <map>

#include "base/errors/stack.h"
#include "base/gzip/gzip.h"
#include "base/os/file.h"
#include "base/protobuf/protobuf.h"
#include "base/tasks/clock.h"
#include "pkg/infra/diagnostics/profile.pb.h"

namespace lumeris::diagnostics {
namespace {

/// Numbers distinct values from `first` on, in the order in which they come.
template <class T>
class Numbering {
 public:
  explicit Numbering(int64_t first) : first(first) {}

  // From 1 on, the values a, b, a get 1, 2, 1. The number less `first` is the position in Values,
  // which is what ties the string table to its references.
  int64_t Of(const T& value) {
    const auto [entry, isNew] = numbers.try_emplace(value, first + std::ssize(values));
    if (isNew) {
      values.push_back(value);
    }
    return entry->second;
  }

  const std::vector<T>& Values() const { return values; }

 private:
  const int64_t first;
  std::map<T, int64_t> numbers;
  std::vector<T> values;
};

/// Each table follows the fields that refer to it, so it is complete when its turn comes.
class Encoder {
 public:
  // Uses up the encoder: the numbers and the output would carry over into a second profile.
  std::string Encode(const Profile& profile) && {
    // The format wants the empty string at 0, which is also what an unset field refers to.
    strings.Of("");
    AddDescription(profile);
    for (const Profile::Sample& sample : profile.Samples) {
      AddSample(sample);
    }
    AddMapping();
    // AddLocation asks for the number of an address that is already listed, so the vector does not
    // grow under this loop. The same holds for the functions below.
    for (const uintptr_t address : locations.Values()) {
      AddLocation(address);
    }
    for (const Function& function : functions.Values()) {
      AddFunction(function);
    }
    // Comes last, because every step above may still add strings.
    out.mutable_string_table()->Add(strings.Values().begin(), strings.Values().end());
    return MUST(protobuf::Marshal(out));
  }

 private:
  static constexpr int OnlyMapping = 1;

  struct Function {
    int64_t name;
    int64_t file;

    auto operator<=>(const Function&) const = default;
  };

  void AddDescription(const Profile& profile) {
    for (const Profile::Quantity& quantity : profile.Quantities) {
      SetQuantity(*out.add_sample_type(), quantity);
    }
    // Takes the present as the end of the profile and counts back to its start: a profile of 10 s
    // encoded at 12:00:10 began at 12:00:00.
    out.set_time_nanos(tasks::Clock::System().Now().UnixNano() - profile.Length.count());
    out.set_duration_nanos(profile.Length.count());
    SetQuantity(*out.mutable_period_type(), profile.PeriodQuantity);
    out.set_period(profile.Period);
    for (const std::string& comment : profile.Comments) {
      out.add_comment(strings.Of(comment));
    }
  }

  void SetQuantity(pprof::ValueType& type, const Profile::Quantity& quantity) {
    type.set_type(strings.Of(quantity.Name));
    type.set_unit(strings.Of(quantity.Unit));
  }

  void AddSample(const Profile::Sample& sample) {
    pprof::Sample& added = *out.add_sample();
    for (const uintptr_t address : sample.Stack) {
      // Only the number goes in here; the address is resolved once in AddLocation, however many
      // samples share it.
      added.add_location_id(locations.Of(address));
    }
    added.mutable_value()->Add(sample.Values.begin(), sample.Values.end());
    if (!sample.Thread.empty()) {
      pprof::Label& label = *added.add_label();
      label.set_key(strings.Of("thread"));
      label.set_str(strings.Of(sample.Thread));
    }
  }

  // One for the whole address space, which tells the viewer that there is nothing left to look up.
  void AddMapping() {
    pprof::Mapping& mapping = *out.add_mapping();
    mapping.set_id(OnlyMapping);
    // The start is left at 0, so this range takes in every address.
    mapping.set_memory_limit(UINT64_MAX);
    // If the path cannot be read, the mapping has an empty file name and the profile is still
    // written.
    mapping.set_filename(strings.Of(os::RealPath("/proc/self/exe").Or("")));
    mapping.set_has_functions(true);
    mapping.set_has_filenames(true);
    mapping.set_has_line_numbers(true);
    mapping.set_has_inline_frames(true);
  }

  // Where calls were inlined, one address yields several lines, innermost first, which is the
  // order that pprof expects.
  void AddLocation(uintptr_t returnAddress) {
    const std::vector<errors::Frame> frames = errors::FramesAt(returnAddress);
    pprof::Location& location = *out.add_location();
    location.set_id(locations.Of(returnAddress));
    location.set_mapping_id(OnlyMapping);
    location.set_address(frames.front().Address);
    for (const errors::Frame& frame : frames) {
      pprof::Line& line = *location.add_line();
      // Name and file together identify a function, so equal names in different files stay apart.
      line.set_function_id(functions.Of({strings.Of(frame.Function), strings.Of(frame.File)}));
      line.set_line(frame.Line);
    }
  }

  void AddFunction(const Function& function) {
    pprof::Function& added = *out.add_function();
    added.set_id(functions.Of(function));
    added.set_name(function.name);
    added.set_filename(function.file);
  }

  pprof::Profile out;
  Numbering<std::string> strings{0};
  // Numbers start at 1 here and for functions, since the format does not allow an id of 0.
  Numbering<uintptr_t> locations{1};
  Numbering<Function> functions{1};
};

}  // namespace

std::string ToPprof(const Profile& profile) {
  return gzip::Compress(Encoder().Encode(profile));
}

// Takes a copy, because it sorts the samples by their last quantity, largest first: for blocking
// that is the delay, for the heap the bytes in use. Equal samples keep their order. Each sample
// needs at least one value.
std::string ToText(Profile profile) {
  std::ranges::stable_sort(profile.Samples, std::greater(), [](const auto& sample) { return sample.Values.back(); });
  std::string out;
  for (const std::string& comment : profile.Comments) {
    out += text::Format("# %s\n", comment);
  }
  for (const Profile::Sample& sample : profile.Samples) {
    out += "\n";
    for (size_t i = 0; i < sample.Values.size(); i++) {
      // Values and quantities are matched by position, so a sample must not have more values than
      // the profile has quantities.
      const Profile::Quantity& quantity = profile.Quantities[i];
      // Gives a line such as "contentions/count: 3, delay/nanoseconds: 1500".
      out += text::Format("%s%s/%s: %d", i > 0 ? ", " : "", quantity.Name, quantity.Unit, sample.Values[i]);
    }
    out += sample.Thread.empty() ? "\n" : text::Format(", thread %s\n", sample.Thread);
    for (const uintptr_t address : sample.Stack) {
      for (const errors::Frame& frame : errors::FramesAt(address)) {
        // A frame without a known file is shown by its function alone.
        out += frame.Function + (frame.File.empty() ? "\n" : text::Format("\n\t%s:%d\n", frame.File, frame.Line));
      }
    }
  }
  return out;
}

}  // namespace lumeris::diagnostics
