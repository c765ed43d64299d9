/*
 * Sends WebDAV requests over real sockets, to a Radicale server and to small scripted HTTP
 * servers, and checks what the response parsers make of the answers. A test fills a request with
 * Make and hands it to Ask, which starts one exchange and runs the test's loop until the callback
 * brings a result or an error. The latest error stays in the fixture, so it must be looked at
 * before the next Ask. Requests are shared and may be changed between two calls, which is how a
 * wrong password or another spelling of the host gets in.
 */
#include "protocol/dav/webdav_request.h"

#include <gmock/gmock.h>

#include <semaphore>

#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/crypto/crypto.h"
#include "shared/version.h"
#include "tests/peers/radicale.h"

namespace webdav {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;

// A loop for the answers and a thread for the network, as the client has them.
class WebDavRequestTest : public testing::Test {
 protected:
  void SetUp() override {
    shared::SetAppVersionGetter(shared::CurrentModuleVersionGetter);
    ASSERT_TRUE(network_.Start([] { platform::http::Start(); }));
    // Holds the test until the network thread has worked off a posted task, so that no request
    // starts before that thread runs its queue.
    std::binary_semaphore ready(0);
    network_.runner()->Post([&] { ready.release(); });
    ready.acquire();
  }

  template <class Request>
  std::shared_ptr<Request> Make(Method method, const std::string& address, const std::string& path) {
    const auto request = std::make_shared<Request>();
    request->method = method;
    request->https = false;
    request->host = address;
    request->path = path;
    request->user = "me";
    // Not plain ASCII, and with a colon: a Basic login is split at its first colon, so only the
    // user name has to be free of one.
    request->password = "säcret:1";
    return request;
  }

  template <class Response>
  std::optional<typename Response::Result> Ask(std::shared_ptr<const RequestSerializer> request) {
    std::optional<typename Response::Result> answer;
    int answers = 0;
    error_ = nullptr;
    // Declared before the callback that destroys it. After that call the exchange is gone, so
    // WebDavRequest must not touch its members any more.
    std::unique_ptr<WebDavRequest> exchange;
    const auto take = [&](std::optional<typename Response::Result> result, const shared::ErrorPtr& error) {
      ++answers;
      answer = std::move(result);
      error_ = error;
      exchange.reset();  // as a flow does that goes on
    };
    exchange = std::make_unique<WebDavRequest>(request, std::make_shared<Response>(), take);
    exchange->Start();
    // Counts calls instead of looking at the answer, since a failure ends the wait as well.
    EXPECT_TRUE(test::RunUntil([&] { return answers > 0; }));
    EXPECT_EQ(answer.has_value(), !error_);
    return answer;
  }

  // Declared before the thread and so destroyed after it, as the answers are delivered to this
  // loop.
  platform::PlainLoop loop_;
  platform::Thread network_{"cloud", platform::Thread::kIo};
  shared::ErrorPtr error_;
};

TEST_F(WebDavRequestTest, SpeaksWithARealServer) {
  test::Radicale server;
  server.AddUser("me", "säcret:1");
  server.AddAddressBook("/me/book/");

  const auto principal = Make<XMLRequestSerializer>(Method::kPropfind, server.address(), "/.well-known/carddav");
  principal->depth = "0";
  principal->body = R"(<propfind xmlns="DAV:"><prop><current-user-principal/></prop></propfind>)";
  EXPECT_EQ(Ask<CurrentUserPrincipalResponseSerializer>(principal), "/me/");

  const auto options = Make<AuthRequestSerializer>(Method::kOptions, server.address(), "/me/");
  const auto names = Ask<OptionsResponseSerializer>(options);
  ASSERT_TRUE(names);
  // Only these two bits are compared; the server may allow more methods.
  EXPECT_EQ(ParseAllowedMethods(*names) & (kAllowMkcalendar | kAllowReport), kAllowMkcalendar | kAllowReport);

  const auto remove = Make<AuthRequestSerializer>(Method::kDelete, server.address(), "/me/book/a.vcf");
  // Put there past the client, so the first delete removes the card and the second finds none.
  // Both count as done.
  server.Put("/me/book/a.vcf", "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:a\r\nFN:A\r\nEND:VCARD\r\n");
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);  // somebody was faster

  const auto wrong = Make<AuthRequestSerializer>(Method::kOptions, server.address(), "/me/");
  wrong->password = "other";
  EXPECT_EQ(Ask<OptionsResponseSerializer>(wrong), std::nullopt);
  EXPECT_EQ(error_->code, 401u);
  EXPECT_EQ(error_->category, shared::Error::kNet);
}

// The example of RFC 7616 in a server's place: it computes what the client should say from what it says of itself.
TEST_F(WebDavRequestTest, APasswordIsProvedToAServerThatDoesNotTakeIt) {
  // One entry for each request that arrives, so its size counts the round trips.
  std::vector<std::string> logins;
  int nonce = 1;
  bool password_only = false;  // says somebody between
  test::HttpServer server([&](const test::HttpRequest& request) {
    const std::string login = logins.emplace_back(request.Header("authorization"));
    // Reads one parameter of a Digest login. The leading blank keeps "nonce" from matching inside
    // "cnonce", and the 2 stands for that blank and the equals sign. A value ends at the next
    // comma, so the realm, which holds a comma, cannot be read this way and is written out below.
    const auto get = [&](const std::string& name) {
      const size_t begin = login.find(" " + name + "=") + name.size() + 2;
      const std::string value = login.substr(begin, login.find(',', begin) - begin);
      return value.starts_with('"') ? value.substr(1, value.size() - 2) : value;
    };
    EXPECT_FALSE(login.starts_with("Basic ")) << "it goes over the net in the clear";
    const auto hash = [](const std::string& text) {
      return platform::crypto::HashHex(platform::crypto::HashKind::kMd5, text);
    };
    if (login.starts_with("Digest ") && get("nonce") == std::to_string(nonce) && get("uri") == request.target) {
      // The proof for qop "auth": a hash over user, realm and password, then nonce, counter and
      // client nonce, then a hash over method and target. The realm goes in without the
      // backslashes that the header needs, so a client that fails to unescape it gets another
      // hash.
      const std::string expected = hash(hash("me:Baikal, \"home\":säcret:1") + ":" + get("nonce") + ":" + get("nc") +
                                        ":" + get("cnonce") + ":auth:" + hash(request.method + ":" + request.target));
      if (get("response") == expected) return test::HttpAnswer{204};
    }
    if (password_only) return test::HttpAnswer{.code = 401, .headers = {"WWW-Authenticate: Basic realm=\"x\""}};
    return test::HttpAnswer{
        .code = 401,
        .headers = {"WWW-Authenticate: Digest realm=\"Baikal, \\\"home\\\"\",qop=\"auth\",nonce=\"" +
                    std::to_string(nonce) + "\",opaque=\"o\""}};
  });
  const std::string address = "127.0.0.1:" + std::to_string(server.port());
  const auto remove = Make<AuthRequestSerializer>(Method::kDelete, address, "/a");
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);
  // The first attempt is refused and brings the challenge, the second carries the proof.
  EXPECT_EQ(logins.size(), 2u);
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);
  EXPECT_EQ(logins.size(), 3u) << "it knows by now what the server wants";
  // The remembered nonce "1" is now refused and the new challenge says "2". The client has to
  // compute again instead of taking this 401 for a wrong password.
  ++nonce;
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);
  remove->host = "LocalHost:" + std::to_string(server.port());  // as users type it
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);
  remove->password = "other";
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), std::nullopt);
  EXPECT_EQ(error_->code, 401u);
  // The server refuses in any case here; what counts is the check in its handler that no Basic
  // login arrives.
  password_only = true;
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), std::nullopt);
}

TEST_F(WebDavRequestTest, AnErrorPageIsNoAnswer) {
  test::HttpAnswer answer{.code = 200, .body = "<html>Please sign in</html>"};
  // Holds the answer by reference, so the assignments below change what the server says.
  test::HttpServer server([&](const test::HttpRequest&) { return answer; });
  const std::string address = "127.0.0.1:" + std::to_string(server.port());
  const auto propfind = Make<XMLRequestSerializer>(Method::kPropfind, address, "/");
  EXPECT_EQ(Ask<CurrentUserPrincipalResponseSerializer>(propfind), std::nullopt);
  const auto remove = Make<AuthRequestSerializer>(Method::kDelete, address, "/a");
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), std::nullopt);
  // For a delete, 404 means that the goal is reached; for a question it is a failure.
  answer.code = 404;
  EXPECT_EQ(Ask<DeleteResponseSerializer>(remove), true);
  EXPECT_EQ(Ask<CurrentUserPrincipalResponseSerializer>(propfind), std::nullopt);
  // The tag comes back with its quotes, as they are part of it. For a Propfind the same 204 is an
  // error, although HTTP calls it a success, and the error carries that code.
  answer = {.code = 204, .headers = {"ETag: \"7\""}};
  EXPECT_EQ(Ask<PutResponseSerializer>(Make<EtagRequestSerializer>(Method::kPut, address, "/a")), "\"7\"");
  EXPECT_EQ(Ask<CurrentUserPrincipalResponseSerializer>(propfind), std::nullopt);
  EXPECT_EQ(error_->code, 204u);
}

}  // namespace
}  // namespace webdav
