#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/framework/virtual_list_box.h"

namespace ui {

// The user's mail groups, or those that a search has found. One of them is selected.
class MailQunList final : public VListBox2 {
 public:
  explicit MailQunList(std::function<void(const std::string& address)> selected);  // "": there is none

  // Those of the cache, or of them only `found`. The selected one stays when it is still there.
  void Refill(const std::vector<std::string>* found);
  void Select(const std::string& address);  // tells it
  const std::string& GetSelected() const { return selected_; }
  bool IsEmpty() const { return quns_.empty(); }

 private:
  Control* CreateElement() override;
  void FillElement(Control* element, int index) override;
  int GetDataCount() const override { return static_cast<int>(quns_.size()); }
  void OnArrowKeyDown(int key) override;

  const std::function<void(const std::string& address)> tell_;
  std::vector<std::string> quns_;  // addresses, sorted by name
  std::string selected_;
  bool searching_ = false;
};

}  // namespace ui
