#include "base/http/round_tripper.h"

namespace lumeris::http {
namespace {

class FunctionRoundTripper final : public RoundTripper {
 public:
  explicit FunctionRoundTripper(std::function<Result<Response>(Request)> send) : send(std::move(send)) {}

  Result<Response> RoundTrip(Request request) override { return send(std::move(request)); }

 private:
  const std::function<Result<Response>(Request)> send;
};

}  // namespace

Sender RoundTripperFunc(std::function<Result<Response>(Request)> send) {
  return std::make_shared<FunctionRoundTripper>(std::move(send));
}

}  // namespace lumeris::http
