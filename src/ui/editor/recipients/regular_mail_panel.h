#pragma once

#include <cstdint>

#include "ui/fields/date_box.h"
#include "ui/fields/time_box.h"
#include "ui/framework/label.h"

namespace ui {

// Where the user picks when a mail is to be sent, with a sentence that says so. Times are UTC seconds since 1970; the
// fields show local ones.
class RegularMailPanel final : public HBox {
 public:
  explicit RegularMailPanel(int64_t account) : account_(account) {}  // of the sender

  void SetAccount(int64_t account);  // another sender
  void ResetIfUntouched();           // to the next full hour, when no time was set or picked yet
  void SetTime(int64_t seconds);
  int64_t GetScheduledTime() const;

 private:
  void DoInit() override;
  void UpdatePreview();
  void ShowPreview();  // whole, or not at all
  void DidPick();

  int64_t account_;
  bool touched_ = false;
  DateBox* date_ = nullptr;
  TimeBox* time_ = nullptr;
  Label* preview_ = nullptr;
  std::string text_;  // of the preview
};

}  // namespace ui
