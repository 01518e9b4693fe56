#include "base/http/transport.h"

#include "base/http/client/connector.h"
#include "base/http/client/exchange.h"
#include "base/net/errors.h"

namespace lumeris::http {
namespace {

constexpr int64_t DefaultIdlePerHost = 2;

client::Pool::Limits PoolLimits(const TransportOptions& options) {
  return {.PerHost = options.MaxConnsPerHost,
          .Idle = options.MaxIdleConns,
          .IdlePerHost = options.MaxIdleConnsPerHost != 0 ? options.MaxIdleConnsPerHost : DefaultIdlePerHost,
          .IdleTime = options.IdleConnTimeout};
}

/// Whether the request can be sent again, and does no harm if the server has already acted on it.
bool IsRepeatable(const Request& request) {
  const std::string& method = request.Method;
  const bool isSafe = method == "GET" || method == "HEAD" || method == "OPTIONS" || method == "TRACE";
  return (isSafe || request.Header.Has("Idempotency-Key")) && (!request.Body || request.GetBody);
}

class Transport final : public RoundTripper {
 public:
  explicit Transport(TransportOptions settings)
      : options(std::move(settings)),
        connector(options),
        pool(std::make_shared<client::Pool>(PoolLimits(options), *options.Clock)) {}

  Result<Response> RoundTrip(Request request) override {
    const client::Route route = TRY(client::Route::To(request, options.Proxy));
    const client::RequestHead head = TRY(client::RequestHead::Of(request, route, options));
    TRY(request.Context.Check());

    client::Lease lease = TRY(pool->Acquire(request.Context, route.Key()));
    if (lease.Get() != nullptr) {
      // The server may be closing the connection as idle at this very moment.
      Result<Response> response = client::Exchange(lease, request, head, options);
      if (!response.Is(client::ErrNoResponse) || !IsRepeatable(request)) {
        return response;
      }
      lease.Disconnect();
      if (request.Body) {
        request.Body = request.GetBody();
      }
    }
    lease.Attach(TRY(connector.Connect(request.Context, route)));
    return client::Exchange(lease, request, head, options);
  }

 private:
  const TransportOptions options;
  client::Connector connector;
  const std::shared_ptr<client::Pool> pool;
};

}  // namespace

DialFunc DialTCP(net::DialOptions options) {
  return [options](const Context& ctx, std::string_view address) {
    return net::Dial(ctx, net::Network::TCP, address, options);
  };
}

Error TimeoutError::Cause() const {
  return net::ErrTimeout;
}

Sender NewTransport(TransportOptions options) {
  if (options.Clock == nullptr) {
    options.Clock = &tasks::Clock::System();
  }
  return std::make_shared<Transport>(std::move(options));
}

const Sender& DefaultTransport() {
  // Never destroyed: tasks may use it while the process ends.
  static const Sender* const shared = new Sender(NewTransport());
  return *shared;
}

}  // namespace lumeris::http
