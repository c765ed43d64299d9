/*
 * Holds the state of the tray icon and passes its picture, text and handlers to the platform. Init
 * creates the TrayEvents that report changes; SetState and RestoreState decide which state comes
 * next, Enter adopts it and ModifyTrayIcon draws it. Being offline covers the other states, and
 * saved_state_ keeps what came before or meanwhile.
 */
#include "ui/tray/tray_icon.h"

#include "engine/lock/app_locker.h"
#include "platform/base/log.h"
#include "platform/window/tray.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/resource_package.h"
#include "ui/tray/main_tray_menu.h"
#include "ui/tray/tray_events.h"

namespace ui {
namespace {

platform::ImagePtr LoadIcon(TrayIcon::State state) {
  // In the order of State, whose value is the index: a new state needs its file at the same place.
  constexpr const char* kFiles[] = {"program/101.svg", "program/102.svg", "program/103.svg", "program/105.svg"};
  const ImageInfoPtr image = LoadImage({.path = ResolveResourcePath(kFiles[state])});
  return image ? image->animation.frames.front() : nullptr;
}

}  // namespace

// Defaulted here, where TrayEvents is a complete type, as the unique_ptr needs to delete it.
TrayIcon::TrayIcon() = default;
TrayIcon::~TrayIcon() = default;

void TrayIcon::Init() {
  if (events_) return;
  // Enter draws only once events_ is set, and Start comes last because it may already report that
  // the network is gone.
  events_ = std::make_unique<TrayEvents>(this);
  Enter(kNormal);
  events_->Start();
}

void TrayIcon::Uninit() {
  if (!events_) return;
  // The events go first, so that none of them can put the icon back after its removal.
  events_.reset();
  platform::RemoveTrayIcon();
  state_ = saved_state_ = kNormal;
}

bool TrayIcon::IsVisible() const {
  return events_ && platform::HasTray();
}

void TrayIcon::SetState(State state) {
  if (state == state_) return;
  if (state_ == kOffline) {
    saved_state_ = state;
    return;
  }
  if (state == kOffline) saved_state_ = state_;
  Enter(state);
}

void TrayIcon::RestoreState() {
  // A saved kLocked is not restored as such: Enter asks the locker itself, which may have been
  // unlocked meanwhile.
  if (state_ == kOffline) Enter(saved_state_ == kNewMail ? kNewMail : kNormal);
}

void TrayIcon::Enter(State state) {
  // Only kNormal gives way to the lock; new mail is shown on a locked client too.
  state_ = state == kNormal && qx::AppLocker::GetInstance()->IsLocked() ? kLocked : state;
  if (events_) ModifyTrayIcon();
}

// Where there is no tray yet, the icon waits for one.
void TrayIcon::ModifyTrayIcon() {
  const platform::TrayClient client = {
      .click =
          [this] {
            // A click takes the new mail mark away. While offline it only changes what
            // RestoreState will find.
            SetState(kNormal);
            Notify(&TrayIconObserver::OnTrayClick);
          },
      .double_click = [this] { Notify(&TrayIconObserver::OnTrayDoubleClick); },
      .right_click = [this] { Notify(&TrayIconObserver::OnTrayRightClick); },
      .tray_gone = [this] { Notify(&TrayIconObserver::OnTrayGone); },
      .menu = MainTrayMenu::GetItemsForPanel,
  };
  platform::SetTrayIcon(LoadIcon(state_), GetStringById("STRID_QUOR_VANE"), client);
}

void TrayIcon::Notify(void (TrayIconObserver::*event)()) {
  observers_.Notify([event](TrayIconObserver& observer) { (observer.*event)(); });
}

bool TrayIcon::ShowBalloonTip(const std::string& title, const std::string& text, int timeout_ms) {
  if (platform::ShowTrayMessage(title, text, timeout_ms)) return true;
  LOG(ERROR) << "Balloon tip fails to show.";
  return false;
}

}  // namespace ui
