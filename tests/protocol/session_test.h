#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/sockets/trust.h"
#include "protocol/base/operation_manager.h"
#include "protocol/base/session_manager.h"
#include "protocol/base/session_services.h"
#include "protocol/imap/imap_operations.h"
#include "tests/peers/certificates.h"

namespace test {

template <class Result>
struct Answer {
  mail::ErrorCode code = mail::ErrorCode::None;
  std::string text;
  Result result;
  int count = 0;  // of answers
};

// Runs operations as the client does, and ends all sessions afterwards.
class SessionTest : public testing::Test {
 protected:
  SessionTest() {
    platform::SetExtraCaFile(CertificateAuthority::Get().file());
    mail::GetSessionServices() = {};
  }
  ~SessionTest() override { mail::AsyncMailOperationManager::Shutdown(); }

  // The answer lives as long as the test, and is filled when it comes.
  template <class Result>
  std::shared_ptr<Answer<Result>> Start(std::shared_ptr<mail::OperationWithResult<Result>> operation) {
    auto answer = std::make_shared<Answer<Result>>();
    operation->SetCallback([answer](const shared::ErrorPtr& error, Result result) {
      answer->code = mail::CodeOf(error);
      answer->text = error ? error->description : "";
      answer->result = std::move(result);
      ++answer->count;
    });
    last_id_ = manager_->Add(std::move(operation));
    return answer;
  }
  template <class Operation>
  auto Run(std::shared_ptr<Operation> operation) {
    auto answer = Start(ToBase(operation.get(), operation));
    EXPECT_TRUE(RunUntil([&] { return answer->count > 0; }, 30000));
    return std::move(*answer);
  }

  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  mail::AsyncMailOperationManager* manager_ = mail::GetIMAPOperationManager();  // of the protocol
  uint64_t last_id_ = 0;

 private:
  template <class Result>
  static std::shared_ptr<mail::OperationWithResult<Result>> ToBase(mail::OperationWithResult<Result>*,
                                                                   std::shared_ptr<mail::MailOperation> operation) {
    return std::static_pointer_cast<mail::OperationWithResult<Result>>(operation);
  }
};

}  // namespace test
