#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ui/menu/menu_ex.h"

namespace ui {

class PhotoHelper;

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
  SenderListMenu();
  ~SenderListMenu() override;
  bool ShowMenu(Point screen, const SenderEntry& current, const std::vector<SenderEntry>& senders);
  // Before it is shown. `edit_name`: the name of the current sender; none: it is not offered.
  void SetSenderCallback(std::function<void(const SenderEntry& sender)> chosen, std::function<void()> edit_name = {});

 private:
  int AddSenderItem(const SenderEntry& sender, bool is_current);  // answers the width that it needs

  bool offers_name_ = false;
  std::vector<std::unique_ptr<PhotoHelper>> portraits_;
};

}  // namespace ui
