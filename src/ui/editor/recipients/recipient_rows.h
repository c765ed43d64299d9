#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "platform/base/timer.h"
#include "ui/editor/recipients/contact_edit.h"
#include "ui/utils/value_animations.h"

namespace ui {

class Box;
class Window;

// The recipients of a mail or of a template: rows for To, Cc and Bcc, the latter two shown when they are used. With
// separate sending one row has them all, and each gets a mail of his own; each comes back to his row afterwards.
// While somebody writes elsewhere each row is one line, which says how many there are when it cannot show them all
// (recipient_rows_fold.cpp).
// The window includes "mail_write_window/recipient_rows.xml" and passes clicks on. UI thread.
class RecipientRows final : public SupportWeakCallback, private ContactEditDelegate {
 public:
  struct People {
    std::vector<entity::MailAddress> to, cc, bcc;
  };
  struct Events {
    std::function<void()> changed;                                   // by whomever
    std::function<void()> left;                                      // with Return or Tab, downwards
    std::function<void(const std::string& address)> forgotten = {};  // among those whom the user wrote to lately
  };
  RecipientRows(Window* window, Events events);

  void Add(const People& people);
  void Replace(const People& people);
  People GetPeople(bool with_typed_text = false) const;  // which is no chip yet: for a draft
  void SetSeparate(bool on);
  bool IsSeparate() const { return separate_; }

  void ConvertTypedText();  // an address that was typed last
  bool IsEmpty() const;     // nothing is typed, either
  int GetCount() const;
  void ShowBroken();                                             // the first of them, selected
  std::vector<std::string> GetBroken() const;                    // typed texts that are no addresses
  std::map<std::string, std::string> GetNamesByAddress() const;  // of those that are shown

  void AddToLast(const std::vector<entity::MailAddress>& people);  // to the row that had the focus last
  void HideEmptyRows();
  void Fold();  // unless somebody is at work there, or has just come in
  void Unfold();
  bool HasFocus() const;
  void SetFocus();
  bool OnClick(const std::string& button);  // true: it was one of these rows
  bool Owns(const Control* edit) const;

 private:
  struct Row {
    RichEdit* edit;
    Box* row;
    Box* buttons;  // null: it has none
    Control* count;
    Control* count_text;
  };

  void OnContactCountChanged(int count, RichEdit* edit) override;
  void UnfoldContactEdit(RichEdit* edit) override;
  void SetContactMenuShowing(bool showing) override { menu_shown_ = showing; }
  void OnRecentContactDeleted(const std::string& address) override;
  std::vector<RichEdit*> GetShownEdits() const;
  bool MoveOn(RichEdit* from);
  void ShowRow(const RichEdit* edit, bool shown);
  void AddTo(RichEdit* edit, const std::vector<entity::MailAddress>& people);
  std::vector<entity::MailAddress> GetFrom(const RichEdit* edit, bool with_typed_text) const;

  void InitFolding();
  void FoldAtOnce();
  void ShowCounts();
  bool IsHovered() const;
  void OnHover();
  void EnableButtons(bool enabled);
  void ShowButtons(bool shown, bool fades);
  void SetButtonsAlpha(int alpha);

  Window* const window_;
  const Events events_;
  ContactEdit contacts_;
  RichEdit *const to_, *const cc_, *const bcc_, *const each_;
  RichEdit* last_ = nullptr;
  bool separate_ = false;

  std::vector<Row> rows_;
  bool folded_ = false, buttons_shown_ = true, menu_shown_ = false;
  platform::Timer newcomers_, hover_;
  SmoothProgress fade_;
};

}  // namespace ui
