#pragma once

#include <string>

#include "ui/framework/box.h"

// The tools of the mail editor: those that find no room in the tool bar stand in a window of their own.
namespace ui {

// They stand in this order. 7, 9, 11, 18 and 26 are the lines between them.
enum ToolbarButton : int {
  kToolAttachment,
  kToolPicture,
  kToolScreenshot,
  kToolFaces,
  kToolTable,
  kToolSignature,
  kToolBrush,
  kToolFont = 8,
  kToolFontSize = 10,
  kToolBold = 12,
  kToolLink = 27,
  kToolMore,
  kToolbarButtonCount
};
Control* GetToolbarButtonByKind(const Box* container, int kind);  // null: none
bool IsToolbarSplitLine(int kind);

// Shows what the editor's page tells of the text at the caret, as a JSON object. Anything else changes nothing.
void ShowToolbarState(const Box* container, const std::string& json);

}  // namespace ui
