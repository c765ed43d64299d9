#pragma once

#include <deque>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "engine/accounts/data_folders.h"
#include "engine/import/migration_context.h"
#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Brings earlier data into the client: looks for them, lets the user choose a folder, and tells what came of it.
class LoadMailDataWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "LoadMailDataWindow";
  enum Mode {
    kEarlierProduct = 1,  // the import of `Zephyrine`
    kUseFolder = 2,       // the client works on this folder from now on
    kLoadAccounts = 3     // its accounts come to those that are there
  };

  LoadMailDataWindow(Mode mode, std::function<void()> closed);

  void DoSearch();
  // What has become of each account; it closes by itself when all of them are there.
  void ShowImported(std::vector<migration::AccountOutcome> accounts);
  bool Names(const std::string& account) const { return named_.contains(account); }  // as one that has failed
  void RunWhenClosed(std::function<void()> task) { after_.push_back(std::move(task)); }

 private:
  enum State { kSearch, kSelect, kLoadQuorvane, kLoadZephyrine, kRestart, kSuccess, kFailure, kExist, kStateCount };

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnCloseRequest() override;
  void OnFinalMessage() override;

  // The steps, in the order in which they run.
  void DidSearch(const std::vector<std::string>& folders);
  void OnPathChanged();
  void LookInto(const std::string& folder);
  void BrowseForPath();
  void Load();
  void StartImport(const std::string& folder);
  void UseFolder(const std::string& folder);
  void LoadAccounts();
  void LoadNextAccount();
  void DidLoadAccount(qx::LoadedAccount result, const std::string& email);
  void ShowResult();
  bool ShowImportedAbove(WindowId owner, const std::vector<migration::AccountOutcome>& accounts);

  void EnterState(State state, const std::string& text = {});
  std::string GetTypedFolder() const;
  const char* GetNotFoundText() const;  // its id
  void ShowWrongFolder(const char* text_id);
  void ShowError(const char* text_id);
  Control* FindInPage(const char* name) const;  // of the state of now

  const Mode mode_;
  State state_ = kSearch;
  std::vector<std::string> candidates_;
  bool filling_ = false;          // the path is not the user's
  platform::WeakBinder looking_;  // into the folder that is in the field now
  platform::Timer retry_timer_;   // the earlier product still runs
  std::deque<std::string> waiting_;
  int loaded_ = 0, failed_ = 0;
  std::set<std::string> existing_, named_;
  std::function<void()> closed_;
  std::vector<std::function<void()>> after_;
};

const char* GetFaultTextId(migration::AccountFault fault);

// There is one at most. `closed` runs when it ends without having taken the client over.
void ShowLoadMailDataWindow(WindowId owner, LoadMailDataWindow::Mode mode, std::function<void()> closed);

}  // namespace ui
