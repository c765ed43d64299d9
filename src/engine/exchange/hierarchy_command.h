#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "engine/exchange/account_turns.h"
#include "engine/exchange/exchange_command.h"
#include "protocol/base/error_meaning.h"

namespace qx {

// A command for the folders of an account: a list of them, or a new, renamed or deleted one. Each names the key that
// the answer to the one before it has brought, so they wait for each other. From its turn on the object has the server
// for itself: keep it until the new key is stored. UI thread; who destroys it hears nothing more.
//
// Many servers tell of each change once, and not of the client's own. So while a command is under way no key is known:
// when its answer is lost, cannot be stored, or comes to nobody, all folders are listed anew, and until that has
// happened a change is refused as if the server did not know the key.
class HierarchyCommand {
 public:
  template <class Serializer>
  void Run(int64_t account, Serializer command, as::ExchangeRequest::Callback<typename Serializer::Result> callback) {
    const auto send = [=, this] {
      Serializer attempt = command;
      attempt.sync_key = std::exchange(starts_over_, false) ? "" : GetKey(account);
      lists_all_ = !IsKey(attempt.sync_key);
      SetKey(account, "", weak_.Bind([=, this](bool stored) {
        if (stored) return Send(account, attempt, callback);
        SetKey(account, attempt.sync_key, [](bool) {});
        callback(nullptr, shared::MakeDatabaseError(0, "qx::HierarchyCommand", "The key cannot be stored."));
      }));
    };
    if (turn_) return send();
    constexpr const char* kFolderList = "";  // no folder's id
    AccountTurns::GetInstance()->Wait(account, {kFolderList}, true, weak_.Bind([this, send](AccountTurns::Turn turn) {
      turn_ = std::move(turn);
      send();
    }));
  }
  void StartOver() { starts_over_ = true; }  // the next one lists all folders anew
  bool lists_all() const { return lists_all_; }

 private:
  template <class Serializer>
  void Send(int64_t account, const Serializer& command,
            const as::ExchangeRequest::Callback<typename Serializer::Result>& callback) {
    using Result = typename Serializer::Result;
    constexpr int kDone = 1, kUnknownKey = 9;
    if (lists_all_ && command.command() != as::kFolderSync) {
      const auto refusal = std::make_shared<Result>();
      refusal->status = kUnknownKey;
      return callback(refusal, nullptr);
    }
    command_.Run(account, command, [=](const std::shared_ptr<Result>& answer, const shared::ErrorPtr& error) {
      const bool is_done = answer && answer->status == kDone && !answer->sync_key.empty();
      const bool is_lost = error && mail::IsAnswerLost(*error);
      if (!is_done && !is_lost) SetKey(account, command.sync_key, [](bool) {});
      callback(answer, error);
    });
  }

  static bool IsKey(const std::string& key) { return !key.empty() && key != "0"; }
  static std::string GetKey(int64_t account);
  static void SetKey(int64_t account, const std::string& key, const std::function<void(bool stored)>& done);

  bool starts_over_ = false, lists_all_ = false;
  AccountTurns::Turn turn_;
  ExchangeCommand command_;
  platform::WeakBinder weak_;
};

}  // namespace qx
