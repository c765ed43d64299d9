/*
 * Runs channel requests against a test server that takes its behaviour as JSON orders and is then
 * asked how often something stands in its log. Send starts a request whose callback fills a shared
 * Answer, and Ask and AskTwiceAtOnce build on it. The tests compare that answer, its body or its
 * error domain and code, with the server's counts of opened connections and requests. An order for
 * the "next" request has to be given before the request is sent. The two ResponseTest cases need
 * no server and hand units straight to a Response.
 */
#include <semaphore>

#include "platform/base/time.h"
#include "protocol/channel/command_request.h"
#include "tests/peers/proxy_server.h"
#include "tests/protocol/services_test.h"
#include "tests/support/becomes.h"

namespace xqp {
namespace {

struct TextResult final : JsonResult {
  std::string text;
};

class TextResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override {
    // The cast relies on NewResult below, which makes the result a TextResult.
    const auto result = std::static_pointer_cast<TextResult>(Response::GetResult());
    result->text = TakeBody();
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<TextResult>(); }
  // Lets an empty body count as success, which is why Ask can expect "". A plain Response refuses
  // a 200 without a body, as ResponseTest shows.
  bool MayBeEmpty() const override { return true; }
};

struct Answer {
  // Counts the calls of the callback and not merely whether it came, so that a second answer to
  // the same request is noticed.
  int count = 0;
  RequestStatus status = RequestStatus::kCancelled;
  std::string text;  // what came, or "domain code"
};

class ChannelTest : public test::ServicesTest {
 protected:
  std::shared_ptr<Request> Send(int32_t service, std::string body, std::shared_ptr<Answer> answer,
                                const std::string& user = "anna@mail.example") {
    RequestParam param(service);
    param.user_key = user;
    const auto request = std::make_shared<CommandRequest>(param);
    request->SetBody(std::move(body));
    request->SetResponse(std::make_shared<TextResponse>());
    // The callback holds the answer by value, so an answer that comes after the test has stopped
    // waiting still has somewhere to write.
    request->Start([answer](RequestStatus status, const std::shared_ptr<JsonResult>& result) {
      ++answer->count;
      answer->status = status;
      answer->text = result->success ? static_cast<TextResult&>(*result).text
                                     : result->error_domain + " " + std::to_string(result->error_code);
    });
    // The callback must not run inside Start. An Answer that is used again therefore needs its
    // count set back to 0 before it is sent along.
    EXPECT_EQ(answer->count, 0);
    return request;
  }
  // Neither is answered before the other is asked for.
  void AskTwiceAtOnce() {
    const auto one = std::make_shared<Answer>(), other = std::make_shared<Answer>();
    const auto asked = std::make_shared<std::binary_semaphore>(0);
    // Keeps the mail queue busy until release(), so that both requests are waiting before either
    // gets its turn. Without it the first could be finished early and the second would simply
    // reuse its connection.
    shared::PostTaskToMail([asked] { asked->acquire(); });
    Send(kLogService, "{}", one);
    Send(kLogService, "{}", other);
    asked->release();
    EXPECT_TRUE(test::Becomes([&] { return one->count + other->count; }, 2));
  }
  // Where a service is: a small question with a small answer. "": none came.
  std::string Ask(const std::string& user = "anna@mail.example", int32_t service = kLogService) {
    const auto answer = std::make_shared<Answer>();
    Send(service, R"({"text":"hello"})", answer, user);
    EXPECT_TRUE(test::RunUntil([&] { return answer->count > 0; }));
    return answer->text;
  }
};

TEST_F(ChannelTest, RequestsOfAUserFollowEachOtherOnOneConnection) {
  const auto opened = [this] { return services_.Count(R"("kind":"open")"); };
  EXPECT_EQ(Ask(), "");
  EXPECT_EQ(Ask(), "");
  // The first question opens a connection to locate the service and one to the service itself; the
  // second question adds none.
  EXPECT_EQ(opened(), 2);  // one asked where the service is
  // The first round raises the count from 2 to 3. The second round finds both connections free and
  // leaves it at 3.
  for (int i = 0; i < 2; ++i) {
    AskTwiceAtOnce();
    EXPECT_EQ(opened(), 3);  // two at the same time need another, which stays
  }
  // Six requests went to the service, but its place was asked for just once and then remembered.
  EXPECT_EQ(services_.Count(R"("kind":"request","service":1)"), 1);
}

TEST_F(ChannelTest, LongBodiesTravelInPieces) {
  std::string body = "\"";
  // Stops at 599'999 bytes including the opening quote; the closing quote that Send gets makes it
  // 600'000, the number counted at the end.
  for (size_t i = 0; body.size() < 600'000 - 1; ++i) body += "abcdefghijklmnopqrstuvwxyz"[i * i % 26];
  const auto answer = std::make_shared<Answer>();
  for (const char* style : {"lz4", "none", "stored", "blocks"}) {
    services_.Order(R"({"do":"compression","style":")" + std::string(style) + R"("})");
    // The first 50'000 bytes begin with the quote, so with a quote added they are a JSON string of
    // 49'999 letters. That is what the answer is compared with.
    services_.Order(R"({"do":"next","service":6,"chunk":1000,"body":)" + body.substr(0, 50'000) + "\"}");
    answer->count = 0;
    Send(kLogService, body + "\"", answer);
    EXPECT_TRUE(test::RunUntil([&] { return answer->count > 0; }));
    // Compared inside EXPECT_TRUE so that a failure prints the style and not two texts of 50'000
    // letters.
    EXPECT_TRUE(answer->text == body.substr(1, 49'999)) << style;
  }
  // One upload for each of the four styles, each arriving as three units.
  EXPECT_EQ(services_.Count(R"("kind":"request","service":6,"bytes":600000,"units":3)"), 4);
}

TEST_F(ChannelTest, AShortRequestDoesNotWaitForALongOne) {
  constexpr int32_t kOtherService = 12;
  services_.Order(R"({"do":"next","service":6,"silent":true})");
  services_.Order(R"({"do":"next","service":12,"body":"at once"})");
  const auto upload = std::make_shared<Answer>();
  // 30 << 20 is 31'457'280 bytes, the number that the server has to report at the end. The silent
  // order keeps this upload unanswered, so its count stays 0 however fast it is sent.
  Send(kLogService, std::string(30 << 20, 'x'), upload);
  EXPECT_EQ(Ask("anna@mail.example", kOtherService), "at once");
  EXPECT_EQ(upload->count, 0);
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"request","bytes":31457280)"); }, 1, 60'000));
}

TEST_F(ChannelTest, EveryFailureIsToldByItsCode) {
  // Gets the location and a connection out of the way, so that the failures ordered below meet the
  // question itself.
  Ask();
  const struct {
    const char *order, *expected;
  } cases[] = {
      {R"({"do":"next","service":6,"status":404})", "ResponseErrorDomain 404"},
      {R"({"do":"next","service":6,"body":"text","cut":12})", "XQPChannelErrorDomain 4"},
      // What is not enciphered is somebody else's.
      {R"({"do":"next","service":6,"body":"text","clear":true})", "XQPChannelErrorDomain 3"},
      // A key that is new again and again is not believed.
      {R"({"do":"next","service":0,"status":496,"times":99})", "XQPChannelErrorDomain 1"},
  };
  for (const auto& [order, expected] : cases) {
    services_.Order(order);
    EXPECT_EQ(Ask(), expected);
  }
  // Of the 99 refusals ordered four are used, so it is the client that gives up and not the server
  // that gives in.
  EXPECT_EQ(services_.Count(R"("kind":"keys","status":496)"), 4);
  // Drops the refusals that are left over; otherwise the next question would run into them as
  // well.
  services_.Order(R"({"do":"forget_rules"})");
  EXPECT_EQ(Ask(), "");
  services_.Stop();
  // Ben has asked nothing before, so he needs a new connection to a server that has stopped.
  EXPECT_EQ(Ask("ben@mail.example"), "XQPChannelErrorDomain 1");
}

TEST_F(ChannelTest, TakesANewKeyOfTheServers) {
  services_.Order(R"({"do":"new_key"})");
  EXPECT_EQ(Ask(), "");
  // A single refusal of the key is made good within the same request, and the caller sees plain
  // success.
  EXPECT_EQ(services_.Count(R"("kind":"keys","status":496)"), 1);
}

TEST_F(ChannelTest, ACancelledRequestIsAnsweredOnceAndHoldsUpNobody) {
  services_.Order(R"({"do":"next","service":6,"silent":true})");
  const auto answer = std::make_shared<Answer>();
  const auto request = Send(kLogService, "{}", answer);
  // Waits until the server holds the request, so that the cancellation meets one already sent. The
  // next test covers one that is still connecting.
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"silence")"); }, 1));
  EXPECT_TRUE(request->Cancel());
  EXPECT_FALSE(request->Cancel());
  EXPECT_TRUE(test::RunUntil([&] { return answer->count > 0; }));
  EXPECT_EQ(answer->status, RequestStatus::kCancelled);
  EXPECT_EQ(Ask(), "");
  // Looked at again after another request has gone through, so that a late second answer would
  // have been counted.
  EXPECT_EQ(answer->count, 1);
}

TEST_F(ChannelTest, ARequestThatIsCancelledWhileItConnectsLeavesTheConnectionToOthers) {
  const auto cancelled = std::make_shared<Answer>();
  EXPECT_TRUE(Send(kLogService, "{}", cancelled)->Cancel());
  EXPECT_EQ(Ask(), "");
  AskTwiceAtOnce();
  EXPECT_EQ(cancelled->count, 1);
  // One connection to locate the service, one that was begun for the cancelled request and one
  // more for the pair. If the cancelled request had taken its connection along, there would be a
  // fourth.
  EXPECT_EQ(services_.Count(R"("kind":"open")"), 3);
}

struct LongRequest final : CommandRequest {
  using CommandRequest::CommandRequest;
  // A header value of 40'000 bytes is what makes the unit impossible to write; the request is an
  // ordinary one otherwise.
  void FillPUHeader(PU* unit) override { unit->AddHeader(ExtHeader::kOptions, std::string(40'000, 'x')); }
};

TEST_F(ChannelTest, ARequestThatCannotBeWrittenFailsAtOnce) {
  const auto request = std::make_shared<LongRequest>(RequestParam(kLogService));
  request->SetResponse(std::make_shared<Response>());
  int code = 0;
  request->Start([&](RequestStatus, const std::shared_ptr<JsonResult>& result) { code = result->error_code; });
  EXPECT_TRUE(test::RunUntil([&] { return code != 0; }));
  EXPECT_EQ(code, kOtherChannelError);
}

TEST_F(ChannelTest, ALocateServiceThatRefusesIsNotAskedAgainButTheNextOne) {
  services_.Order(R"({"do":"next","service":1,"status":503})");
  EXPECT_EQ(Ask(), "");
  // Two connections to locate the service, the refused one and the next, and one to the service.
  EXPECT_EQ(services_.Count(R"("kind":"open")"), 3);
}

TEST_F(ChannelTest, GoesThroughTheUsersProxyAlone) {
  auto* const manager = proxy::CustomProxyManager::GetInstance();
  for (const auto kind : {test::ProxyServer::kHttp, test::ProxyServer::kSocks4, test::ProxyServer::kSocks5}) {
    const bool logs_in = kind != test::ProxyServer::kSocks4;
    test::ProxyServer server(kind, logs_in ? "lin" : "", logs_in ? "secret" : "");
    // The proxy types are numbered one above the kinds of the test server.
    proxy::CustomProxy proxy = {.type = kind + 1, .server = "127.0.0.1", .port = server.port()};
    if (logs_in) proxy.username = "lin", proxy.password = "secret";
    const int opened = services_.Count(R"("kind":"open")");
    manager->SetProxyConfig(std::make_shared<proxy::CustomProxy>(proxy), true);
    // A user of its own for each kind has no connections yet, so the count below rises by exactly
    // the two that this question needs.
    EXPECT_EQ(Ask(std::to_string(kind) + "@mail.example"), "");
    EXPECT_EQ(services_.Count(R"("kind":"open")") - opened, 2);
    // The first target reaches the proxy as a name, the second as the address that the locate
    // service gave. Two targets for two opened connections mean that none went past the proxy.
    EXPECT_EQ(server.targets(), (std::vector{"localhost:" + std::to_string(services_.port()),
                                             "127.0.0.1:" + std::to_string(services_.port())}));
    if (!logs_in) continue;
    proxy.password = "wrong";
    manager->SetProxyConfig(std::make_shared<proxy::CustomProxy>(proxy), true);
    // The same user had a working connection a moment ago. That the wrong password is noticed
    // shows that new settings end the use of it.
    EXPECT_EQ(Ask(std::to_string(kind) + "@mail.example"), "XQPChannelErrorDomain 7");
  }
  manager->ApplyProxy(proxy::CustomProxy::kNone);
  EXPECT_EQ(Ask(), "");  // not on a connection of before
}

TEST_F(ChannelTest, AConnectionFromBeforeASleepIsNotUsed) {
  EXPECT_EQ(Ask(), "");
  // One hour in milliseconds. The location is still known afterwards, so the count goes from 2 to
  // 3 and not to 4.
  platform::SetClockForTests(platform::NowMs() + 3'600'000);
  EXPECT_EQ(Ask(), "");
  EXPECT_EQ(services_.Count(R"("kind":"open")"), 3);
}

TEST_F(ChannelTest, ANewNetworkGetsNewConnections) {
  EXPECT_EQ(Ask(), "");
  platform::NetworkObservers().Notify(
      [](auto& observer) { observer.OnNetworkChanged(platform::ConnectionType::kWifi); });
  EXPECT_EQ(Ask(), "");
  EXPECT_EQ(services_.Count(R"("kind":"open")"), 4);  // also to ask where the service is now
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"close")"); }, 2));
}

TEST(ResponseTest, AnAnswerWithNothingInItIsNoSuccess) {
  PU unit;
  unit.status = 200;
  Response response;
  EXPECT_FALSE(response.OnPU(unit));
  EXPECT_FALSE(response.GetResult()->success);
}

TEST(ResponseTest, AnAnswerWithoutAnEndIsGivenUp) {
  PU piece;
  piece.chunked = true;
  piece.body.resize(60 << 20);
  Response response;
  int taken = 0;
  while (taken < 10 && response.OnPU(piece)) ++taken;
  // Four pieces make 240 MiB and are taken; the fifth would make 300 MiB and is refused. The bound
  // of 10 ends the loop should nothing be refused.
  EXPECT_EQ(taken, 4);
  EXPECT_FALSE(response.GetResult()->success);
}

// Called from another thread than the test's. The text is written before the atomic units is
// raised, so a test that has seen units change may read the text.
struct PushHandler final : PUIOHandler {
  void OnReceive(const PU& unit) override {
    text = unit.body;
    ++units;
  }
  void DidPUError(int32_t code) override { error = code; }
  std::string text;
  std::atomic<int> units = 0, error = 0;
};

TEST_F(ChannelTest, PushesComeUntilTheConnectionEnds) {
  const auto handler = std::make_shared<PushHandler>();
  shared::PostTaskToMail([handler] { SessionManager::GetInstance()->SetPushHandler(handler); });
  const auto answer = std::make_shared<Answer>();
  Send(
      kPushService,
      R"({"deviceType":"Windows","deviceToken":"d","bind":[{"uid":"9#tkv-guestmode","subscribeType":"quorvanecloud"}]})",
      answer, "");
  // The push is ordered only after the registration has been answered, since before that the
  // server need not know whom to send it to.
  EXPECT_TRUE(test::Becomes([&] { return answer->count; }, 1));
  services_.Order(R"({"do":"push","messages":[{"msg_type":"news"}]})");
  EXPECT_TRUE(test::Becomes([&] { return handler->units.load(); }, 1));
  EXPECT_THAT(handler->text, testing::HasSubstr("news"));
  services_.Order(R"({"do":"close_lines"})");
  EXPECT_TRUE(test::Becomes([&] { return handler->error.load(); }, kChannelClosed));
}

}  // namespace
}  // namespace xqp
