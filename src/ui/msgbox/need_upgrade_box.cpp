/*
 * Tells the user in a modal box that an upgrade is needed, and opens two service pages on a yes.
 */
#include "ui/msgbox/need_upgrade_box.h"

#include "ui/base/service_page.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

void ShowNeedUpgradeMsgBox(WindowId parent) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_LOGIN_ERR__NEED_UPGRADE");
  // The update text is given only when there is an upgrade page to open.
  box->SetButtonTexts(HasServicePage("upgrade") ? "STRID_UPDATE_UPDATE" : "", "STRID_CANCEL", "");
  box->ShowModal(parent, [](int result) {
    if (result != MsgBox::kYes) return;
    OpenServicePage("upgrade_notes");
    OpenServicePage("upgrade");
  });
}

}  // namespace ui
