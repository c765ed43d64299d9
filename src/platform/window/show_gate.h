#pragma once

#include <string>
#include <vector>

#include "platform/window/window.h"

// For who has to keep all windows of the program off the screen, whoever shows them.
namespace platform {

class ShowGate {
 public:
  virtual ~ShowGate() = default;
  virtual bool LetsPass(WindowId id, Show how) = 0;  // asked by every ShowWindow. False: nothing happens
  virtual bool LetsDialogsPass() const = 0;          // those for files and printing. False: they are cancelled
};
void SetShowGate(ShowGate* gate);  // null: none
bool MayShowDialog();

// Every program of the desktop reads the titles, also those of hidden windows. All windows have this one until the next
// call; "" gives each its own again.
void ReplaceTitles(const std::string& title);

std::vector<WindowId> GetWindows();  // the oldest first, so owners before what they own

}  // namespace platform
