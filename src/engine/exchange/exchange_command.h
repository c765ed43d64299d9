#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "platform/base/weak.h"
#include "protocol/exchange/exchange_request.h"

namespace qx {

// Of an error for which no server was reached; of one that did not answer see mail::kNoAnswerDomain.
inline constexpr char kNeverSentDomain[] = "Exchange connection";

// Sends a command to the server of an account, and again when what it was refused for could be repaired: the server has
// moved, or wants the client to accept a new policy. The account hears what became of its login. UI thread; who
// destroys it hears nothing more.
class ExchangeCommand final : public as::ExchangeHTTPErrorHandler {
 public:
  // Answers once, either way: there is a result, or an error. For one command after the other.
  template <class Serializer>
  void Run(int64_t account, Serializer command, as::ExchangeRequest::Callback<typename Serializer::Result> callback) {
    using Result = typename Serializer::Result;
    account_ = account;
    repeats_ = 0;
    may_log_in_ = false;
    may_come_twice_ = command.command() & (as::kSync | as::kPing | as::kItemOperations);
    fail_ = [callback](const shared::ErrorPtr& error) { callback(nullptr, error); };
    send_ = [this, command = std::move(command), callback = std::move(callback)](const as::ServerPtr& server) {
      const auto attempt = std::make_shared<Serializer>(command);
      attempt->server = server;
      request_ = std::make_unique<as::ExchangeRequest>(
          attempt, [this, callback](std::shared_ptr<Result> result, const shared::ErrorPtr& error) {
            if (error || !result) return DidFail(error);
            if (!IsAccepted(result->status)) return;
            const auto answer = callback;  // it may delete this
            answer(std::move(result), nullptr);
          });
    };
    Send();
  }

 private:
  bool HandleHttpError(const http::Fetcher& fetcher) override;
  void Send();
  bool IsAccepted(int status);  // false: the command goes out again
  void DidFail(const shared::ErrorPtr& error);
  std::function<void(bool repaired)> ThenRepeat(const shared::ErrorPtr& error);
  void Fail(const shared::ErrorPtr& error);

  int64_t account_ = 0;
  int repeats_ = 0;
  bool may_log_in_ = false;  // though the server has refused it before
  as::ServerPtr server_;     // that was asked
  bool has_answered_ = false;
  bool may_come_twice_ = false;  // it changes nothing, or its key says to the server which answer has come
  std::function<void(const as::ServerPtr& server)> send_;
  std::function<void(const shared::ErrorPtr& error)> fail_;
  std::unique_ptr<as::ExchangeRequest> request_;
  platform::WeakBinder weak_;
};

}  // namespace qx
