#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "ui/framework/menu_window.h"
#include "ui/menu/menu_item.h"

namespace ui {

// The client's popup menu, from a list of items or from a skin, with sub-menus.
//   auto* menu = new MenuEx;
//   if (menu->Show({{.text_id = "STRID_QUIT", .chosen = Quit}}, point)) menu->AdjustPosition();
// Items without a function of their own, and those of a skin, are told to one callback for all of them.
// It deletes itself. The first menu keeps the focus and hands the keys to the innermost one. Locking the client
// closes it, and a locked client opens none.
class MenuEx : public CMenuWnd {
 public:
  using ClickCallback = std::function<void(const std::string& name, const std::string& id)>;
  using ShowCallback = std::function<void(MenuEx* menu)>;

  explicit MenuEx(MenuEx* parent = nullptr);
  explicit MenuEx(WindowId owner);  // where the active window goes with the focus, and would take the menu along

  // Make the menu, hidden. 0: the object ends by itself.
  WindowId Show(const MenuItems& items, Point screen, Alignment alignment = kDownward,
                const std::string& skin_file = "menu_frame.xml");
  WindowId Init(const std::string& skin_file, Point screen, Alignment alignment = kDownward);
  void AdjustPosition() override;  // places and shows it

  // Sub-menus take these over.
  void SetCallback(ClickCallback callback) { click_callback_ = std::move(callback); }
  void SetShowCallback(ShowCallback callback) { show_callback_ = std::move(callback); }  // to check or hide items
  void SetShownWhenLocked(bool shown) { shown_when_locked_ = shown; }  // only for one with nothing of the user's

  void AddSubMenu(const std::string& item_name, const std::string& skin_file);
  void InsertItem(int index, const std::string& name, const std::string& id, const std::string& text,
                  const std::string& icon = {});
  void InsertSeparator(int index);
  void AppendItem(const std::string& name, const std::string& id, const std::string& text,
                  const std::string& icon = {});
  void AppendSeparator();
  void ShowControlByName(std::string_view name);
  static void RunWhenClosed(std::function<void()> task);  // at once when none is open; else behind what was chosen
  MenuEx* GetSubMenu() const { return sub_menu_; }        // the one that is open; null

  WindowId Create(const WindowOptions& options) override;
  Control* CreateControl(const std::string& element) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;
  void OnShow(bool shown) override;

 protected:
  virtual bool OnItemMouseEnter(const EventArgs& args);
  virtual bool OnItemClick(const EventArgs& args);
  virtual MenuEx* CreateSubMenu() { return new MenuEx(this); }
  void OnFinalMessage() override;

 private:
  ListBox* GetList() const;                                // null: the skin has none
  void AddItem(int index, const MenuItemAttribute& item);  // -1: at the end
  void AttachHandlers(Control* item);
  void AttachHandlersBelow(Box* box);
  bool Unfolds(const Control* item) const;
  void OpenSubMenu(Control* item);
  void CloseSubMenu();
  void PlaceBesideParent();
  bool OnOwnKey(const platform::KeyEvent& event);
  MenuEx* GetRootMenu();

  MenuEx* const parent_;  // its window owns this one's
  MenuEx* sub_menu_ = nullptr;
  WeakReference<Control> open_item_;
  std::map<std::string, std::string> skin_sub_menus_;  // by the name of the item
  bool shown_when_locked_ = false;
  bool chosen_ = false;  // of the first menu: an item was reported
  ClickCallback click_callback_;
  ShowCallback show_callback_;
};

}  // namespace ui
