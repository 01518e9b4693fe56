#include "base/errors/symbols.h"

#include <dlfcn.h>
#include <dwarf.h>
#include <elfutils/libdwfl.h>
#include <link.h>

#include <algorithm>
#include <string_view>

#include "base/text/format.h"

namespace lumeris::errors {
namespace {

/// The tables are in the program itself or nowhere: no other file is searched, and no server asked.
int FindNoSeparateFile(Dwfl_Module*, void**, const char*, Dwarf_Addr, const char*, const char*, GElf_Word, char**) {
  return -1;
}

constexpr Dwfl_Callbacks Callbacks{.find_debuginfo = FindNoSeparateFile};

/// Reports the program to `session`, and the libraries that came out of its build. Those of the system have no tables.
/// Returns whether a file can't be read.
int Report(dl_phdr_info* object, size_t, void* session) {
  std::string_view file = object->dlpi_name;
  if (file.empty()) {
    // This name still leads to the running program when an upgrade has replaced its file.
    file = "/proc/self/exe";
  }
  const bool hasTables = file.starts_with('/') && !file.starts_with("/usr/") && !file.starts_with("/lib");
  return hasTables &&
         dwfl_report_elf(static_cast<Dwfl*>(session), file.data(), file.data(), -1, object->dlpi_addr, true) == nullptr;
}

std::string FunctionName(const char* symbol) {
  std::string function = Demangle(symbol);
  if ((!function.ends_with(')') && !function.ends_with(") const")) || function.ends_with("operator()")) {
    return function;
  }
  int depth = 0;
  for (size_t at = function.rfind(')'); at != std::string::npos; --at) {
    depth += (function[at] == ')') - (function[at] == '(');
    if (depth == 0) {
      function.resize(at);
      break;
    }
  }
  return function;
}

std::string FromRoot(const char* file) {
  std::string_view path = file != nullptr ? file : "";
  while (path.starts_with("./") || path.starts_with("../") || path.starts_with("build")) {
    path.remove_prefix(std::min(path.find('/'), path.size() - 1) + 1);
  }
  return std::string(path);
}

Dwarf_Word NumberOf(Dwarf_Die& entry, unsigned name) {
  Dwarf_Attribute attribute;
  Dwarf_Word number = 0;
  dwarf_formudata(dwarf_attr(&entry, name, &attribute), &number);
  return number;
}

/// Adds the inlined calls below `parent` that hold the address, innermost first. It searches all the way down, since
/// a lambda is listed inside a function whose code does not contain it.
void FindInlinedCalls(Dwarf_Die& parent, Dwarf_Addr address, std::vector<Dwarf_Die>& calls) {
  Dwarf_Die entry;
  for (int end = dwarf_child(&parent, &entry); end == 0 && calls.empty(); end = dwarf_siblingof(&entry, &entry)) {
    const bool isCall = dwarf_tag(&entry) == DW_TAG_inlined_subroutine;
    if (!isCall || dwarf_haspc(&entry, address) == 1) {
      FindInlinedCalls(entry, address, calls);
      if (isCall) {
        calls.push_back(entry);
      }
    }
  }
}

/// Names the last frame after an inlined function, and adds the frame of its caller.
void StepOut(Dwarf_Die& unit, Dwarf_Die& call, std::vector<Frame>& frames) {
  Dwarf_Attribute attribute;
  const char* symbol = dwarf_formstring(dwarf_attr_integrate(&call, DW_AT_linkage_name, &attribute));
  frames.back().Function = FunctionName(symbol != nullptr ? symbol : dwarf_diename(&call));

  Dwarf_Files* files = nullptr;
  dwarf_getsrcfiles(&unit, &files, nullptr);
  frames.push_back({.File = FromRoot(dwarf_filesrc(files, NumberOf(call, DW_AT_call_file), nullptr, nullptr)),
                    .Line = static_cast<int>(NumberOf(call, DW_AT_call_line)),
                    .Address = frames.back().Address});
}

std::string NameInLibrary(uintptr_t address) {
  Dl_info library;
  if (dladdr(reinterpret_cast<void*>(address), &library) == 0) {
    return {};
  }
  const std::string_view path = library.dli_fname;
  return library.dli_sname != nullptr ? FunctionName(library.dli_sname)
                                      : text::Format("[%s]", path.substr(path.rfind('/') + 1));
}

}  // namespace

Symbols::Symbols() : session(dwfl_begin(&Callbacks)) {
  if (session != nullptr) {
    readable = dl_iterate_phdr(Report, session) == 0;
    dwfl_report_end(session, nullptr, nullptr);
  }
}

Symbols::~Symbols() {
  dwfl_end(session);
}

std::vector<Frame> Symbols::Resolve(uintptr_t call) const {
  std::vector<Frame> frames{{.Address = call}};
  Dwfl_Module* object = session != nullptr ? dwfl_addrmodule(session, call) : nullptr;
  if (object == nullptr) {
    frames.back().Function = NameInLibrary(call);
    return frames;
  }

  Dwarf_Addr bias = 0;
  Dwarf_Die* unit = dwfl_module_addrdie(object, call, &bias);
  if (Dwarf_Line* line = unit != nullptr ? dwarf_getsrc_die(unit, call - bias) : nullptr) {
    frames.back().File = FromRoot(dwarf_linesrc(line, nullptr, nullptr));
    dwarf_lineno(line, &frames.back().Line);
    std::vector<Dwarf_Die> calls;
    FindInlinedCalls(*unit, call - bias, calls);
    for (Dwarf_Die& inlined : calls) {
      StepOut(*unit, inlined, frames);
    }
  }
  // The line tables know local functions only by their unqualified names.
  const char* symbol = dwfl_module_addrname(object, call);
  frames.back().Function = symbol != nullptr ? FunctionName(symbol) : NameInLibrary(call);
  return frames;
}

}  // namespace lumeris::errors
