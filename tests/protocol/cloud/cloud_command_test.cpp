/*
 * Runs cloud commands through a CloudCommandService against the test server. Send adds each
 * outcome to story_ as "kind:code ", with "ok" where there is no error, and WaitFor hands that
 * story over and clears it, so its order shows the order of the answers. ResultStorage writes the
 * server's time, token and cookies back into the shared context, from which later commands draw.
 */
#include "platform/base/time.h"
#include "protocol/cloud/cloud_bodies.h"
#include "protocol/cloud/cloud_replies.h"
#include "protocol/cloud/token_registry.h"
#include "tests/protocol/services_test.h"
#include "tests/support/becomes.h"

namespace protocol {
namespace {

struct ResultStorage final : cloud::CloudResultStorage {
  explicit ResultStorage(cloud::CloudContext* context) : context(context) {}
  // A negative server_time leaves the offset alone, and an empty token or empty cookies leave the
  // former ones in place. A result that brings none of them does not log the user out.
  void OnResult(const cloud::CloudContext&, const cloud::CloudCommandResult& result, int64_t server_time) override {
    if (server_time >= 0) context->time_offset = server_time - platform::NowSeconds();
    if (!result.token.empty()) context->token = result.token;
    if (!result.cookies.empty()) context->cookies = result.cookies;
  }
  // Not owned, so the context has to outlive the storage.
  cloud::CloudContext* const context;
};

class CloudCommandTest : public test::ServicesTest {
 protected:
  CloudCommandTest() {
    const auto context = std::make_shared<cloud::CloudContext>(
        cloud::CloudContext{.device_id = "device", .version_number = "1", .app_id = "10"});
    service_.SetContext(context);
    service_.SetResultStorage(std::make_shared<ResultStorage>(context.get()));
  }

  void Send(int32_t kind, const std::string& body) {
    service_.CreateCommand(kind).Execute(body, [this, kind](const cloud::CloudCommandResult& result) {
      story_ += std::to_string(kind) + ":" + (result.error ? std::to_string(result.error->code) : "ok") + " ";
      answer_ = result.body;
      ++count_;
    });
  }
  std::string WaitFor(int count) {
    // Waits for at least as many answers as expected. One too many that has arrived by then shows
    // up in the returned story.
    EXPECT_TRUE(test::Becomes([&] { return count_; }, testing::Ge(count)));
    count_ = 0;
    return std::exchange(story_, "");
  }
  std::string ReadCode() {
    const shared::Json log = shared::JsonRead(services_.Order(R"({"do":"log","match":{"kind":"sms"}})"));
    // The newest message counts, as an earlier code may be in the log too.
    return log.Find("entries")->items().back().Get("text", std::string());
  }

  CloudCommandService service_{cloud::kTavikCore};
  std::string story_;
  shared::Json answer_;
  int count_ = 0;
};

TEST_F(CloudCommandTest, CommandsGoOneAfterTheOtherWithTheServersClockAndToken) {
  // The server's clock is 9000 seconds off. The first command is refused for it, the offset is
  // taken from that answer, and the command goes out again without the caller noticing.
  services_.Order(R"({"do":"clock","seconds":9000})");
  Send(cloud::kSendSms, xqp::cloud::BuildMobileBody("13800000000"));
  Send(cloud::kCheckVerifyCode, xqp::cloud::BuildMobileVerifyBody("13800000000", "wrong", {}));
  // Kind 0 succeeds and kind 1 gets 201 for the wrong code. A failed command does not stop those
  // that follow it.
  EXPECT_EQ(WaitFor(2), "0:ok 1:201 ");
  EXPECT_EQ(services_.Count(R"("kind":"request","name":"SEND_SMS")"), 2);  // the first was refused for its time

  Send(cloud::kCheckVerifyCode, xqp::cloud::BuildMobileVerifyBody("13800000000", ReadCode(), {}));
  Send(cloud::kBind, xqp::cloud::BuildBindAccountBody("13800000000", 0, false, "{}", ""));
  EXPECT_EQ(WaitFor(2), "1:ok 3:ok ");
  xqp::cloud::SyncTagMuid bound;
  EXPECT_TRUE(xqp::cloud::ParseSyncTagMuidResult(answer_, &bound));
  EXPECT_NE(bound.muid, "");
}

TEST_F(CloudCommandTest, EveryCommandIsAnsweredOnceWhateverComes) {
  // The left side is a piece of JSON that is put into the order below, the right side the start of
  // what the first command must report.
  const std::pair<const char*, const char*> cases[] = {
      {R"("body":{"code":406})", "406"},  // a second time, too
      {R"("body":{"code":207})", "ok"},
      {R"("body":{"code":9999})", "501"},
      {R"("body":[1])", "501"},
      {R"("status":503)", "503"},
      {R"("cut":3)", "4"},
  };
  for (const auto& [answer, expected] : cases) {
    services_.Order(R"({"do":"next","service":132,"times":2,)" + std::string(answer) + "}");
    Send(cloud::kLogout, "");
    Send(cloud::kLogout, "");
    // Only the first outcome is compared. A command that is tried again uses up both ordered
    // answers, and the second command then meets an ordinary one.
    EXPECT_THAT(WaitFor(2), testing::StartsWith("6:" + std::string(expected))) << answer;
  }
  // The delay keeps the first command under way while the second waits behind it, so that
  // cancelling has to answer both kinds. Both report code 0, which is an error here and not "ok".
  services_.Order(R"({"do":"next","service":132,"delay":1})");
  Send(cloud::kLogout, "");
  Send(cloud::kLogout, "");
  service_.CancelCommands();
  EXPECT_EQ(WaitFor(2), "6:0 6:0 ");
  // Cancelling ends the commands that were there, not the service.
  Send(cloud::kLogout, "");
  EXPECT_EQ(WaitFor(1), "6:ok ");
}

}  // namespace
}  // namespace protocol
