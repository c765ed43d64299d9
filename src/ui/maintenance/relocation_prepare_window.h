#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "engine/care/enum_files.h"
#include "storage/app/relocation_storage.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Looks whether the client's data can move to a folder, and has the client start anew to move them.
class RelocationPrepareWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "RelocationPrepareWindow";
  enum State { kChecking, kEnough, kStrained, kScarce, kInvalid, kStateCount };

  explicit RelocationPrepareWindow(const std::string& folder);
  void Start();

 private:
  using Account = storage::RelocationInfo::Account;
  static std::vector<Account> LoadAccountPaths();  // QX_DB

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnFinalMessage() override;

  // The steps, in the order in which they run.
  void OnAccountsLoaded(const std::vector<Account>& accounts);
  bool ChooseSubfolder(const std::vector<Account>& accounts);  // the data never mix with other files
  bool IsAllowed(const std::vector<Account>& accounts) const;
  void MeasureNext();
  void OnMeasured(int64_t bytes);
  void EvaluateCapacity();

  void SetState(State state);
  void Refuse(const char* reason_id);
  void StartRelocation();
  void ReSelect();

  std::string destination_;
  std::string made_folder_;
  bool started_ = false;
  int64_t required_bytes_ = 0;
  std::deque<Account> pending_;  // on other disks
  std::vector<std::string> account_folders_;
  std::unique_ptr<qx::EnumFiles> size_calculator_;
};

void ShowRelocationPrepareWindow(WindowId owner, const std::string& folder);
void ChooseRelocationFolder();  // asks for one first

}  // namespace ui
