/*
 * Gives Exchange tests a network thread, a loop for the answers, and Ask, which runs one command
 * to its end. A derived fixture fills server_ and calls StartNetwork before the first Ask.
 */
#pragma once

#include <gmock/gmock.h>

#include <semaphore>

#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/sockets/trust.h"
#include "protocol/exchange/exchange_request.h"
#include "shared/version.h"
#include "tests/peers/certificates.h"

namespace as {

// A loop for the answers and a thread for the network, as the client has them.
class ExchangeTest : public testing::Test {
 protected:
  // The map leads a "host:port" to the address that is really connected to. The extra authority is
  // set before the network starts, so the test servers' certificates are accepted.
  void StartNetwork(const std::map<std::string, std::string>& host_map = {}) {
    shared::SetAppVersionGetter(shared::CurrentModuleVersionGetter);
    platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
    ASSERT_TRUE(network_.Start([&] { platform::http::Start(host_map); }));
    std::binary_semaphore ready(0);
    network_.runner()->Post([&] { ready.release(); });
    ready.acquire();
  }
  // The setting does not belong to the fixture and would outlast it.
  ~ExchangeTest() override { platform::SetExtraCaFile(""); }

  // Null with `error_`.
  template <class Command>
  std::shared_ptr<typename Command::Result> Ask(std::shared_ptr<Command> command) {
    // A copy, so later changes to server_ reach only later commands.
    if (!command->server) command->server = std::make_shared<entity::ActiveSyncServerConfig>(server_);
    std::shared_ptr<typename Command::Result> answer;
    int answers = 0;
    std::unique_ptr<ExchangeRequest> request;
    const auto take = [&](std::shared_ptr<typename Command::Result> result, const shared::ErrorPtr& error) {
      ++answers;
      answer = std::move(result);
      error_ = error;
      request.reset();  // as a flow does that goes on
    };
    request = std::make_unique<ExchangeRequest>(command, take);
    request->SetErrorHandler(handler_);
    request->Start();
    // The callback destroys the request, so it must not come while Start is still running.
    EXPECT_EQ(answers, 0);
    EXPECT_TRUE(test::RunUntil([&] { return answers > 0; }, 30'000));
    EXPECT_EQ(answer == nullptr, error_ != nullptr);
    return answer;
  }
  template <class Command>
  std::shared_ptr<typename Command::Result> Ask(Command command) {
    return Ask(std::make_shared<Command>(std::move(command)));
  }

  platform::PlainLoop loop_;
  platform::Thread network_{"cloud", platform::Thread::kIo};
  entity::ActiveSyncServerConfig server_;
  ExchangeHTTPErrorHandler* handler_ = nullptr;
  shared::ErrorPtr error_;
};

}  // namespace as
