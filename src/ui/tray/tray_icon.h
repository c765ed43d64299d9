#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/base/exit_manager.h"
#include "platform/base/observer_list.h"

namespace ui {

// The client's icon in the desktop's tray. It follows new mail, the lock, the network and the proxy by itself; what a
// click does is up to its observers. Many desktops have no tray: ask IsVisible before hiding a window in it. UI thread.
class TrayIcon {
 public:
  enum State { kNormal = 0, kNewMail = 1, kLocked = 2, kOffline = 3 };
  class TrayIconObserver {
   public:
    virtual ~TrayIconObserver() = default;
    virtual void OnTrayClick() {}
    virtual void OnTrayDoubleClick() {}
    virtual void OnTrayRightClick() {}
  };

  static TrayIcon* GetInstance() { return platform::Lazy<TrayIcon>::Get(); }
  void Uninit();

  void AddObserver(TrayIconObserver* observer) { observers_.Add(observer); }
  void RemoveObserver(TrayIconObserver* observer) { observers_.Remove(observer); }

  bool IsVisible() const;      // the user can click on it now
  void SetState(State state);  // while it is kOffline, only remembered for RestoreState
  void RestoreState();         // leaves kOffline
  State state() const { return state_; }

  bool ShowBalloonTip(const std::string& title, const std::string& text, int timeout_ms);

 private:
  State state_ = kNormal;
  platform::ObserverList<TrayIconObserver> observers_;
};

inline TrayIcon* GetTrayIcon() {
  return TrayIcon::GetInstance();
}
void InitTrayIcon();  // once skins and texts are loaded

}  // namespace ui
