/*
 * Builds and runs popup menus that can unfold into further menus. Rows come from a skin file or
 * from MenuItemAttribute values, and both get the same handlers for pointer and click.
 * AdjustPosition brings the menu up; entering a row that unfolds makes OpenSubMenu create a child,
 * which inherits the callbacks and places itself beside its parent. Keys go down to the innermost
 * open menu, while a choice goes up to the root, which closes before the choice is carried out.
 * OnFinalMessage unlinks a child from its parent and releases the tasks that waited for the root
 * to close.
 */
#include "ui/menu/menu_ex.h"

#include <algorithm>

#include "shared/thread_manager.h"
#include "ui/base/windows_manager.h"
#include "ui/menu/menu_row.h"

namespace ui {
namespace {

constexpr int kLeastWidth = 156;
constexpr int kSubMenuGap = 2;

// It gets the focus back when the menu goes. Not another menu, which may be about to close.
WindowId FindActiveClientWindow() {
  // Climbs from the active window through its owners until one is known to WindowsManager, and
  // gives 0 if none is.
  WindowId window = platform::GetActiveWindow();
  while (window && !WindowsManager::GetInstance()->GetWindow(window)) window = platform::GetOwner(window);
  return window;
}

platform::Monitor GetMonitorAt(Point point) {
  // A rectangle of one pixel stands for the point.
  return platform::GetMonitorAt({point.x, point.y, point.x + 1, point.y + 1});
}

// Shared by all menus, but only a root enters itself here; its children come and go without
// releasing the tasks.
struct OpenMenu {
  const MenuEx* menu = nullptr;
  std::vector<std::function<void()>> when_closed;
};
OpenMenu* GetOpenMenu() {
  static OpenMenu open;
  return &open;
}

}  // namespace

// Runs the task at once when no root menu is entered, else keeps it until that menu has gone.
void MenuEx::RunWhenClosed(std::function<void()> task) {
  GetOpenMenu()->menu ? GetOpenMenu()->when_closed.push_back(std::move(task)) : task();
}

MenuEx::MenuEx(MenuEx* parent) : CMenuWnd(parent ? parent->GetHandle() : FindActiveClientWindow()), parent_(parent) {}

MenuEx::MenuEx(WindowId owner) : CMenuWnd(owner), parent_(nullptr) {}

// Building.

WindowId MenuEx::Create(const WindowOptions& options) {
  WindowOptions own = options;
  // The root keeps the focus while children are open, which is why OnKey has to hand the keys
  // down.
  own.takes_focus = !parent_;
  return CMenuWnd::Create(own);
}

Control* MenuEx::CreateControl(const std::string& element) {
  return element == "MenuElement" ? new MenuRow : nullptr;
}

WindowId MenuEx::Init(const std::string& skin_file, Point screen, Alignment alignment) {
  if (!CMenuWnd::Init(skin_file, screen, alignment)) return 0;
  // Covers the items that the skin file brought along. Rows that come later get their handlers in
  // AddItem.
  if (auto* root = dynamic_cast<Box*>(GetRoot())) AttachHandlersBelow(root);
  return GetHandle();
}

WindowId MenuEx::Show(const MenuItems& items, Point screen, Alignment alignment, const std::string& skin_file) {
  if (!Init(skin_file, screen, alignment)) return 0;
  for (const MenuItemAttribute& item : items) AddItem(-1, item);
  return GetHandle();
}

ListBox* MenuEx::GetList() const {
  // A list called menu_frame is preferred; a skin without one is searched for its first ListBox.
  if (auto* list = FindControl<ListBox>("menu_frame")) return list;
  const auto is_list = [](Control* control) { return dynamic_cast<ListBox*>(control) != nullptr; };
  return GetRoot() ? static_cast<ListBox*>(GetRoot()->FindControl(is_list, {}, kFindThisFirst)) : nullptr;
}

// A negative index appends, and one past the end is cut back: with three rows, 9 becomes 3.
// Without a list in the skin nothing is added.
void MenuEx::AddItem(int index, const MenuItemAttribute& item) {
  ListBox* const list = GetList();
  if (!list) return;
  auto* const row = new MenuRow;
  row->SetName(item.menu_name);  // before the window takes it in, which notes the name
  list->AddAt(row, index < 0 ? list->GetCount() : std::min(index, list->GetCount()));
  const Rect padding = list->GetLayout()->GetPadding();
  const int sides = padding.left + padding.right;
  // A sub-menu from a skin file must be registered before its row is added, or the row is built as
  // one that does not unfold.
  const bool unfolds = !item.sub_menu.empty() || skin_sub_menus_.contains(item.menu_name);
  const int needed = row->Build(item, unfolds, list->GetMaxWidth() - sides) + sides;
  AttachHandlers(row);
  // One more: the width is kept for 96 DPI, and must not be rounded down.
  const int width = std::max({UnscaleInt(needed) + 1, kLeastWidth, list->GetFixedWidth(true)});
  // The list only grows, up to its maximum. At 96 DPI a row that needs 120 gives 121 and so the
  // least width of 156; one that needs 200 then gives 201, and a narrower row after it leaves 201.
  list->SetFixedWidth(std::min(width, UnscaleInt(list->GetMaxWidth())));
  FitShadow();
  // A menu already on screen has changed its size. The base version is called, as the one here
  // would run the show callback again.
  if (platform::IsVisible(GetHandle())) CMenuWnd::AdjustPosition();
}

void MenuEx::InsertItem(int index, const std::string& name, const std::string& id, const std::string& text,
                        const std::string& icon) {
  AddItem(index, {.menu_name = name, .menu_id = id, .text = text, .icon = icon});
}

void MenuEx::InsertSeparator(int index) {
  AddItem(index, {.separator = true});
}

void MenuEx::AppendItem(const std::string& name, const std::string& id, const std::string& text,
                        const std::string& icon) {
  InsertItem(-1, name, id, text, icon);
}

void MenuEx::AppendSeparator() {
  InsertSeparator(-1);
}

void MenuEx::AddSubMenu(const std::string& item_name, const std::string& skin_file) {
  skin_sub_menus_[item_name] = skin_file;
}

void MenuEx::ShowControlByName(std::string_view name) {
  if (Control* control = FindControl(name)) control->SetVisible(true);
}

// An item is whatever takes the pointer and does not pass it to something in it: a row, a button, a cell of colour.
void MenuEx::AttachHandlersBelow(Box* box) {
  for (int i = 0; i < box->GetCount(); ++i) {
    Control* const child = box->GetItemAt(i);
    auto* const inner = dynamic_cast<Box*>(child);
    // A ListBox is entered even when empty, so it never becomes an item itself; another box
    // without children can be one.
    if (inner && inner->IsMouseChildEnabled() && (inner->GetCount() > 0 || dynamic_cast<ListBox*>(inner))) {
      AttachHandlersBelow(inner);
    } else if (child->IsMouseEnabled()) {
      AttachHandlers(child);
    }
  }
}

void MenuEx::AttachHandlers(Control* item) {
  item->AttachMouseEnter([this](const EventArgs& args) { return OnItemMouseEnter(args); });
  if (dynamic_cast<Button*>(item) || dynamic_cast<ButtonBox*>(item)) {
    // Buttons report clicks themselves. Other items react when the button is released with the
    // pointer still on them, and only if they have a name or data ID to report; the rest just
    // notice the pointer entering.
    item->AttachClick([this](const EventArgs& args) { return OnItemClick(args); });
  } else if (!item->GetName().empty() || !item->GetDataID().empty()) {
    item->AttachButtonUp([this](const EventArgs& args) {
      return !args.sender->IsPointInWithScrollOffset(args.mouse_point) || OnItemClick(args);
    });
  }
}

// Showing.

void MenuEx::AdjustPosition() {
  if (!GetHandle()) return;
  // The show callback and the placing below may end this menu. The flag tells whether members can
  // still be used after each.
  const WeakFlag alive = GetWeakFlag();
  if (show_callback_) show_callback_(this);
  if (alive.expired()) return;
  WindowsManager* const manager = WindowsManager::GetInstance();
  if (manager->IsLocked()) {
    // While the client is locked only menus marked for it may appear, and those have to be
    // exempted one by one.
    if (!shown_when_locked_) return Close(1);
    manager->ExemptFromLock(GetHandle());
  }
  if (ListBox* list = GetList()) {
    // A long list is limited to the work area of the monitor on which the menu opens.
    list->SetMaxHeight(UnscaleInt(std::min(list->GetMaxHeight(), GetMonitorAt(anchor_).work_area.height())));
  }
  if (parent_) PlaceBesideParent();
  if (!parent_) GetOpenMenu()->menu = this;
  CMenuWnd::AdjustPosition();
  if (alive.expired()) return;
  alignment_ = kDownward;  // the anchor is its top now
}

void MenuEx::PlaceBesideParent() {
  const Rect parent = parent_->GetPos(), ring = GetShadowCorner();
  const int width = GetInitSize().width - ring.left - ring.right, gap = ScaleInt(kSubMenuGap);
  // Widths are counted without the shadow. With a parent from 300 to 500, a gap of 2, a width of
  // 200 and a monitor ending at 700, the right side would need 702, so the menu goes to the left,
  // at 300 - 2 - 200 = 98.
  const bool fits = parent.right + gap + width <= platform::GetMonitorAt(parent).rect.right;
  anchor_.x = fits ? parent.right + gap : parent.left - gap - width;
}

// Sub-menus.

bool MenuEx::Unfolds(const Control* item) const {
  // A disabled item never unfolds. Controls that are not a MenuRow can do so through a registered
  // skin file.
  const auto* const row = dynamic_cast<const MenuRow*>(item);
  return item->IsEnabled() && ((row && !row->sub_menu().empty()) || skin_sub_menus_.contains(item->GetName()));
}

bool MenuEx::OnItemMouseEnter(const EventArgs& args) {
  // Coming back to the row whose sub-menu is open must not close and rebuild it. Any other item
  // closes it, even one that has no sub-menu.
  if (sub_menu_ && open_item_.get() == args.sender) return true;
  CloseSubMenu();
  if (Unfolds(args.sender)) OpenSubMenu(args.sender);
  return true;
}

void MenuEx::OpenSubMenu(Control* item) {
  const Rect place = item->GetPosWithScrollOffset();
  const int above = GetList() ? GetList()->GetLayout()->GetPadding().top : 0;  // its first row is level with the item
  // An item at 60 in a list with 8 of padding gives 52, so the first row of the sub-menu starts at
  // 60. The horizontal place is provisional, as PlaceBesideParent sets it anew.
  const Point point = platform::ToScreen(GetHandle(), {place.right, place.top - above});
  auto* const row = dynamic_cast<MenuRow*>(item);
  MenuEx* const menu = CreateSubMenu();
  menu->click_callback_ = click_callback_;
  menu->show_callback_ = show_callback_;
  menu->shown_when_locked_ = shown_when_locked_;
  // Handed over before the rows are made, because AddItem looks in this map to see which of them
  // unfold.
  menu->skin_sub_menus_ = skin_sub_menus_;
  const auto skin = skin_sub_menus_.find(item->GetName());
  // A registered skin file goes before the items of the row. Without one, item must be a MenuRow
  // with a sub-menu, as Unfolds has made sure; otherwise row would be null here.
  const WindowId made = skin != skin_sub_menus_.end() ? menu->Init(skin->second, point)
                                                      : menu->Show(row->sub_menu(), point, kDownward, GetSkinFile());
  if (!made) return;
  // Linked before AdjustPosition, which may close the child again; its OnFinalMessage undoes the
  // link only if it finds itself here.
  sub_menu_ = menu;
  open_item_ = item;
  if (row) row->SetUnfolded(true);
  menu->AdjustPosition();
}

void MenuEx::CloseSubMenu() {
  // The pointer is not cleared here, since the child's OnFinalMessage does that and folds the row.
  if (sub_menu_) sub_menu_->Destroy();
}

MenuEx* MenuEx::GetRootMenu() {
  return parent_ ? parent_->GetRootMenu() : this;
}

// Choosing and closing.

bool MenuEx::OnItemClick(const EventArgs& args) {
  Control* const item = args.sender;
  if (!item->IsEnabled()) return false;
  const auto* const row = dynamic_cast<const MenuRow*>(item);
  // A click on such a row opens its sub-menu instead of choosing it, unless the row asks for
  // clicks too.
  if (Unfolds(item) && !(row && row->clicks_when_unfolding())) return OnItemMouseEnter(args);
  MenuEx* const root = GetRootMenu();
  // The mark is kept at the root, so one choice counts for the whole tree of menus, and a second
  // click during closing is swallowed.
  if (std::exchange(root->chosen_, true)) return true;
  // Both are copied out, as they are called after the menus have been closed. The row's own action
  // goes before the general callback.
  const std::function<void()> chosen = row ? row->chosen() : nullptr;
  const ClickCallback callback = click_callback_;
  root->Close(1);  // first: what follows may wait in a loop
  if (chosen) {
    chosen();
  } else if (callback) {
    callback(std::string(item->GetName()), std::string(item->GetDataID()));
  }
  return true;
}

bool MenuEx::OnKey(const platform::KeyEvent& event) {
  return sub_menu_ ? sub_menu_->OnKey(event) : OnOwnKey(event);
}

bool MenuEx::OnOwnKey(const platform::KeyEvent& event) {
  // In a child these keys go back one level and leave the parent open. At the root they are left
  // to CMenuWnd.
  if (event.down && parent_ && (event.key == platform::kKeyLeft || event.key == platform::kKeyEscape)) {
    Destroy();
    return true;
  }
  // The base class may end the menu while it handles the key, so sub_menu_ must not be read before
  // this flag.
  const WeakFlag alive = GetWeakFlag();
  bool taken = true;
  if (event.down && event.key == platform::kKeyRight) {
    // Only the highlighted row can open, and only if it unfolds. The key counts as taken even if
    // nothing opens.
    const auto is_lit = [this](Control* control) { return control->GetState() == kStateHot && Unfolds(control); };
    if (Control* item = GetRoot()->FindControl(is_lit, {}, kFindVisible)) OpenSubMenu(item);
  } else {
    taken = CMenuWnd::OnKey(event);
  }
  // OnKey hands keys to an open child, so one found here is new. The extra key moves into it, so
  // the keyboard can go on from there.
  if (!alive.expired() && sub_menu_) sub_menu_->OnKey({.key = platform::kKeyDown});  // opened by this key
  return taken;
}

void MenuEx::OnFocus(bool focused) {
  // Children do not take the focus, so changes of it matter to the root alone.
  if (!parent_) CMenuWnd::OnFocus(focused);
}

void MenuEx::OnShow(bool shown) {
  // A hidden menu is not kept for later use but closed.
  if (!shown) Close(1);
  CMenuWnd::OnShow(shown);
}

void MenuEx::OnFinalMessage() {
  // The parent may already have a newer child, whose link must stay.
  if (parent_ && parent_->sub_menu_ == this) {
    parent_->sub_menu_ = nullptr;
    if (auto* row = dynamic_cast<MenuRow*>(parent_->open_item_.get())) row->SetUnfolded(false);
  }
  if (GetOpenMenu()->menu == this) {
    // The shared record is emptied first, so a task that opens or asks for a menu finds no old
    // one. The tasks are posted and run after this menu has finished.
    for (auto& task : std::exchange(*GetOpenMenu(), {}).when_closed) shared::PostTaskToMain(std::move(task));
  }
  CMenuWnd::OnFinalMessage();
}

}  // namespace ui
