#include "ui/msgbox/need_upgrade_box.h"

#include "ui/base/web_page_setting.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

void ShowNeedUpgradeMsgBox(WindowId parent) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_LOGIN_ERR__NEED_UPGRADE");
  box->SetButtonTexts(HasWebPageSetting("DownloadPageUrl") ? "STRID_UPDATE_UPDATE" : "", "STRID_CANCEL", "");
  box->ShowModal(parent, [](int result) {
    if (result != MsgBox::kYes) return;
    OpenWebPageSetting("UpgradeNotesUrl");
    OpenWebPageSetting("DownloadPageUrl");
  });
}

}  // namespace ui
