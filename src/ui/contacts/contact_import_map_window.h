#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/base/form_window.h"

namespace ui {

// Answers once, with a qx::ContactField for each column, or with none when the user gives up.
using ContactFieldsCallback = std::function<void(std::vector<int> fields)>;

// Asks which column of a table holds what. When their names say it all, it answers without being shown. UI thread.
void CreateAndShowContactImportMapWindow(WindowId parent, const std::vector<std::string>& columns,
                                         ContactFieldsCallback answer);

// The guess for each column. Name (or each part of it), company, department and title are taken once.
std::vector<int> GuessContactFields(const std::vector<std::string>& columns);

class ContactImportMapWindow final : public FormWindow {
 public:
  static constexpr char kName[] = "ContactImportMapWindow";
  ContactImportMapWindow(std::vector<std::string> columns, std::vector<int> fields, ContactFieldsCallback answer);
  ~ContactImportMapWindow() override;

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void AddRow(size_t column);
  void ShowField(size_t column);
  void ShowMenu(size_t column);
  void Answer(std::vector<int> fields);

  const std::vector<std::string> columns_;
  std::vector<int> fields_;
  ContactFieldsCallback answer_;  // null: given
};

}  // namespace ui
