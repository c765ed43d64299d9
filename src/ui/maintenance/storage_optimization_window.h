#pragma once

#include <functional>
#include <string>

#include "storage/app/relocation_storage.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Compacts the databases while nothing else uses them, and says what came of it.
class StorageOptimizationWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "StorageOptimizationWindow";

  // kind, value: see storage::VacuumAsRequested. `closed` runs after the window.
  StorageOptimizationWindow(std::function<void()> closed, int kind, std::string value);

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnFinalMessage() override;
  void Optimization();
  void OnOptimized(bool done);

  const std::function<void()> closed_;
  const int kind_;
  const std::string value_;
  bool failed_ = false;  // "btn_ok" tries again
};

void ShowStorageOptimizationWindow(std::function<void()> closed, int kind, const std::string& value);

// For a start that only does this: it opens what windows need, and then starts the client as always.
void ShowStorageOptimization(const storage::RelocationInfo& info, int kind, const std::string& value);

}  // namespace ui
