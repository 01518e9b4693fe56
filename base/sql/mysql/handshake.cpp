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

void OnProgress(const SSL* connection, int event, int /*outcome*/) {
  if ((event & SSL_CB_HANDSHAKE_START) == 0) {
    return;
  }
  if (HandshakeTakeover* takeover = std::exchange(expected, nullptr)) {
    takeover->TakeOver(const_cast<SSL*>(connection));
  }
}

void OnNewContext(void* context, void*, CRYPTO_EX_DATA*, int, long, void*) {
  if (expected != nullptr) {
    SSL_CTX_set_info_callback(static_cast<SSL_CTX*>(context), OnProgress);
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
    : ctx(ctx), handle(handle), settings(settings), host(std::move(host)), connection(nullptr, SSL_free) {
  static std::once_flag listening;
  std::call_once(listening, [] { SSL_CTX_get_ex_new_index(0, nullptr, OnNewContext, nullptr, nullptr); });

  const my_bool on = 1;
  mysql_options(handle, MYSQL_OPT_SSL_ENFORCE, &on);
  SetLibraryCheck(handle, on);
  tasks::AboutToWait();
  expected = this;
}

HandshakeTakeover::~HandshakeTakeover() {
  expected = nullptr;
}

std::string_view HandshakeTakeover::WhyCertificateIsRefused() const {
  if (!connection || SSL_get_verify_mode(connection.get()) == SSL_VERIFY_NONE) {
    return "";
  }
  const long verdict = SSL_get_verify_result(connection.get());
  return verdict == X509_V_OK ? "" : X509_verify_cert_error_string(verdict);
}

void HandshakeTakeover::TakeOver(SSL* started) {
  SSL_up_ref(started);
  connection.reset(started);

  // The library blocks during the handshake, and only the end of its socket wakes it.
  socket = os::Descriptor(fcntl(mysql_get_socket(handle), F_DUPFD_CLOEXEC, 0));
  onDone = ctx.OnDone([number = socket.Get()] { shutdown(number, SHUT_RDWR); });

  if (settings.ApplyTo(started, host)) {
    SetLibraryCheck(handle, 0);
  } else {
    shutdown(mysql_get_socket(handle), SHUT_RDWR);
  }
}

}  // namespace lumeris::sql::mysql
