#include <windows.h>

#include <algorithm>
#include <memory>

#include "base/os/error.h"
#include "base/os/executable.h"
#include "base/os/wide_text.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "launch-service/servicemanager/foreground.h"

namespace lumeris::servicemanager {
namespace {

struct Release {
  void operator()(SC_HANDLE handle) const { CloseServiceHandle(handle); }
};
using Handle = std::unique_ptr<std::remove_pointer_t<SC_HANDLE>, Release>;

constexpr std::wstring_view EventSources = L"SYSTEM\\CurrentControlSet\\Services\\EventLog\\Application\\";

Result<Handle> OpenManager(DWORD access) {
  Handle manager(OpenSCManagerW(nullptr, nullptr, access));
  if (!manager) {
    return os::LastError("OpenSCManager");
  }
  return manager;
}

Result<Handle> OpenInstalled(const Service& service, DWORD access) {
  const Handle manager = TRY(OpenManager(SC_MANAGER_CONNECT));
  Handle opened(OpenServiceW(manager.get(), os::ToWide(service.Name).c_str(), access));
  if (!opened) {
    return os::LastError("OpenService", service.Name);
  }
  return opened;
}

/// Events are shown through the messages of a program that every Windows has.
Result<> AddEventSource(const std::wstring& name) {
  const std::wstring key = std::wstring(EventSources) + name;
  constexpr std::wstring_view Messages = L"%SystemRoot%\\System32\\EventCreate.exe";
  constexpr DWORD Types = EVENTLOG_ERROR_TYPE | EVENTLOG_WARNING_TYPE | EVENTLOG_INFORMATION_TYPE;
  LSTATUS status = RegSetKeyValueW(HKEY_LOCAL_MACHINE, key.c_str(), L"EventMessageFile", REG_EXPAND_SZ, Messages.data(),
                                   (Messages.size() + 1) * sizeof(wchar_t));
  if (status == ERROR_SUCCESS) {
    status = RegSetKeyValueW(HKEY_LOCAL_MACHINE, key.c_str(), L"TypesSupported", REG_DWORD, &Types, sizeof(Types));
  }
  return status == ERROR_SUCCESS ? Result<>() : errors::Of(os::SystemError{"RegSetKeyValue", "", status});
}

Result<> Install(const Service& service) {
  std::string program = TRY(os::ExecutablePath());
  std::ranges::replace(program, '/', '\\');
  const Handle manager = TRY(OpenManager(SC_MANAGER_CREATE_SERVICE));
  const std::wstring name = os::ToWide(service.Name);
  // In quotes, or a space in the path would let the system start another program.
  const Handle created(CreateServiceW(manager.get(), name.c_str(), os::ToWide(service.DisplayName).c_str(),
                                      SERVICE_ALL_ACCESS, SERVICE_WIN32_OWN_PROCESS, SERVICE_DEMAND_START,
                                      SERVICE_ERROR_NORMAL, os::ToWide(text::Concat("\"", program, "\"")).c_str(),
                                      nullptr, nullptr, nullptr, nullptr, nullptr));
  if (!created) {
    return GetLastError() == ERROR_SERVICE_EXISTS ? errors::Format("service %s already exists", service.Name)
                                                  : os::LastError("CreateService", service.Name);
  }
  std::wstring text = os::ToWide(service.Description);
  SERVICE_DESCRIPTIONW description{.lpDescription = text.data()};
  ChangeServiceConfig2W(created.get(), SERVICE_CONFIG_DESCRIPTION, &description);
  const Result<> registered = AddEventSource(name);
  if (!registered) {
    DeleteService(created.get());
  }
  return registered;
}

Result<> Uninstall(const Service& service) {
  const Handle installed = TRY(OpenInstalled(service, DELETE));
  if (DeleteService(installed.get()) == 0) {
    return os::LastError("DeleteService", service.Name);
  }
  RegDeleteKeyW(HKEY_LOCAL_MACHINE, (std::wstring(EventSources) + os::ToWide(service.Name)).c_str());
  return {};
}

Result<> Start(const Service& service) {
  const Handle installed = TRY(OpenInstalled(service, SERVICE_START));
  return StartServiceW(installed.get(), 0, nullptr) != 0 ? Result<>() : os::LastError("StartService", service.Name);
}

Result<> Stop(const Service& service) {
  constexpr Duration Timeout = 30s;
  constexpr Duration Pause = 100ms;
  const Handle installed = TRY(OpenInstalled(service, SERVICE_STOP | SERVICE_QUERY_STATUS));
  SERVICE_STATUS status{};
  if (::ControlService(installed.get(), SERVICE_CONTROL_STOP, &status) == 0) {
    return os::LastError("ControlService", service.Name);
  }
  const CancelScope limited = Context::Background().WithTimeout(Timeout);
  while (status.dwCurrentState != SERVICE_STOPPED) {
    TRY(tasks::Sleep(limited, Pause));
    if (QueryServiceStatus(installed.get(), &status) == 0) {
      return os::LastError("QueryServiceStatus", service.Name);
    }
  }
  return {};
}

/// The one service of this process, for the functions that the system calls.
struct Running {
  void Report(DWORD state, DWORD exitCode = NO_ERROR) const {
    SERVICE_STATUS status{
        .dwServiceType = SERVICE_WIN32_OWN_PROCESS,
        .dwCurrentState = state,
        .dwControlsAccepted = state == SERVICE_RUNNING ? SERVICE_ACCEPT_STOP | SERVICE_ACCEPT_SHUTDOWN : 0UL,
        .dwWin32ExitCode = exitCode};
    SetServiceStatus(Manager, &status);
  }

  const Service* Program = nullptr;
  SERVICE_STATUS_HANDLE Manager = nullptr;
  tasks::Signal MustStop;
};

Running running;

DWORD WINAPI OnControl(DWORD control, DWORD, void*, void*) {
  if (control == SERVICE_CONTROL_STOP || control == SERVICE_CONTROL_SHUTDOWN) {
    running.Report(SERVICE_STOP_PENDING);
    running.MustStop.Set();
  }
  return NO_ERROR;
}

void WINAPI ServiceMain(DWORD, wchar_t**) {
  const Service& service = *running.Program;
  running.Manager = RegisterServiceCtrlHandlerExW(os::ToWide(service.Name).c_str(), OnControl, nullptr);
  running.Report(SERVICE_START_PENDING);
  const Result<linelog::Report> events = OpenEvents(service.Name);
  if (!events || !service.Start(*events)) {
    return running.Report(SERVICE_STOPPED, ERROR_EXCEPTION_IN_SERVICE);
  }
  running.Report(SERVICE_RUNNING);
  running.MustStop.Wait({}).Ignore();
  service.Stop(*events);
  running.Report(SERVICE_STOPPED);
}

}  // namespace

Result<linelog::Report> OpenEvents(std::string_view source) {
  HANDLE log = RegisterEventSourceW(nullptr, os::ToWide(source).c_str());  // Open for as long as the process lives.
  if (log == nullptr) {
    return os::LastError("RegisterEventSource", source);
  }
  return linelog::Report([log](linelog::Level level, std::string_view text) {
    const bool isError = level == linelog::Level::Error;
    const std::wstring wide = os::ToWide(text);
    const wchar_t* texts[] = {wide.c_str()};
    ReportEventW(log, isError ? EVENTLOG_ERROR_TYPE : EVENTLOG_INFORMATION_TYPE, 0, isError ? 3 : 1, nullptr, 1, 0,
                 texts, nullptr);
  });
}

Result<> Control(const Service& service, Verb verb) {
  switch (verb) {
    case Verb::Install:
      return Install(service);
    case Verb::Uninstall:
      return Uninstall(service);
    case Verb::Start:
      return Start(service);
    case Verb::Stop:
      return Stop(service);
    case Verb::Restart:
      TRY(Stop(service));
      return Start(service);
  }
  return {};
}

Result<Status> QueryStatus(const Service& service) {
  const Handle installed = TRY(OpenInstalled(service, SERVICE_QUERY_STATUS));
  SERVICE_STATUS status{};
  if (QueryServiceStatus(installed.get(), &status) == 0) {
    return os::LastError("QueryServiceStatus", service.Name);
  }
  return status.dwCurrentState == SERVICE_RUNNING   ? Status::Running
         : status.dwCurrentState == SERVICE_STOPPED ? Status::Stopped
                                                    : Status::Unknown;
}

Result<> Run(const Service& service) {
  running.Program = &service;
  std::wstring name = os::ToWide(service.Name);
  const SERVICE_TABLE_ENTRYW table[] = {{name.data(), ServiceMain}, {}};
  if (StartServiceCtrlDispatcherW(table) == 0) {
    RunInForeground(service).Ignore();
  }
  return {};
}

}  // namespace lumeris::servicemanager
