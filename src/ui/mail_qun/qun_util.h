#pragma once

// Mail groups, as windows show and change them: one address of the maker's mail, behind which many people stand. They
// belong to the cloud account. MailQunPage (mail_qun_page.h) is the page of one of them in the contacts tab; the others
// are small windows: CreateQunWindow and JoinToQunWindow (qun_forms.h), CreateQunSuccessWindow and QunProfileWindow
// (qun_windows.h), SendInviteMailWindow. What they all do to a group goes through the flows of
// engine/cloud/qun_flows.h, and shows when the observers hear of it. UI thread.

#include <functional>
#include <string>

#include "engine/cloud/qun_service.h"
#include "entity/contact.h"
#include "platform/base/timer.h"
#include "ui/framework/window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"

namespace ui {

std::string GetQunDomain();  // "@groups.example", of new ones
bool IsQunAddress(const std::string& address);

int64_t FindMyAccount(const std::string& address);     // whose login name this is; 0: none
bool IsOwnQun(const entity::QunProfile& profile);      // the user may change it
std::string GetQunAvatar(const std::string& address);  // the web address of its portrait; "": none
std::string FormatNamedAddress(const std::string& name, const std::string& address);  // "Name"<a@b>

void ShowQunBox(WindowId owner, int icon, const char* text_id);
void AskQun(WindowId owner, const std::string& question, std::function<void()> yes);
void ShowCloudLogin(WindowId owner);

// Something that may take long: a moment later its window waits, and shows so.
class QunWait {
 public:
  ~QunWait() { Stop(); }
  void Start(Window* window);
  void Stop();

 private:
  platform::Timer delay_;
  WeakReference<ToastWindow> toast_;
};

}  // namespace ui
