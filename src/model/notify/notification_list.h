#pragma once

#include <utility>

#include "platform/base/observer_list.h"
#include "shared/thread_check.h"

namespace notify {

// The observers of one source of events, called in the order in which they came. UI thread.
template <class AnObserver>
class NotificationList {
 public:
  using Observer = AnObserver;
  void AddObserver(Observer* observer) {
    shared::CheckThread(shared::QX_MAIN);
    observers_.Add(observer);
  }
  void RemoveObserver(Observer* observer) {
    shared::CheckThread(shared::QX_MAIN);
    observers_.Remove(observer);
  }
  // Notify(&Observer::OnMailsMoved, mails)
  template <class... Parameters, class... Args>
  void Notify(void (Observer::*event)(Parameters...), const Args&... args) {
    shared::CheckThread(shared::QX_MAIN);
    observers_.Notify([&](Observer& observer) { (observer.*event)(args...); });
  }

 private:
  platform::ObserverList<Observer> observers_;
};

}  // namespace notify
