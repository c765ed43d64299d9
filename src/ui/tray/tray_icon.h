#pragma once

#include <memory>
#include <string>

#include "platform/base/exit_manager.h"
#include "platform/base/observer_list.h"

namespace ui {

class TrayEvents;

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
    virtual void OnTrayGone() {}  // after IsVisible said yes: what was hidden in it is out of reach
  };

  static TrayIcon* GetInstance() { return platform::Lazy<TrayIcon>::Get(); }
  void Init();
  void Uninit();

  void AddObserver(TrayIconObserver* observer) { observers_.Add(observer); }
  void RemoveObserver(TrayIconObserver* observer) { observers_.Remove(observer); }

  bool IsVisible() const;      // the user can click on it now
  void SetState(State state);  // while it is kOffline, only remembered for RestoreState
  void RestoreState();         // leaves kOffline
  State state() const { return state_; }

  bool ShowBalloonTip(const std::string& title, const std::string& text, int timeout_ms);  // false: there is no tray

 private:
  friend class platform::Lazy<TrayIcon>;
  TrayIcon();
  ~TrayIcon();

  void Enter(State state);
  void ModifyTrayIcon();
  void Notify(void (TrayIconObserver::*event)());

  State state_ = kNormal, saved_state_ = kNormal;
  std::unique_ptr<TrayEvents> events_;  // from Init to Uninit
  platform::ObserverList<TrayIconObserver> observers_;
};

inline TrayIcon* GetTrayIcon() {
  return TrayIcon::GetInstance();
}

// Once skins and texts are loaded. It asks the desktop and waits for the answer, so the first window is painted before.
inline void InitTrayIcon() {
  GetTrayIcon()->Init();
}

}  // namespace ui
