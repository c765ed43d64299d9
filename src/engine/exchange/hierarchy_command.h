#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "engine/exchange/exchange_command.h"
#include "engine/exchange/folder_turns.h"

namespace qx {

// A command for the folders of an account: a list of them, or a new, renamed or deleted one. Each names the key that
// the answer to the one before it has brought, so they wait for each other. From its turn on the object has the folders
// for itself: keep it until the new key is stored. UI thread; who destroys it hears nothing more.
class HierarchyCommand {
 public:
  template <class Serializer, class Callback>
  void Run(int64_t account, Serializer command, Callback callback) {
    const auto send = [=, this] {
      Serializer attempt = command;
      attempt.sync_key = starts_over_ ? "" : GetKey(account);
      command_.Run(account, std::move(attempt), callback);
    };
    if (turn_) return send();
    constexpr const char* kFolderList = "";  // no folder's id
    FolderTurns::GetInstance()->Wait({account, kFolderList}, false, weak_.Bind([this, send](FolderTurns::Turn turn) {
      turn_ = std::move(turn);
      send();
    }));
  }
  void StartOver() { starts_over_ = true; }  // all folders are listed anew

 private:
  static std::string GetKey(int64_t account);

  bool starts_over_ = false;
  FolderTurns::Turn turn_;
  ExchangeCommand command_;
  platform::WeakBinder weak_;
};

}  // namespace qx
