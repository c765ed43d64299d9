#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "engine/exchange/exchange_command.h"
#include "engine/exchange/folder_turns.h"
#include "protocol/base/error_meaning.h"

namespace qx {

// A command for the folders of an account: a list of them, or a new, renamed or deleted one. Each names the key that
// the answer to the one before it has brought, so they wait for each other. From its turn on the object has the folders
// for itself: keep it until the new key is stored. UI thread; who destroys it hears nothing more.
//
// Not every server tells a client of its own changes once more. So while one is under way no key is stored, and after a
// lost answer none is known: then all folders are listed anew, and until that has happened a change is refused as if
// the server did not know the key.
class HierarchyCommand {
 public:
  template <class Serializer, class Callback>
  void Run(int64_t account, Serializer command, Callback callback) {
    const auto send = [=, this] {
      Serializer attempt = command;
      attempt.sync_key = starts_over_ ? "" : GetKey(account);
      lists_all_ = !IsKey(attempt.sync_key);
      if (attempt.command() == as::kFolderSync) return command_.Run(account, std::move(attempt), callback);
      StoreKey(account, "", weak_.Bind([=, this](bool) { Change(account, attempt, callback); }));
    };
    if (turn_) return send();
    constexpr const char* kFolderList = "";  // no folder's id
    FolderTurns::GetInstance()->Wait({account, kFolderList}, false, weak_.Bind([this, send](FolderTurns::Turn turn) {
      turn_ = std::move(turn);
      send();
    }));
  }
  void StartOver() { starts_over_ = true; }  // all folders are listed anew
  bool lists_all() const { return lists_all_; }

 private:
  template <class Serializer>
  void Change(int64_t account, const Serializer& command,
              const as::ExchangeRequest::Callback<typename Serializer::Result>& callback) {
    using Result = typename Serializer::Result;
    constexpr int kDone = 1, kUnknownKey = 9;
    if (!IsKey(command.sync_key)) {
      const auto refusal = std::make_shared<Result>();
      refusal->status = kUnknownKey;
      return callback(refusal, nullptr);
    }
    command_.Run(account, command,
                 [=, key = command.sync_key](const std::shared_ptr<Result>& answer, const shared::ErrorPtr& error) {
                   if (error && mail::IsAnswerLost(*error)) {
                     ForgetKey(account);
                   } else if (!answer || answer->status != kDone || answer->sync_key.empty()) {
                     StoreKey(account, key, {});
                   }
                   callback(answer, error);
                 });
  }

  static bool IsKey(const std::string& key) { return !key.empty() && key != "0"; }
  static std::string GetKey(int64_t account);
  static void StoreKey(int64_t account, const std::string& key, std::function<void(bool stored)> done);
  static void ForgetKey(int64_t account);  // that is known; none is stored

  bool starts_over_ = false, lists_all_ = false;
  FolderTurns::Turn turn_;
  ExchangeCommand command_;
  platform::WeakBinder weak_;
};

}  // namespace qx
