#include "pkg/infra/diagnostics/profile.h"

#include <algorithm>
#include <map>

#include "base/errors/stack.h"
#include "base/gzip/gzip.h"
#include "base/os/file.h"
#include "base/protobuf/writer.h"
#include "base/tasks/clock.h"

namespace lumeris::diagnostics {
namespace {

using protobuf::IfZero;

// The field numbers of profile.proto.
struct ProfileField {
  enum { SampleType = 1, Sample, Mapping, Location, Function, StringTable };
  enum { TimeNanos = 9, DurationNanos, PeriodType, Period, Comment };
};
struct ValueTypeField {
  enum { Type = 1, Unit };
};
struct SampleField {
  enum { LocationID = 1, Value, Label };
};
struct LabelField {
  enum { Key = 1, Text };
};
struct MappingField {
  enum { ID = 1, MemoryLimit = 3, FileName = 5, HasFunctions = 7, HasFileNames, HasLineNumbers, HasInlineFrames };
};
struct LocationField {
  enum { ID = 1, MappingID, Address, Line };
};
struct LineField {
  enum { FunctionID = 1, Line };
};
struct FunctionField {
  enum { ID = 1, Name, FileName = 4 };
};

/// Numbers distinct values from `first` on, in the order in which they come.
template <class T>
class Numbering {
 public:
  explicit Numbering(int64_t first) : first(first) {}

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
  std::string Encode(const Profile& profile) && {
    strings.Of("");
    WriteDescription(profile);
    for (const Profile::Sample& sample : profile.Samples) {
      out.Message(ProfileField::Sample, [&] { WriteSample(sample); });
    }
    out.Message(ProfileField::Mapping, [&] { WriteMapping(); });
    for (const uintptr_t address : locations.Values()) {
      out.Message(ProfileField::Location, [&] { WriteLocation(address); });
    }
    for (const Function& function : functions.Values()) {
      out.Message(ProfileField::Function, [&] { WriteFunction(function); });
    }
    for (const std::string& text : strings.Values()) {
      out.String(ProfileField::StringTable, text, IfZero::Write);
    }
    return std::move(out).Finish();
  }

 private:
  static constexpr int OnlyMapping = 1;

  struct Function {
    int64_t name;
    int64_t file;

    auto operator<=>(const Function&) const = default;
  };

  void WriteDescription(const Profile& profile) {
    for (const Profile::Quantity& quantity : profile.Quantities) {
      out.Message(ProfileField::SampleType, [&] { WriteQuantity(quantity); });
    }
    out.Int(ProfileField::TimeNanos, tasks::Clock::System().Now().UnixNano() - profile.Length.count());
    out.Int(ProfileField::DurationNanos, profile.Length.count());
    out.Message(ProfileField::PeriodType, [&] { WriteQuantity(profile.PeriodQuantity); });
    out.Int(ProfileField::Period, profile.Period);
    for (const std::string& comment : profile.Comments) {
      out.Int(ProfileField::Comment, strings.Of(comment));
    }
  }

  void WriteQuantity(const Profile::Quantity& quantity) {
    out.Int(ValueTypeField::Type, strings.Of(quantity.Name));
    out.Int(ValueTypeField::Unit, strings.Of(quantity.Unit));
  }

  void WriteSample(const Profile::Sample& sample) {
    for (const uintptr_t address : sample.Stack) {
      out.Int(SampleField::LocationID, locations.Of(address));
    }
    for (const int64_t value : sample.Values) {
      out.Int(SampleField::Value, value, IfZero::Write);
    }
    if (!sample.Thread.empty()) {
      out.Message(SampleField::Label, [&] {
        out.Int(LabelField::Key, strings.Of("thread"));
        out.Int(LabelField::Text, strings.Of(sample.Thread));
      });
    }
  }

  // One for the whole address space, which tells the viewer that there is nothing left to look up.
  void WriteMapping() {
    out.Int(MappingField::ID, OnlyMapping);
    out.Uint(MappingField::MemoryLimit, UINT64_MAX);
    out.Int(MappingField::FileName, strings.Of(os::RealPath("/proc/self/exe").Or("")));
    for (const auto promise : {MappingField::HasFunctions, MappingField::HasFileNames, MappingField::HasLineNumbers,
                               MappingField::HasInlineFrames}) {
      out.Bool(promise, true);
    }
  }

  void WriteLocation(uintptr_t returnAddress) {
    const std::vector<errors::Frame> frames = errors::FramesAt(returnAddress);
    out.Int(LocationField::ID, locations.Of(returnAddress));
    out.Int(LocationField::MappingID, OnlyMapping);
    out.Uint(LocationField::Address, frames.front().Address);
    for (const errors::Frame& frame : frames) {
      out.Message(LocationField::Line, [&] {
        out.Int(LineField::FunctionID, functions.Of({strings.Of(frame.Function), strings.Of(frame.File)}));
        out.Int(LineField::Line, frame.Line);
      });
    }
  }

  void WriteFunction(const Function& function) {
    out.Int(FunctionField::ID, functions.Of(function));
    out.Int(FunctionField::Name, function.name);
    out.Int(FunctionField::FileName, function.file);
  }

  protobuf::Writer out;
  Numbering<std::string> strings{0};
  Numbering<uintptr_t> locations{1};
  Numbering<Function> functions{1};
};

}  // namespace

std::string ToPprof(const Profile& profile) {
  return gzip::Compress(Encoder().Encode(profile));
}

std::string ToText(Profile profile) {
  std::ranges::stable_sort(profile.Samples, std::greater(), [](const auto& sample) { return sample.Values.back(); });
  std::string out;
  for (const std::string& comment : profile.Comments) {
    out += text::Format("# %s\n", comment);
  }
  for (const Profile::Sample& sample : profile.Samples) {
    out += "\n";
    for (size_t i = 0; i < sample.Values.size(); i++) {
      const Profile::Quantity& quantity = profile.Quantities[i];
      out += text::Format("%s%s/%s: %d", i > 0 ? ", " : "", quantity.Name, quantity.Unit, sample.Values[i]);
    }
    out += sample.Thread.empty() ? "\n" : text::Format(", thread %s\n", sample.Thread);
    for (const uintptr_t address : sample.Stack) {
      for (const errors::Frame& frame : errors::FramesAt(address)) {
        out += frame.Function + (frame.File.empty() ? "\n" : text::Format("\n\t%s:%d\n", frame.File, frame.Line));
      }
    }
  }
  return out;
}

}  // namespace lumeris::diagnostics
