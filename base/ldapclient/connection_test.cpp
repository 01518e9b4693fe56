/*
 * Checks the escaping of filters and names, then drives `Connection` over loopback TCP against two
 * kinds of server. The testkit's slapd shows that binds and searches work and that a refusal
 * leaves the session usable. `Peer` reads one request and replies with chosen bytes or with
 * silence, to show how a session ends for good. Its bytes pass for an answer only with message id
 * 1, that of the first request on a new connection, so each case connects afresh.
 */
#include "base/ldapclient/connection.h"

#include "base/crypto/encoding.h"
#include "base/ldapclient/escape.h"
#include "base/ldapclient/testkit/slapd.h"
#include "base/net/dial.h"
#include "base/net/listener.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::ldapclient {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

const Context ctx;
const std::string Ann = "uid=ann,ou=people,dc=example,dc=org";

// The hour keeps the request timeout out of play unless a test passes its own.
Connection Connect(int port, Duration requestTimeout = 1h) {
  return MUST(
      Connection::Over(MUST(net::Dial(ctx, net::Network::TCP, text::Format("127.0.0.1:%d", port))), requestTimeout));
}

TEST(Escape, LeavesNothingOfMeaning) {
  EXPECT_EQ(EscapeFilter("a*(b)\\=ü\0"s), R"(a\2a\28b\29\5c=\c3\bc\00)");
  // Position counts in a name: `#` is escaped only in front and a space only at the ends, while
  // the inner ones stay.
  EXPECT_EQ(EscapeDN("#a#, b+\"<=>;\\*\0 "s), R"(\#a#\, b\+\"\<\=\>\;\\*\00\ )");
  EXPECT_EQ(EscapeDN(" ü"), R"(\ ü)");
}

TEST(Connection, BindsAndSearches) {
  const std::string large = text::Repeat("x", 300'000);
  testkit::Slapd slapd({.Settings = "sizelimit 3",
                        .LDIF = "dn: cn=large,dc=example,dc=org\nobjectClass: device\ndescription: " + large +
                                "\n\ndn: ou=away,dc=example,dc=org\nobjectClass: referral\nobjectClass: "
                                "extensibleObject\nref: ldap://127.0.0.1:1/dc=example,dc=org\n"});
  Connection connection = Connect(slapd.Port);

  EXPECT_FAILS(connection.Bind(ctx, Ann, "wrong"), R"(LDAP Result Code 49 "Invalid credentials")");
  EXPECT_FAILS(connection.Bind(ctx, Ann, ""), ErrEmptyPassword);
  EXPECT_FAILS(connection.Bind(ctx, Ann + "\0,ou=other"s, "ann-secret"), HasSubstr("NUL"));
  EXPECT_OK(connection.UnauthenticatedBind(ctx, "cn=nobody"));
  EXPECT_OK(connection.Bind(ctx, Ann, "ann-secret"));
  // Of the five binds above, the empty password and the NUL were refused before sending, so three
  // arrived.
  EXPECT_THAT(slapd.TakeBinds(), ElementsAre(Ann, "cn=nobody", Ann));

  const std::string top = "dc=example,dc=org";
  // The library rejects this filter before sending, which marks no failure, so the same session
  // serves the next searches.
  EXPECT_FAILS(connection.Search(ctx, {top, "(uid=ann"}), "ldap: Bad search filter");
  EXPECT_FAILS(connection.Search(ctx, {top, "(uid=*)"}), HasSubstr("LDAP Result Code 4 "));
  // Referrals are not followed, so result 10 comes back as an error and nothing dials port 1.
  EXPECT_FAILS(connection.Search(ctx, {"ou=away," + top, "(uid=*)"}), HasSubstr("LDAP Result Code 10 "));

  const std::vector<Entry> found = MUST(connection.Search(ctx, {top, "(sn=Lee)", {"MEMBEROF", "pager"}}));
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].DN, Ann);
  // `pager` was requested too, but an attribute that the entry lacks is absent from the answer.
  ASSERT_EQ(found[0].Attributes.size(), 1);
  EXPECT_EQ(found[0].Attributes[0].Name, "memberOf");
  EXPECT_THAT(found[0].Attributes[0].Values, ElementsAre("cn=Admins,ou=groups," + top, "cn=editors,ou=groups," + top));
  EXPECT_TRUE(MUST(connection.Search(ctx, {top, "(cn=large)", {"description"}})).at(0).Attributes.at(0).Values.at(0) ==
              large);

  slapd.Stop();
  EXPECT_FALSE(connection.Bind(ctx, Ann, "ann-secret").Ok());
}

/// Takes one connection, reads a request, and then does what the test says.
class Peer {
 public:
  explicit Peer(std::function<Result<>(const Context&, net::Conn&)> answer) {
    group.Start([this, answer = std::move(answer)](const Context& serving) -> Result<> {
      conn = TRY(listener->Accept(serving));
      std::array<char, 512> request;
      TRY(conn->Read(serving, request));
      return answer(serving, *conn);
    });
  }

  int Port() const { return listener->Addr().Port; }

 private:
  const std::unique_ptr<net::Listener> listener = MUST(net::Listen(ctx, net::Network::TCP, "127.0.0.1:0"));
  // Kept here and not in the task, so that the connection stays open after `answer` returns and a
  // silent server does not look like a closed one.
  std::unique_ptr<net::Conn> conn;
  // Declared last, so it is destroyed first, before the listener and connection that its task
  // uses.
  tasks::Group group;
};

TEST(Connection, TakesNoNonsenseForSuccess) {
  const struct {
    const char* what;
    bool isSearch;
    // For example, `300c` announces 12 bytes, `020101` is id 1 and `6107` a bind result of 7
    // bytes. The half answer holds only 7 of its 12 bytes, and `847fffffff` claims 2,147,483,647,
    // which is refused before any room is made for it.
    const char* hex;
  } cases[] = {
      {"nothing", false, ""},
      {"another protocol", false, "485454502f312e31203430302042616420526571756573740d0a0d0a"},
      {"half an answer", false, "300c02010161070a01"},
      {"an operation longer than its message", false, "300c02010161090a010004000400"},
      {"the success of a search", false, "300c02010165070a010004000400"},
      {"the success of another request", false, "300c02010961070a010004000400"},
      {"a result without a code", false, "300c020101610704ff0004000400"},
      {"two gigabytes", false, "30847fffffff0201016107"},
      {"a notice of disconnection", false,
       "3024020100781f0a0134040004008a16312e332e362e312e342e312e313436362e3230303336"},
      {"an entry whose attribute is cut", true,
       "3010020101640b0401613006300404096162"
       "300c02010165070a010004000400"},
  };
  for (const auto& test : cases) {
    const Peer peer([&](const Context& serving, net::Conn& conn) -> Result<> {
      TRY(conn.Write(serving, MUST(crypto::HexDecode(test.hex))));
      // Ends the stream, so that a client still wanting bytes reads zero instead of waiting out
      // the hour.
      conn.CloseWrite();
      return {};
    });
    Connection connection = Connect(peer.Port());
    const Result<> outcome =
        test.isSearch ? connection.Search(ctx, {"", "(a=b)"}).Status() : connection.Bind(ctx, Ann, "password");
    ASSERT_FALSE(outcome.Ok()) << test.what;
    // The first failure is stored and returned again without sending, so both errors must be
    // equal.
    EXPECT_FAILS(connection.Bind(ctx, Ann, "password"), outcome.Err()) << test.what;
  }
}

TEST(Connection, StopsWaitingWithItsContext) {
  // Cancels once before any byte and once inside a message, after its two-byte head and one of 12
  // content bytes.
  for (const std::string_view beginning : {"", "\x30\x0c\x02"}) {
    const CancelScope scope = ctx.WithCancel();
    const Peer peer([&](const Context& serving, net::Conn& conn) -> Result<> {
      TRY(conn.Write(serving, beginning));
      scope.Cancel();
      return {};
    });
    // The caller's own context has ended here, so the error is not turned into `ErrNoAnswer`.
    EXPECT_FAILS(Connect(peer.Port()).Bind(scope, Ann, "password"), ErrCanceled);
  }
}

TEST(Connection, GivesUpAServerThatHangs) {
  for (const std::string_view beginning : {"", "\x30\x0c\x02"}) {
    const Peer peer([&](const Context& serving, net::Conn& conn) { return conn.Write(serving, beginning); });
    Connection connection = Connect(peer.Port(), 20ms);
    EXPECT_FAILS(connection.Search(ctx, {"", "(a=b)"}), ErrNoAnswer);
    // The late answer must not be taken for that of the next request.
    EXPECT_FAILS(connection.Bind(ctx, Ann, "password"), ErrNoAnswer);
  }
}

TEST(Connection, EndsAnEndlessAnswer) {
  // An entry whose name has 65,536 bytes.
  const std::string entry =
      MUST(crypto::HexDecode("308301000f02010164830100070483010000")) + text::Repeat("a", 1 << 16) + "\x30\x00"s;
  const Peer peer([&](const Context& serving, net::Conn& conn) -> Result<> {
    while (true) {
      TRY(conn.Write(serving, entry));
    }
  });
  // Each message is well formed and takes 65,556 bytes, so only the total for the request can stop
  // it: 1,023 fit into 67,108,864 bytes, and the next is refused once its length is known.
  EXPECT_FAILS(Connect(peer.Port()).Search(ctx, {"", "(a=b)"}), HasSubstr("too large"));
}

}  // namespace
}  // namespace lumeris::ldapclient
