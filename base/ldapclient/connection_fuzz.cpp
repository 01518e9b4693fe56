#include "base/ldapclient/connection.h"
#include "base/net/testkit/fake_conn.h"

namespace lumeris::ldapclient {
namespace {

/// A server that has said all it has to say.
class Recording final : public net::testkit::FakeConn {
 public:
  explicit Recording(std::string_view bytes) : rest(bytes) {}

  Result<size_t> Read(const Context& /*ctx*/, std::span<char> buffer) override { return ReadNow(buffer); }
  Result<size_t> ReadNow(std::span<char> buffer) override {
    const size_t count = rest.copy(buffer.data(), buffer.size());
    rest.remove_prefix(count);
    return count;
  }
  /// Any that is valid; nothing is done with it.
  int Descriptor() const override { return 0; }

 private:
  std::string_view rest;
};

void Exercise(std::string_view answers) {
  const Context ctx;
  Connection connection = MUST(Connection::Over(std::make_unique<Recording>(answers), 1h));
  connection.Bind(ctx, "cn=a", "b").Ignore();
  connection.Search(ctx, {.Filter = "(a=b)"}).Ignore();
}

}  // namespace
}  // namespace lumeris::ldapclient

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::ldapclient::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
