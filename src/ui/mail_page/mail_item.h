#pragma once

#include <functional>
#include <string>

#include "platform/base/timer.h"
#include "ui/framework/label.h"
#include "ui/mail_commands/mail_model.h"

namespace ui {

// One line of the mail list. The list fills it anew for each row that comes into view, so every fill sets all of it. It
// tells clicks, and leaves what they mean to the list.
class MailItem final : public OptionBox {
 public:
  // Members: the mails of the row, the newest first; one for a plain mail.
  void ShowRow(const MailInfoPtr& row, const entity::MailMetas& members, const std::string& shown_mailbox,
               int64_t send_state);
  void ShowSearchResult(const MailInfoPtr& row, const cache::SearchResultEntity& result);
  void SetSelected(bool selected, bool list_has_focus);
  void SetShowPhoto(bool show);
  void ShowNothing();  // the row is not listed yet
  void RefreshTime();

  const MailInfoPtr& GetRow() const { return row_; }
  // Whose photo it shows: a firm's own, else that of an address, in lower case. Neither for a letter alone.
  struct PortraitOwner {
    std::string address, merchant;
    auto operator<=>(const PortraitOwner&) const = default;
  };
  const PortraitOwner& GetPortraitOwner() const { return portrait_owner_; }
  void ShowPortrait(const std::string& path);  // "": the letter
  void SetOnStarChanged(std::function<void(MailItem* item, bool starred)> callback) { on_star_ = std::move(callback); }

  bool Activate() override;
  void SetFocus() override;
  void HandleMessage(const EventArgs& args) override;

 protected:
  void DoInit() override;
  bool IsTabStop() const override { return false; }

 private:
  void ShowFlags(const entity::MailMetas& members, const std::string& shown_mailbox, int64_t send_state);
  void ShowTexts(const entity::MailMetas& members);
  void ShowScheduled(const entity::MailMetaPtr& face, int64_t send_state);
  void SetPortrait(const std::string& address, const std::string& merchant, const std::string& name);
  void UpdateStar();
  void OnPointerMoved(bool inside);
  Label* GetLabel(const char* name) const { return static_cast<Label*>(FindSubControl(name)); }
  void Show(const char* name, bool visible) const { FindSubControl(name)->SetVisible(visible); }

  MailInfoPtr row_;
  PortraitOwner portrait_owner_;
  std::string portrait_letter_;
  std::string full_time_;
  platform::Timer tip_;
  bool show_photo_ = true, star_allowed_ = false, on_time_ = false;
  CheckBox* star_ = nullptr;
  std::function<void(MailItem*, bool)> on_star_;
};

}  // namespace ui
