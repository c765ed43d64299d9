#pragma once

#include <functional>

#include "entity/mailbox.h"
#include "platform/base/timer.h"
#include "ui/framework/box.h"

namespace ui {

// The folder column of the mail page, which is pinned beside the list or comes out on demand, and the header that says
// above the list where the user is while the column is away. A member of the page whose controls it is given.
class MailPageColumns {
 public:
  struct Selection {
    bool is_search = false;
    entity::Mailbox mailbox;
    bool has_filters = true;  // else the bar above the list is empty
  };
  MailPageColumns(Box* page, std::function<Selection()> get_selection);

  void SetFixedThreeColumn(bool fixed);  // the user's choice, which is kept
  void ExpandFolderColumn();             // these two leave the choice as it is
  void CollapseFolderColumn();
  bool IsExpanded() const { return expanded_; }

  void SetFixedLayoutControlsVisible(bool visible);
  void ShowAccountHeader(const Selection& selection);  // only of a mailbox, and while the column is away

  // The pin of a pinned column shows only under the pointer. True: it shows.
  bool CheckPinHover(Point pointer);
  void DelayCheckPin();

 private:
  void ShowTopView(bool search);

  const std::function<Selection()> get_selection_;
  Control *const folder_column_, *const splitter_, *const mailbox_bar_, *const pin_, *const list_bar_;
  Box* const top_view_;
  bool expanded_ = true;
  platform::Timer pin_check_;
};

}  // namespace ui
