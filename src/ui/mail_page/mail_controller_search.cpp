#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"

namespace ui {

void MailController::BindSearchCallbacks() {}

void MailController::ClearSearchState() {}

void MailController::LoadMoreSearchResults() {
  more_available_ = false;
  UpdateListTips();
}

void MailController::RestoreFoundMails(const entity::MailMetas&) {}

}  // namespace ui
