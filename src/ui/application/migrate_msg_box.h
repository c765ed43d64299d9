#pragma once

#include <map>
#include <set>
#include <string>

#include "engine/import/migration_context.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

// A message box with a second, smaller text.
class MigrateMsgBox final : public MsgBox {
 public:
  static constexpr char kName[] = "MigrateMsgBox";
  explicit MigrateMsgBox(std::string detail) : detail_(std::move(detail)) { SetWindowId(kName); }

 private:
  std::string GetSkinFile() const override { return "migrate_msgbox_content.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;  // scrolls a long text
  const std::string detail_;
};

// Says why the import of the earlier product's data has stopped, and offers the ways on. Closed by its cross it leaves
// everything for later. In place of an open one; owner 0: there is no window yet.
void ShowMigrateError(WindowId owner, const shared::ErrorPtr& error);
// When the import has ended: how many old mails have come into accounts that were here before, by address, and what
// could not be taken over, by name. Nothing, when there is neither.
void ShowMigrateReport(const std::map<std::string, int>& joined, const std::set<migration::Loss>& losses, size_t count);

}  // namespace ui
