/*
 * Drives the formatting bar of the mail editor. OnClick tries RunCommand for what the view can do
 * at once, then ShowMenu for what needs a menu or a window first, whose answer comes back through
 * OnMenuItem or a callback. The editor's state arrives as JSON in ShowState, and commands read
 * from it the font size and whether the painter is on. Layout puts tools that do not fit into
 * hidden_, and ShowMore offers those in a window whose clicks end in OnClick again.
 */
#include "ui/editor/edit_toolbar.h"

#include <algorithm>

#include "engine/usage/statistics.h"
#include "platform/window/font.h"
#include "shared/collation.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "ui/editor/editor_view.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/editor/popups/face_window.h"
#include "ui/editor/popups/hyperlink_window.h"
#include "ui/editor/popups/table_windows.h"
#include "ui/editor/popups/toolbar_buttons.h"
#include "ui/editor/popups/toolbar_more_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/list_box.h"
#include "ui/framework/string_util.h"
#include "ui/menu/menu_ex.h"
#include "ui/menu/menu_item.h"
#include "ui/utils/file_dialogs.h"

namespace ui {
namespace {

std::string GetHexColor(const std::string& name) {
  // Six digits and the terminating null fit in the buffer. The mask drops the top byte, so
  // 0xFF3366CC gives "3366cc"; without it the eight digits would be cut to seven.
  char text[8];
  snprintf(text, sizeof text, "%06x", GetColorByName(name) & 0xFFFFFF);
  return text;
}

}  // namespace

EditToolbar::EditToolbar(Window* window, std::set<int> absent, PicturesCallback add_pictures)
    : window_(window),
      absent_(std::move(absent)),
      add_pictures_(std::move(add_pictures)),
      bar_(window->FindControl<Box>("box_toolbar")) {
  window_->FindControl<Label>("label_font")->SetText(GetDefaultFontFamily());
  for (const int kind : absent_) GetToolbarButtonByKind(bar_, kind)->SetVisible(false);
  bar_->AttachResize([this](const EventArgs&) {
    // Layout changes which tools are visible, so it runs as a task of its own and not within the
    // resize.
    shared::PostTaskToMain(ToWeakCallback([this] { Layout(); }));
    return true;
  });
}

bool EditToolbar::OnClick(const EventArgs& args) {
  const std::string name = args.sender->GetName();
  // This button needs no view; the others do nothing while view_ is not set.
  if (name == "btn_box_more") {
    ShowMore();
    return true;
  }
  return view_ && (RunCommand(name) || ShowMenu(name, GetPopupPoint(args.sender)));
}

bool EditToolbar::RunCommand(const std::string& name) {
  if (name == "btn_box_brush") {
    view_->FormatPainter();
    // state_ still holds the last report from before this click. If the painter was on then, the
    // click turns it off and is not counted as a use.
    const bool gives_back = shared::JsonRead(state_).Get("enableFormatPainter", false);
    if (!gives_back) qx::Statistics::IncreaseCount("op_format_paint_used_count");
  } else if (name == "btn_box_bold") {
    view_->SetBold();
  } else if (name == "btn_box_italics") {
    view_->SetItalics();
  } else if (name == "btn_box_underline") {
    view_->SetUnderline();
  } else if (name == "btn_box_textdelete") {
    view_->SetTextDeleted();
  } else if (name == "btn_box_unorderlist" || name == "btn_box_orderlist") {
    view_->InsertList(name == "btn_box_orderlist");
  } else if (name == "btn_box_indent" || name == "btn_box_outdent") {
    view_->SetIndentation(name == "btn_box_indent");
  } else if (name == "btn_box_align_left") {
    view_->AlignContent(EditorView::kLeft);
  } else if (name == "btn_box_align_center") {
    view_->AlignContent(EditorView::kCenter);
  } else if (name == "btn_box_align_right") {
    view_->AlignContent(EditorView::kRight);
  } else {
    return false;
  }
  return true;
}

bool EditToolbar::ShowMenu(const std::string& name, Point screen) {
  const auto show = [&](const char* skin, const std::string& current = {}) {
    auto* const menu = new MenuEx(window_->GetHandle());
    if (menu->Init(skin, screen)) Place(menu, current);
  };
  if (name == "btn_box_font") {
    ShowFontMenu(screen);
  } else if (name == "btn_box_font_size") {
    show("mail_write_fontsize.xml", shared::JsonRead(state_).Get("fontSize", std::string()));
  } else if (name == "btn_box_fontcolor") {
    show("mail_write_fontcolor.xml");
  } else if (name == "btn_box_bgcolor") {
    show("mail_write_backcolor.xml");
  } else if (name == "btn_box_form") {
    auto* const menu = new InsertFormMenu(window_->GetHandle());
    if (menu->Init("mail_write_insert_form.xml", screen)) Place(menu);
    qx::Statistics::IncreaseCount("op_writemail_add_form");
  } else if (name == "btn_box_picture") {
    ChoosePictures();
  } else if (name == "btn_box_faces") {
    ShowFaces(screen);
  } else if (name == "btn_box_hyperlink") {
    ShowLinkWindow();
  } else {
    return false;
  }
  return true;
}

void EditToolbar::ShowFontMenu(Point screen) {
  constexpr int kRowsAbove = 3;
  std::vector<std::string> faces = platform::GetFontFaces();
  std::ranges::sort(faces, [](const auto& a, const auto& b) { return shared::CompareChinese(a, b) < 0; });
  MenuItems items;
  // The face serves as the menu name too, which is how Place finds the current one and how
  // OnMenuItem gets the chosen one.
  for (const std::string& face : faces) items.push_back({.menu_name = face, .menu_id = "font", .text = face});
  auto* const menu = new MenuEx(window_->GetHandle());
  if (!menu->Show(items, screen, MenuEx::kDownward, "mail_write_font.xml")) return;
  const std::string current = window_->FindControl<Label>("label_font")->GetText();
  // The menu may be gone after Place, so a flag taken before tells whether it can still be
  // touched.
  const WeakFlag alive = menu->GetWeakFlag();
  Place(menu, current);
  const auto found = std::ranges::find(faces, current);
  // The current face ends up as the fourth row: at index 10, the face at index 7 goes to the top.
  // At index 3 or less it is among the first four rows anyway, and there is nothing to scroll
  // past.
  if (found == faces.end() || found - faces.begin() <= kRowsAbove || alive.expired() || !menu->PlaceNow()) return;
  menu->FindControl<ListBox>("menu_frame")->ScrollItemToTop(*(found - kRowsAbove));
}

void EditToolbar::Place(MenuEx* menu, const std::string& current) {
  menu->SetCallback(ToWeakCallback([this](const std::string& item, const std::string& id) { OnMenuItem(item, id); }));
  if (Control* const item = current.empty() ? nullptr : menu->FindControl(current)) {
    if (!AddMenuItemCheckMark(item, "current")) item->SetState(kStatePushed);
  }
  menu->AdjustPosition();
}

void EditToolbar::OnMenuItem(const std::string& item, const std::string& id) {
  MailWriteConfigs& configs = GetMailWriteConfigs();
  if (id == "font") {
    window_->FindControl<Label>("label_font")->SetText(item);
    view_->SetFont(item);
  } else if (id == "fontsize") {
    view_->SetFontSize(item);
  } else if (id == "fontcolor") {
    view_->SetFontColor(GetHexColor(item));
  } else if (id == "backcolor") {
    view_->SetBKColor(GetHexColor(item));
  } else if (id == "insert_form" && item.size() == 2) {
    // The item holds one digit each for rows and columns: "34" gives 3 rows and 4 columns. The
    // size test lets a longer name such as "btn_form_more" pass on to the next branch.
    view_->InsertForm(item[0] - '0', item[1] - '0');
  } else if (item == "btn_form_more") {
    ShowTableWindow();
  } else {
    if (item == "set_default_font") configs.DefaultFontName = window_->FindControl<Label>("label_font")->GetText();
    if (item == "set_default_fontsize")
      configs.DefaultFontSize = shared::JsonRead(state_).Get("fontSize", std::string());
    view_->SetEditFocus();
  }
}

void EditToolbar::ChoosePictures() {
  // The dialog runs its own message loop, in which the toolbar may be destroyed. The flag is a
  // local and is tested before add_pictures_ is touched. An empty list, as after a cancel, adds
  // nothing.
  const WeakFlag alive = GetWeakFlag();
  const std::vector<std::string> paths =
      shared::win::ShowOpenFileDialog(window_->GetHandle(), GetStringById("STRID_MAILWRITE_INSERT_IMAGE"),
                                      {{"图片", "*.png;*.jpg;*.jpeg;*.gif;*.bmp;*.webp"}}, true);
  if (!alive.expired() && !paths.empty()) add_pictures_(paths);
}

void EditToolbar::ShowFaces(Point screen) {
  auto* const window = new InsertFaceWindow;
  window->SetFaceController(std::make_shared<InsertFaceController>());
  window->SetFaceSelectedCallback(ToWeakCallback([this](const std::string& path) {
    add_pictures_({path});
    qx::Statistics::IncreaseCount("op_writemail_insert_face_count");
  }));
  window->ShowAt(window_->GetHandle(), screen);
}

void EditToolbar::ShowLinkWindow() {
  auto* const window = new HyperlinkWindow;
  window->SetConfirmCallback(ToWeakCallback([this](const std::string& link) {
    view_->SetHyperlink(link);
    qx::Statistics::IncreaseCount("op_writemail_add_hyperlink");
  }));
  if (!window->CreateOver(window_->GetHandle())) return;
  if (!link_.empty()) window->SetLinkText(link_);
  window->ShowAsModal();
}

void EditToolbar::ShowTableWindow() {
  auto* const window =
      new InsertFormWindow(ToWeakCallback([this](int rows, int columns) { view_->InsertForm(rows, columns); }));
  if (window->CreateOver(window_->GetHandle())) window->ShowAsModal();
}

void EditToolbar::ShowMore() {
  auto* const window = new ToolbarMoreWindow(state_, true);
  // The callback returns the opposite of OnClick: true for a click that was not handled.
  window->SetClickCallback(ToWeakCallback([this](const EventArgs& args) { return !OnClick(args); }));
  const Rect bar = bar_->GetPos(), screen = window_->GetPos(true);
  window->ShowAt(window_->GetHandle(), hidden_, {screen.left + bar.right, screen.top + bar.bottom});
}

// A burst of reports shows only the last.
void EditToolbar::ShowState(const std::string& json) {
  constexpr int64_t kDelayMs = 20;
  // state_ changes at once, so a click in between already reads the new state; the buttons and
  // link_ follow 20 ms after the last report. Reports at 0, 10 and 15 ms are shown once, at about
  // 35 ms.
  state_ = json;
  state_task_.Cancel();
  const auto show = [this] {
    const shared::Json state = shared::JsonRead(state_);
    link_ = state.Get("hyperLink", std::string());
    bar_->SetEnabled(state.Get("enableAllTool", true));
    ShowToolbarState(bar_, state_);
  };
  shared::PostDelayedTask(shared::QX_MAIN, state_task_.ToWeakCallback(show), kDelayMs);
}

// From the right, until the rest fits. A line goes with the tool behind it.
void EditToolbar::Layout() {
  const int room = bar_->GetPaddingPos().width();
  const auto get_width = [&](int kind) {
    Control* const tool = GetToolbarButtonByKind(bar_, kind);
    const Rect margin = tool->GetMargin();
    const int width = tool->EstimateSize({room, bar_->GetPos().height()}).width;
    // A hidden one whose width follows its text has none. It would fit, and not fit, for ever.
    if (width > 0) widths_[kind] = width + margin.left + margin.right;
    return widths_[kind];
  };
  int all = 0;
  for (int kind = 0; kind < kToolMore; ++kind) all += absent_.contains(kind) ? 0 : get_width(kind);
  // When everything fits, the button for more tools takes no room; otherwise its width is set
  // aside first.
  const int most = all <= room ? room : room - get_width(kToolMore);
  hidden_.clear();
  int used = 0;
  for (int kind = 0; kind < kToolMore; ++kind) {
    if (absent_.contains(kind)) continue;
    // A line is tested together with the tool after it, so that it is not left standing at the
    // end. With 80 to use, tool A of 40, a line of 5, B of 40 and C of 30: A fits, the line would
    // need 85 and is hidden, and B and C follow because hidden_ is no longer empty, though C would
    // still fit beside A.
    used += get_width(kind) + (IsToolbarSplitLine(kind) ? get_width(kind + 1) : 0);
    const bool fits = used <= most && hidden_.empty();
    if (IsToolbarSplitLine(kind)) used -= get_width(kind + 1);
    GetToolbarButtonByKind(bar_, kind)->SetVisible(fits);
    if (!fits) hidden_.push_back(kind);
  }
  // The window for more tools is given the tools only, without the lines between them.
  std::erase_if(hidden_, IsToolbarSplitLine);
  GetToolbarButtonByKind(bar_, kToolMore)->SetVisible(!hidden_.empty());
}

Point EditToolbar::GetPopupPoint(Control* button) const {
  // The button may sit in the window for more tools, so its own window is asked and not window_.
  const Window* const window = button->GetWindow();
  const Rect rect = button->GetPos(), screen = window->GetPos(true);
  return {screen.left + rect.left - window->ScaleInt(6), screen.top + rect.bottom + window->ScaleInt(2)};
}

}  // namespace ui
