#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "engine/care/enum_files.h"
#include "storage/app/relocation_storage.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Moves the client's data while nothing else of it runs: the accounts one after the other, then the rest. Then the
// client starts as always.
class RelocationWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "RelocationWindow";

  RelocationWindow(const storage::RelocationInfo& info, const std::string& destination);
  void Start();

 private:
  using Account = storage::RelocationInfo::Account;
  enum Page { kProgress, kRollback, kFinish, kPageCount };

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnCloseRequest() override;

  // The steps, in the order in which they run.
  void Next();
  void MeasureCurrent();
  void OnCurrentMeasured(int64_t bytes);
  void MoveCurrent();
  void OnItemDone(bool moved);
  void RelocationOthers();
  void MeasureOthers();
  void OnOthersMeasured(int64_t bytes);
  void OnOthersMoved(bool moved);
  void ShowFinish();

  bool IsOnTargetDisk(const std::string& folder) const;
  bool HasRoom() const;  // for the item
  void SetPage(Page page);
  void ShowItem(const std::string& text);
  void SetItemSize(int64_t bytes);
  void SetDone(int64_t bytes);
  void AskStop();
  void OnStopAnswer(int result);

  const std::string destination_;
  std::deque<Account> queue_;
  std::vector<std::string> left_out_;  // folders of accounts: the rest of the data goes without them
  Account current_;
  int succeeded_ = 0, index_ = 0, total_ = 0;
  bool others_failed_ = false, cancelled_ = false, lacked_room_ = false;
  int64_t item_bytes_ = 0;
  Page page_ = kProgress;
  std::unique_ptr<qx::EnumFiles> work_;
};

// For a start that only moves the data: it opens what windows need. destination "": the data cannot go there.
void ShowRelocation(const storage::RelocationInfo& info, const std::string& destination);

}  // namespace ui
