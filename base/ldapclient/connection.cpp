// libldap only makes and takes apart the messages. Its own dialling, TLS and waiting know no context, so it gets our
// connection as the one layer of its socket buffer, and never touches the descriptor.

#include "base/ldapclient/connection.h"

#include <ldap.h>
#include <openldap.h>

#include <cerrno>
#include <mutex>

#include "base/net/tls.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"

namespace lumeris::ldapclient {
namespace {

/// The most that a server may send in answer to one request.
constexpr size_t MaxAnswerSize = 64 << 20;

constexpr errors::Named ErrAnswerTooLarge{"ldap: the server's answer is too large"};
constexpr errors::Named ErrMalformedAnswer{"ldap: malformed answer from the server"};
constexpr errors::Named ErrDisconnected{"ldap: the server ended the session"};

template <auto Free>
struct FreeWith {
  void operator()(auto* memory) const { Free(memory); }
};

void FreeCursor(BerElement* cursor) {
  ber_free(cursor, /*freebuf=*/0);
}

using Messages = std::unique_ptr<LDAPMessage, FreeWith<ldap_msgfree>>;

std::string TextOf(const berval& value) {
  return {value.bv_val, value.bv_len};
}

/// The library would cut such a text short, and so ask for something else.
Result<> RefuseNUL(std::string_view text) {
  if (text.contains('\0')) {
    return errors::New("ldap: a name or filter holds a NUL byte");
  }
  return {};
}

/// From here on, the first byte of a length counts the bytes that hold it.
constexpr size_t LongForm = 0x80;

/// One to four bytes, the most significant first.
Result<size_t> Number(std::string_view bytes) {
  if (bytes.empty() || bytes.size() > sizeof(uint32_t)) {
    return ErrMalformedAnswer;
  }
  size_t number = 0;
  for (const char byte : bytes) {
    number = (number << 8U) | static_cast<uint8_t>(byte);
  }
  return number;
}

/// The content of a message is its id and an operation, which must be whole.
Result<size_t> MessageID(std::string_view content) {
  berval bytes{.bv_len = content.size(), .bv_val = const_cast<char*>(content.data())};
  const std::unique_ptr<BerElement, FreeWith<FreeCursor>> cursor(ber_alloc_t(0));
  ber_init2(cursor.get(), &bytes, 0);
  ber_int_t id = 0;
  ber_len_t length = 0;
  if (ber_get_int(cursor.get(), &id) != LBER_INTEGER || id < 0 || ber_peek_tag(cursor.get(), &length) == LBER_DEFAULT) {
    return ErrMalformedAnswer;
  }
  return static_cast<size_t>(id);
}

/// The library sets itself up at its first use, which reads files and is not safe for two threads at once.
void SetUpLibrary() {
  static std::once_flag once;
  tasks::AboutToWait();
  std::call_once(once, [] {
    int version = 0;
    ldap_get_option(nullptr, LDAP_OPT_PROTOCOL_VERSION, &version);
  });
}

}  // namespace

class Connection::Session {
 public:
  Session(std::unique_ptr<net::Conn> transport, Duration requestTimeout)
      : transport(std::move(transport)), requestTimeout(requestTimeout) {}
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  ~Session() {
    if (handle != nullptr) {
      // Under an ended context the farewell goes out only if it need not wait.
      const CancelScope ended = Context().WithCancel();
      ended.Cancel();
      current = ended;
      ldap_unbind_ext(handle, nullptr, nullptr);
    }
  }

  Result<> Open() {
    static Sockbuf_IO layer{.sbi_setup = Attach,
                            .sbi_remove = nullptr,
                            .sbi_ctrl = Control,
                            .sbi_read = Read,
                            .sbi_write = Write,
                            .sbi_close = Close};
    SetUpLibrary();
    TRY(Check(ldap_init_fd(transport->Descriptor(), LDAP_PROTO_EXT, nullptr, &handle)));
    Sockbuf* buffer = nullptr;
    TRY(Check(ldap_get_option(handle, LDAP_OPT_SOCKBUF, static_cast<void*>(&buffer))));
    TRY(Check(ber_sockbuf_add_io(buffer, &layer, LBER_SBIOD_LEVEL_PROVIDER, this)));

    // Whatever the system's ldap.conf says.
    for (const auto& [option, value] : {std::pair{LDAP_OPT_PROTOCOL_VERSION, LDAP_VERSION3},
                                        {LDAP_OPT_DEREF, LDAP_DEREF_NEVER},
                                        {LDAP_OPT_TIMELIMIT, LDAP_NO_LIMIT}}) {
      TRY(Check(ldap_set_option(handle, option, &value)));
    }
    return Check(ldap_set_option(handle, LDAP_OPT_REFERRALS, LDAP_OPT_OFF));
  }

  Result<> Bind(const Context& ctx, const std::string& name, std::string_view password) {
    TRY(RefuseNUL(name));
    berval credentials{.bv_len = password.size(), .bv_val = const_cast<char*>(password.data())};
    const auto send = [&](int* id) {
      return ldap_sasl_bind(handle, name.c_str(), LDAP_SASL_SIMPLE, &credentials, nullptr, nullptr, id);
    };
    return Exchange(ctx, send, LDAP_RES_BIND).Status();
  }

  Result<> StartTLS(const Context& ctx, const net::TLSContext& tls, std::string_view host) {
    const auto send = [&](int* id) {
      return ldap_extended_operation(handle, LDAP_EXOP_START_TLS, nullptr, nullptr, nullptr, id);
    };
    TRY(Exchange(ctx, send, LDAP_RES_EXTENDED));
    std::unique_ptr<net::TLSConn> secured = TRY_OR(net::TLSConn::Client(std::move(transport), tls, host), Break(error));
    TRY_OR(secured->Handshake(ctx), Break(error));
    transport = std::move(secured);
    return {};
  }

  Result<std::vector<Entry>> Search(const Context& ctx, const SearchRequest& request) {
    TRY(RefuseNUL(request.BaseDN));
    TRY(RefuseNUL(request.Filter));
    std::vector<char*> attributes;
    for (const std::string& name : request.Attributes) {
      attributes.push_back(const_cast<char*>(name.c_str()));
    }
    attributes.push_back(nullptr);
    const auto send = [&](int* id) {
      return ldap_search_ext(handle, request.BaseDN.c_str(), LDAP_SCOPE_SUBTREE, request.Filter.c_str(),
                             attributes.data(), /*attrsonly=*/0, nullptr, nullptr, nullptr, LDAP_NO_LIMIT, id);
    };
    const Messages answer = TRY(Exchange(ctx, send, LDAP_RES_SEARCH_RESULT));

    std::vector<Entry> entries;
    for (LDAPMessage* message = ldap_first_entry(handle, answer.get()); message != nullptr;
         message = ldap_next_entry(handle, message)) {
      entries.push_back(TRY(ReadEntry(message)));
    }
    return entries;
  }

  const std::optional<Error>& Failure() const { return failure; }

 private:
  /// Sends a request and returns all messages up to its result, which is of the `expected` type and says "success".
  Result<Messages> Exchange(const Context& ctx, const auto& send, ber_tag_t expected) {
    // Asked to send without a connection, the library would dial the default server of the system's ldap.conf.
    if (failure) {
      return *failure;
    }
    const CancelScope limited = ctx.WithTimeout(requestTimeout);
    current = limited;
    Result<Messages> answer = SendAndReceive(send, expected);
    if (failure && limited.IsDone() && !ctx.IsDone()) {
      failure = ErrNoAnswer;
      return *failure;
    }
    return answer;
  }

  Result<Messages> SendAndReceive(const auto& send, ber_tag_t expected) {
    received = 0;
    TRY(Check(send(&requestID)));

    timeval noLimit{.tv_sec = -1, .tv_usec = 0};
    LDAPMessage* first = nullptr;
    const int type = ldap_result(handle, requestID, LDAP_MSG_ALL, &noLimit, &first);
    Messages answer(first);
    if (type <= 0) {
      return Break(ErrMalformedAnswer);
    }
    TRY(CheckResult(first, expected));
    return answer;
  }

  Result<> CheckResult(LDAPMessage* message, ber_tag_t expected) {
    while (LDAPMessage* next = ldap_next_message(handle, message)) {
      message = next;
    }
    int code = 0;
    char* words = nullptr;
    const bool isResult = std::cmp_equal(ldap_msgtype(message), expected) &&
                          ldap_parse_result(handle, message, &code, nullptr, &words, nullptr, nullptr, 0) == 0;
    const std::unique_ptr<char, FreeWith<ldap_memfree>> diagnostic(words);
    if (!isResult) {
      return Break(ErrMalformedAnswer);
    }
    if (code != LDAP_SUCCESS) {
      return errors::Of(ResultError{code, diagnostic ? diagnostic.get() : ""});
    }
    return {};
  }

  Result<Entry> ReadEntry(LDAPMessage* message) {
    BerElement* position = nullptr;
    berval name{};
    const int started = ldap_get_dn_ber(handle, message, &position, &name);
    const std::unique_ptr<BerElement, FreeWith<FreeCursor>> cursor(position);
    if (started != LDAP_SUCCESS) {
      return Break(ErrMalformedAnswer);
    }
    Entry entry{.DN = TextOf(name)};
    while (true) {
      berval* first = nullptr;
      if (ldap_get_attribute_ber(handle, message, cursor.get(), &name, &first) != LDAP_SUCCESS) {
        return Break(ErrMalformedAnswer);
      }
      const std::unique_ptr<berval, FreeWith<ber_memfree>> values(first);
      if (name.bv_val == nullptr) {
        return entry;
      }
      Attribute& attribute = entry.Attributes.emplace_back(TextOf(name));
      for (const berval* value = first; value != nullptr && value->bv_val != nullptr; ++value) {
        attribute.Values.push_back(TextOf(*value));
      }
    }
  }

  /// For the library's own codes. Where the transport has failed, it knows the reason better.
  Result<> Check(int code) const {
    if (code == LDAP_SUCCESS) {
      return {};
    }
    return failure ? *failure : errors::Format("ldap: %s", ldap_err2string(code));
  }

  /// Ends the session for good, and returns the first reason.
  Error Break(const Error& reason) {
    if (!failure) {
      failure = reason;
    }
    return *failure;
  }

  Result<size_t> Receive(std::span<char> buffer) {
    if (unread.empty()) {
      TRY(ReceiveMessage());
      unread = incoming;
    }
    const size_t count = unread.copy(buffer.data(), buffer.size());
    unread.remove_prefix(count);
    return count;
  }

  /// The library sees only whole messages that answer the request under way. It would wait on after one with
  /// another id, and it leaks memory over a notice of disconnection and over an operation that is cut short.
  Result<> ReceiveMessage() {
    incoming.clear();
    const std::string_view head = TRY(ReceiveBytes(2));
    if (static_cast<uint8_t>(head[0]) != LBER_SEQUENCE) {
      return ErrMalformedAnswer;
    }
    size_t length = static_cast<uint8_t>(head[1]);
    if (length >= LongForm) {
      length = TRY(Number(TRY(ReceiveBytes(length - LongForm))));
    }
    const size_t id = TRY(MessageID(TRY(ReceiveBytes(length))));
    if (std::cmp_not_equal(id, requestID)) {
      return id == LDAP_RES_UNSOLICITED ? Error(ErrDisconnected) : Error(ErrMalformedAnswer);
    }
    return {};
  }

  /// Appends the next `count` bytes to `incoming`. The view lasts until the next call.
  Result<std::string_view> ReceiveBytes(size_t count) {
    received += count;
    if (received > MaxAnswerSize) {
      return ErrAnswerTooLarge;
    }
    const size_t start = incoming.size();
    incoming.resize(start + count);
    for (std::span<char> room = std::span(incoming).subspan(start); !room.empty();) {
      // While a server keeps talking no read waits, and so none would notice the end of the context.
      TRY(current.Check());
      const size_t filled = TRY(transport->Read(current, room));
      if (filled == 0) {
        return ErrDisconnected;
      }
      room = room.subspan(filled);
    }
    return std::string_view(incoming).substr(start);
  }

  // The layer of the socket buffer.

  static Session& Of(const Sockbuf_IO_Desc* layer) { return *static_cast<Session*>(layer->sbiod_pvt); }

  static int Attach(Sockbuf_IO_Desc* layer, void* session) {
    layer->sbiod_pvt = session;
    return 0;
  }

  /// Claiming that there is always something to read keeps the library from polling: the wait is in `Read`.
  static int Control(Sockbuf_IO_Desc* /*layer*/, int option, void* /*argument*/) {
    return option == LBER_SB_OPT_DATA_READY ? 1 : 0;
  }

  static ber_slen_t Read(Sockbuf_IO_Desc* layer, void* buffer, ber_len_t size) {
    Session& session = Of(layer);
    const size_t count = TRY_OR(session.Receive({static_cast<char*>(buffer), size}), session.FailTransfer(error));
    // An EAGAIN left over from our own waiting would make the library take a malformed message for an incomplete one.
    errno = 0;
    return static_cast<ber_slen_t>(count);
  }

  static ber_slen_t Write(Sockbuf_IO_Desc* layer, void* bytes, ber_len_t size) {
    Session& session = Of(layer);
    if (session.failure) {
      return session.FailTransfer(*session.failure);
    }
    TRY_OR(session.transport->Write(session.current, {static_cast<char*>(bytes), size}), session.FailTransfer(error));
    return static_cast<ber_slen_t>(size);
  }

  static int Close(Sockbuf_IO_Desc* layer) {
    std::ignore = Of(layer).Break(ErrDisconnected);
    return 0;
  }

  ber_slen_t FailTransfer(const Error& reason) {
    std::ignore = Break(reason);
    errno = EIO;
    return -1;
  }

  std::unique_ptr<net::Conn> transport;
  const Duration requestTimeout;
  LDAP* handle = nullptr;
  std::optional<Error> failure;

  // Of the request under way.
  Context current;
  int requestID = 0;
  size_t received = 0;
  std::string incoming;     ///< One message.
  std::string_view unread;  ///< What the library has yet to take of it.
};

std::string ResultError::Text() const {
  return text::Format("LDAP Result Code %d %q%s%s", Code, ldap_err2string(Code), Diagnostic.empty() ? "" : ": ",
                      Diagnostic);
}

std::string SearchRequest::String() const {
  return text::Format("base=%s filter=%s attributes=%s", BaseDN, Filter, text::Join(Attributes, ","));
}

Connection::Connection(std::unique_ptr<Session> session) : session(std::move(session)) {}
Connection::Connection(Connection&&) noexcept = default;
Connection& Connection::operator=(Connection&&) noexcept = default;
Connection::~Connection() = default;

Result<Connection> Connection::Over(std::unique_ptr<net::Conn> transport, Duration requestTimeout) {
  auto session = std::make_unique<Session>(std::move(transport), requestTimeout);
  TRY(session->Open());
  return Connection(std::move(session));
}

Result<> Connection::StartTLS(const Context& ctx, const net::TLSContext& tls, std::string_view host) {
  return session->StartTLS(ctx, tls, host);
}

Result<> Connection::Bind(const Context& ctx, const std::string& name, std::string_view password) {
  if (password.empty()) {
    return ErrEmptyPassword;
  }
  return session->Bind(ctx, name, password);
}

Result<> Connection::UnauthenticatedBind(const Context& ctx, const std::string& name) {
  return session->Bind(ctx, name, "");
}

Result<std::vector<Entry>> Connection::Search(const Context& ctx, const SearchRequest& request) {
  return session->Search(ctx, request);
}

const std::optional<Error>& Connection::Failure() const {
  return session->Failure();
}

}  // namespace lumeris::ldapclient
