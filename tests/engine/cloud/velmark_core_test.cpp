#include "engine/cloud/velmark_core.h"

#include <gmock/gmock.h>

#include "engine/cloud_files/upload_huge_attachment.h"
#include "engine/webmail/request_context_getter.h"
#include "model/cache/accounts.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/channel_services.h"

namespace qx {
namespace {

// The count of logins rests on this piece of a request, so it must match the peer's record
// literally.
constexpr char kLogins[] = R"("kind":"request","service":152)";

class VelmarkCoreTest : public testing::Test {
 protected:
  VelmarkCoreTest() {
    platform::SetLoopbackCounts(true);
    // The peer's settings have to be in place before the session manager is started by the next
    // line.
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    rorav::Core::GetInstance()->SetContextProvider(std::make_shared<RequestContextGetter>());
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.meta.name = account.config.Email = "anna@mail.example";
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = account.meta.email;
    server->pass = "anna";
    account.config.IMAPServerConfig = server;
    account.config.Enterprise = true;
    account_ = client_.AddAccount(std::move(account));
  }
  // Runs before the members are destroyed, so the shutdown is posted while client and services
  // still exist.
  ~VelmarkCoreTest() override {
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
  }

  // Callbacks append to the outcome, which is declared before the observer and so outlives it.
  std::string Check() {
    std::string outcome;
    VelmarkLoginObserver observer(account_,
                                  {.verified = [&] { outcome += "verified"; },
                                   .need_sms = [&](const auto& url, const auto& marker,
                                                   const auto& cookies) { outcome += url + marker + cookies; },
                                   .need_open_sms = [&] { outcome += "open sms"; },
                                   .failed = [&](const auto& message) { outcome += "failed " + message; }});
    observer.Start();
    EXPECT_TRUE(test::RunUntil([&] { return !outcome.empty(); }));
    return outcome;
  }
  std::string Upload(const std::string& path) {
    // Optional, so that an empty file name still counts as an answer.
    std::optional<std::string> outcome;
    UploadHugeAttachment upload(account_, path,
                                [&](const HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
                                  outcome = error ? "failed" : result.file_name;
                                },
                                {});
    upload.Start();
    EXPECT_TRUE(test::RunUntil([&] { return outcome.has_value(); }));
    return outcome.value_or("");
  }

  // The client is built from the profile's path and must be declared after it; it is also
  // destroyed first.
  test::ChannelServices services_;
  const test::TemporaryFolder profile_;
  test::Client client_{profile_.path()};
  int64_t account_ = 0;
};

TEST_F(VelmarkCoreTest, ASessionIsKeptUntilTheServiceRefusesIt) {
  EXPECT_EQ(Check(), "verified");
  EXPECT_EQ(Check(), "verified");
  // Two checks but one login: the second is met by the cookies kept from the first, which are also
  // found in the database below.
  EXPECT_EQ(services_.Count(kLogins), 1);
  const std::vector<std::string> cookies = cache::GetVelmarkCookies(account_);
  EXPECT_TRUE(VelmarkCore::AcceptCookies(cookies));
  EXPECT_TRUE(client_.OnDb([&] {
    std::shared_ptr<const entity::VelmarkConfig> stored;
    return storage::GetAccountConfigProvider(account_)->GetVelmarkConfig(&stored) && stored->cookies == cookies;
  }));

  const std::string path = profile_ / "film.bin";
  test::WriteText(path, "film");
  EXPECT_EQ(Upload(path), "film.bin");

  services_.Order(R"({"do":"refuse_token"})");
  // The refused upload fails, but it also ends the kept session. The next check therefore logs in
  // again, which makes two logins, and the upload works once more.
  EXPECT_EQ(Upload(path), "failed");
  EXPECT_EQ(Check(), "verified");
  EXPECT_EQ(services_.Count(kLogins), 2);
  EXPECT_EQ(Upload(path), "film.bin");
}

TEST_F(VelmarkCoreTest, WhatIsLackingIsTold) {
  services_.Order(R"({"do":"enterprise_login","user":"anna@mail.example","page":"https://mail.corp.example/sms"})");
  // The page, the marker "/sms/done" and the cookie "STEP=first", joined in the order of the
  // callback's arguments.
  EXPECT_EQ(Check(), "https://mail.corp.example/sms/sms/doneSTEP=first");
  // Starts as true, so a false right after the call proves that the callback ran at once. The
  // count of logins stays 1.
  bool ready = true;
  VelmarkContactsLogin(account_, [&](bool is_ready) { ready = is_ready; });
  EXPECT_FALSE(ready) << "at once: nobody asks again so soon";
  EXPECT_EQ(services_.Count(kLogins), 1);
  // Code 412 leads to the request to open SMS, while 500 is passed on as a failure with its code.
  services_.Order(R"({"do":"enterprise_login","user":"anna@mail.example","code":"412"})");
  EXPECT_EQ(Check(), "open sms");
  services_.Order(R"({"do":"enterprise_login","user":"anna@mail.example","code":"500"})");
  EXPECT_EQ(Check(), "failed 500");
  EXPECT_TRUE(cache::GetVelmarkCookies(account_).empty());
}

}  // namespace
}  // namespace qx
