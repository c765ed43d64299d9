#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "ui/framework/window.h"

namespace ui {

class Box;
class EditorView;
class MenuEx;

// The tools of a page that edits text, and their menus. Those that find no room go into a window of their own
// (popups/toolbar_more_window.h). UI thread.
class EditToolbar final : public SupportWeakCallback {
 public:
  using PicturesCallback = std::function<void(const std::vector<std::string>& paths)>;

  // "box_toolbar" of the window, which includes "mail_write_window/edit_tools.xml". `absent`: tools that this page has
  // no use for (ToolbarButton). `add_pictures`: to be put at the caret.
  EditToolbar(Window* window, std::set<int> absent, PicturesCallback add_pictures);
  void SetView(EditorView* view) { view_ = view; }

  bool OnClick(const EventArgs& args);      // true: it was a tool of the text
  void ShowState(const std::string& json);  // as the page reports it

 private:
  void Layout();
  void ShowMore();
  bool RunCommand(const std::string& name);
  bool ShowMenu(const std::string& name, Point screen);
  void ShowFontMenu(Point screen);
  void Place(MenuEx* menu, const std::string& current = {});  // the item to be marked
  void OnMenuItem(const std::string& item, const std::string& id);
  void ChoosePictures();
  void ShowFaces(Point screen);
  void ShowLinkWindow();
  void ShowTableWindow();
  Point GetPopupPoint(Control* button) const;

  Window* const window_;
  const std::set<int> absent_;
  const PicturesCallback add_pictures_;
  Box* const bar_;
  EditorView* view_ = nullptr;
  std::string state_, link_;
  std::vector<int> hidden_;    // for want of room
  std::map<int, int> widths_;  // of the tools, when they were seen last
  WeakCallbackFlag state_task_;
};

}  // namespace ui
