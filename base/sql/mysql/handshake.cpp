#include "base/sql/mysql/handshake.h"

#include <fcntl.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <mutex>
#include <utility>

#include "base/tasks/wait.h"

namespace lumeris::sql::mysql {
namespace {

thread_local HandshakeTakeover* expected = nullptr;

void OnNewConnection(void* connection, void*, CRYPTO_EX_DATA*, int, long, void*) {
  if (HandshakeTakeover* takeover = std::exchange(expected, nullptr)) {
    takeover->TakeOver(static_cast<SSL*>(connection));
  }
}

void SetLibraryCheck(MYSQL* handle, my_bool on) {
  // Besides the name check, this option makes the library refuse a server that offers no TLS.
  mysql_options(handle, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &on);
  // Without a folder of authorities, the library reads the system's whole file of them for each connection. With one,
  // it checks the certificate whatever the option above says.
  mysql_options(handle, MYSQL_OPT_SSL_CAPATH, on != 0 ? X509_get_default_cert_dir() : nullptr);
}

}  // namespace

HandshakeTakeover::HandshakeTakeover(const Context& ctx, MYSQL* handle, const net::TLSContext& settings,
                                     std::string host)
    : ctx(ctx), handle(handle), settings(settings), host(std::move(host)) {
  static std::once_flag listening;
  std::call_once(listening, [] { SSL_get_ex_new_index(0, nullptr, OnNewConnection, nullptr, nullptr); });

  const my_bool on = 1;
  mysql_options(handle, MYSQL_OPT_SSL_ENFORCE, &on);
  SetLibraryCheck(handle, on);
  tasks::AboutToWait();
  expected = this;
}

HandshakeTakeover::~HandshakeTakeover() {
  expected = nullptr;
}

void HandshakeTakeover::TakeOver(SSL* connection) {
  // The library blocks during the handshake, and only the end of its socket wakes it.
  socket = os::Descriptor(fcntl(mysql_get_socket(handle), F_DUPFD_CLOEXEC, 0));
  onDone = ctx.OnDone([number = socket.Get()] { shutdown(number, SHUT_RDWR); });

  if (settings.ApplyTo(connection, host)) {
    SetLibraryCheck(handle, 0);
  } else {
    shutdown(mysql_get_socket(handle), SHUT_RDWR);
  }
}

}  // namespace lumeris::sql::mysql
