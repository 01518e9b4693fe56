/*
 * Reads clients' requests and builds the frames that they get. Each frame function fills a Writer,
 * which opens a JSON object when it is made, and ends with Frame, which closes the object and
 * wraps it as a WebSocket text message. The functions share no state, so any thread may call them.
 */
#include "pkg/services/live/hub/protocol.h"

#include "base/json/json.h"
#include "base/text/utf8.h"
#include "base/websocket/frame.h"

namespace lumeris::hub {

DESCRIBE(Request, FIELD(ID, .json = "id"), FIELD(Do, .json = "do"), FIELD(Channel, .json = "channel"),
         FIELD(Method, .json = "method"), FIELD(Data, .json = "data"));

namespace {

constexpr int64_t ProtocolVersion = 2;

/// The text of one event or answer.
class Writer : public json::Writer {
 public:
  Writer() : json::Writer({.Escape = json::Escaping::Unicode}) { BeginObject(); }

  Writer& Text(std::string_view key, std::string_view value) {
    Key(key).String(value);
    return *this;
  }

  /// Browsers end a connection over a single byte that is not UTF-8.
  Writer& Data(std::string_view data) {
    // Declared out here because `data` may refer to it until the end of the method.
    std::string mended;
    if (!text::IsValidUtf8(data)) {
      data = mended = text::ToValidUtf8(data);
    }
    Reserve(data.size());
    Key("data");
    // Data that can't go in as it is becomes a JSON string, so the event stays readable: `{"a":1}`
    // remains an object, while `oops` arrives as `"oops"`.
    if (!Verbatim(data)) {
      String(data);
    }
    return *this;
  }

  // Closes the outermost object only, so nested ones must be closed before. Call it once, as the
  // last step.
  std::string Frame() {
    EndObject();
    std::string frame;
    websocket::AppendFrame(frame, websocket::Side::Server, websocket::Opcode::Text, MUST(Finish()));
    return frame;
  }
};

}  // namespace

Result<Request> ParseRequest(std::string_view text) {
  Request request = TRY(json::Unmarshal<Request>(text));
  // An id that is missing stays 0, so this refuses it along with negative ones.
  if (request.ID <= 0) {
    return errors::New("a request needs an id");
  }
  return request;
}

std::string WelcomeFrame(std::string_view client) {
  Writer writer;
  writer.Text("event", "welcome").Key("version").Int(ProtocolVersion);
  return writer.Text("client", client).Frame();
}

std::string AnswerFrame(int64_t id, const std::optional<std::string>& data) {
  Writer writer;
  writer.Key("id").Int(id);
  // Without data the key is left out altogether, which differs from data that is an empty string.
  return data ? writer.Data(*data).Frame() : writer.Frame();
}

std::string RefusalFrame(int64_t id, const ClientError& error) {
  Writer writer;
  writer.Key("id").Int(id).Key("error").BeginObject();
  writer.Key("code").Int(error.Code).Key("message").String(error.Message);
  if (error.Temporary) {
    writer.Key("temporary").Bool(true);
  }
  // Closes `error`; Frame closes the object around it.
  writer.EndObject();
  return writer.Frame();
}

std::string MessageFrame(std::string_view channel, std::string_view data) {
  return Writer().Text("event", "message").Text("channel", channel).Data(data).Frame();
}

std::string PresenceFrame(std::string_view event, std::string_view channel, std::string_view client,
                          std::string_view user) {
  return Writer().Text("event", event).Text("channel", channel).Text("client", client).Text("user", user).Frame();
}

std::string GoodbyeFrame(const CloseReason& reason) {
  Writer writer;
  writer.Text("event", "goodbye").Key("code").Int(reason.Code).Key("reason").String(reason.Reason);
  writer.Key("reconnect").Bool(reason.Reconnect);
  return writer.Frame();
}

}  // namespace lumeris::hub
