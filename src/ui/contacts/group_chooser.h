#pragma once

#include <set>
#include <string>

#include "ui/base/form_window.h"

namespace ui {

// Lets the user say to which groups a contact belongs, beside that field of the screen. It goes when it loses the
// focus; nothing changes before its button. UI thread.
void ShowGroupChooser(WindowId parent, const Rect& field, const std::string& contact_uid);

class GroupChooser final : public FormWindow {
 public:
  static constexpr char kName[] = "GroupChooser";
  explicit GroupChooser(std::string contact_uid);
  void OnFocus(bool focused) override;

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void Store();

  const std::string contact_uid_;
  std::set<std::string> joined_;  // UIDs of its groups
};

}  // namespace ui
