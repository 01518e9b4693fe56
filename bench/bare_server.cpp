// The least that a program with TLS can be: a client's context, a listening socket, and one fixed answer after another.
// Usage: bare_server PORT

#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <string_view>

int main(int /*argc*/, char** argv) {
  SSL_CTX* context = SSL_CTX_new(TLS_client_method());
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  const int on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(static_cast<uint16_t>(std::atoi(argv[1])))};
  if (context == nullptr || bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) < 0 ||
      listen(listener, SOMAXCONN) < 0) {
    return 1;
  }
  constexpr std::string_view Answer = "HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n";
  std::array<char, 4096> request;
  for (int client = 0; (client = accept(listener, nullptr, nullptr)) >= 0; close(client)) {
    if (read(client, request.data(), request.size()) > 0 && write(client, Answer.data(), Answer.size()) < 0) {
      return 1;
    }
  }
  return 0;
}
