#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/contacts/contact_import.h"
#include "ui/base/form_window.h"

namespace ui {

enum class ContactFileKind { kVCard, kCsv };

// Imports contacts from files, into a group if the user likes. There is one such window. UI thread.
void ShowContactImportWindow(WindowId parent, ContactFileKind kind, std::vector<std::string> files = {});

class ContactImportWindow final : public FormWindow {
 public:
  static constexpr char kName[] = "ContactImportWindow";
  explicit ContactImportWindow(ContactFileKind kind);

  void SetFiles(std::vector<std::string> paths);  // as if they were chosen

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void ChooseFile();
  void ShowGroupMenu();
  void CreateGroup();
  void SetGroup(const std::string& id, const std::string& text);

  // The steps, in the order in which they run.
  void Import();
  void AskGroup(const std::function<void(int64_t group)>& go_on);
  void DidImport(const shared::ErrorPtr& error, int64_t imported, int64_t failed);

  const ContactFileKind kind_;
  std::vector<std::string> paths_;
  std::string file_group_;  // the name of a single file
  std::unique_ptr<qx::ContactImport> import_;
};

}  // namespace ui
