#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "ui/menu/menu_ex.h"

namespace ui {

// An address from which an account writes.
struct SenderEntry {
  int64_t account = 0;
  std::string address;
  friend bool operator==(const SenderEntry&, const SenderEntry&) = default;
};

// The addresses of all accounts, each with its portrait. As every menu it is made with `new`, gets its callback and
// deletes itself.
class SenderListMenu final : public MenuEx {
 public:
  bool ShowMenu(Point screen, const SenderEntry& current, const std::vector<SenderEntry>& senders);
  void SetSenderCallback(std::function<void(const SenderEntry& sender)> chosen);

 private:
  int AddSenderItem(const SenderEntry& sender, bool is_current);  // answers the width that it needs
  void SetPhoto(const std::string& address, const std::string& path);

  std::multimap<std::string, WeakReference<Control>> portraits_;  // by address
  notify::PhotoNotificationDelegate photos_;
};

}  // namespace ui
