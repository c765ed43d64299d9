/*
 * Builds the context menu of a mail page and carries out what is chosen in it. RunContextMenu
 * copies the click into a MenuInfo and posts ShowMailContextMenu, which settles spelling,
 * translation and kind and then calls one of four builders. These share ShowMenu, which loads a
 * layout and sends the choice to MenuSelectedCallback with a copy of the same MenuInfo. The view
 * and the handler may be gone by that time, so both are checked before they are used.
 */
#include "ui/webview/mail_context_menu.h"

#include "engine/pages/mail_files.h"
#include "model/notify/notification_center.h"
#include "platform/base/task_runner.h"
#include "platform/files/path.h"
#include "protocol/services/veskel_translate.h"
#include "shared/file_util.h"
#include "shared/regex.h"
#include "shared/scheme_url.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/window.h"
#include "ui/menu/menu_ex.h"
#include "ui/utils/file_dialogs.h"
#include "ui/webview/cef_web_view.h"
#include "ui/webview/page_link.h"
#include "ui/webview/page_script.h"
#include "ui/webview/selection_translate_window.h"
#include "ui/webview/spell_check.h"

namespace ui {
namespace {

using MenuInfo = MailContextMenuHandler::MenuInfo;
using platform::web::EditCommand;

// The values are indexes into kMenus in ShowMailContextMenu, so the two must keep the same order.
enum Kind { kPage = 0, kLink = 1, kText = 2, kImage = 3 };

constexpr char kSpellCheckItem[] = "SpellCheck";

// `file` without its beginning and end, which all of them share. `prepare` shows and adds items.
void ShowMenu(const MenuInfo& info, const std::string& file, std::function<void(MenuEx*)> prepare) {
  // When reading, "text" gives readmail_text_menu.xml; when writing, it gives
  // writemail_text_menu.xml. A new menu needs a layout for each mode in which it can appear.
  auto* menu = new MenuEx;
  const std::string mode = info.write_mode ? "writemail_" : "readmail_";
  if (!menu->Init(mode + file + "_menu.xml", {info.x, info.y})) return;
  // Has to come after Init, because the controls it shows by name belong to the layout, and before
  // AdjustPosition, because it changes which items there are.
  prepare(menu);
  // Captures a copy, since the choice is made after this function has returned. The builders'
  // prepare may capture by reference because it runs before that.
  menu->SetCallback([info](const std::string& item, const std::string& value) {
    MailContextMenuHandler::MenuSelectedCallback(info, item, value);
  });
  menu->AdjustPosition();
}

void ShowTranslation(MenuEx* menu) {
  menu->ShowControlByName("ctl_splitline");
  menu->ShowControlByName("translate");
}

platform::WindowId GetWindowOf(const MenuInfo& info) {
  return info.view && info.view->GetWindow() ? info.view->GetWindow()->GetHandle() : 0;
}

void SaveImage(const MenuInfo& info) {
  const auto url = qx::ParseSchemeUrl(info.address);
  // The name ends before the query or fragment: "/p/cat.jpg?w=200" gives "cat.jpg".
  std::string name = url ? url->name : platform::NameOf(info.address.substr(0, info.address.find_first_of("?#")));
  // A data: address holds the picture's content where a name would be, so it gets the default
  // name, as does an address without one.
  if (name.empty() || info.address.starts_with("data:")) name = "image.png";
  const std::string path = shared::win::ShowSaveFileDialog(GetWindowOf(info), GetStringById("STRID_SAVE_AS"), {},
                                                           shared::SanitizeFileName(name));
  if (path.empty()) return;
  const auto done = [path](bool saved) {
    if (saved) NotifyImageSaved(path);
  };
  if (url) {
    qx::SavePagePicture(*url, path, done);
  } else if (info.view && info.view->GetBrowser()) {
    // The view is checked only now, after the dialog, because it may have closed while the dialog
    // was open. In that case nothing is saved and nobody is notified.
    info.view->GetBrowser()->Download(info.address, path, done);
  }
}

// The page that shows a mail knows what of the link's text can be seen, and whether the mail is a forgery.
void OpenLink(const MenuInfo& info) {
  // On this direct way the link's text goes along, so that OpenPageLink can compare it with the
  // address and ask the user.
  if (info.write_mode || !info.view) return OpenPageLink(GetWindowOf(info), info.address, info.link_text);
  info.view->ExecuteJavaScript(PageCall("openMenuLink"));
}

// Files and pictures of the clipboard take the road of the key.
void Paste(CefWebView* view) {
  const auto& on_key = view->GetParams().on_key;
  // The handler gets a made-up Ctrl+V. When it returns true it has dealt with the clipboard, and
  // the browser's own paste must not follow, or the content could go in twice.
  if (on_key && on_key({.down = true, .key = 'V', .modifiers = {.ctrl = true}})) return;
  view->GetBrowser()->Edit(EditCommand::kPaste);
}

}  // namespace

MailContextMenuHandler::MailContextMenuHandler(bool write_mode, std::function<void(bool keep_format)> paste)
    : write_mode_(write_mode), paste_(std::move(paste)) {}

void MailContextMenuHandler::RunContextMenu(CefWebView* view, const platform::web::ContextMenuInfo& click) {
  MenuInfo info;
  info.x = click.x;
  info.y = click.y;
  info.write_mode = write_mode_;
  info.has_selection = !click.selected_text.empty();
  // An image wins over a link, and a link over a selection: a linked picture inside selected text
  // is kImage with the image's address. has_selection stays true in that case, and the link menu
  // relies on it to offer copying.
  info.kind = !click.image_url.empty() ? kImage : !click.link_url.empty() ? kLink : info.has_selection ? kText : kPage;
  info.address = click.image_url.empty() ? click.link_url : click.image_url;
  info.link_text = click.link_text;
  if (!write_mode_) info.selected_text = click.selected_text;
  info.suggestions = click.suggestions;
  info.owner = weak_from_this();
  info.view = view;
  // The menu opens in a task, after the caller has returned. This needs a task runner on the
  // calling thread.
  platform::TaskRunner::Current()->Post([info = std::move(info)] { ShowMailContextMenu(info); });
}

void ShowMailContextMenu(MenuInfo info) {
  if (info.write_mode) {
    info.spell_check = GetSysSettingConfig().EnableSpellCheck;
    // Must happen before the kind is adjusted below; otherwise a misspelt word would still turn a
    // plain click into the text menu with spell checking off.
    if (!info.spell_check) info.suggestions.clear();
  }
  info.can_translate = protocol::HasTranslationService() && shared::TextHasEnoughWords(info.selected_text, 1);
  // A misspelt word is a place to correct, whether it is selected or not.
  if (info.kind == kPage && !info.suggestions.empty()) info.kind = kText;
  constexpr void (*kMenus[])(const MenuInfo&) = {ShowMailNoSelectionMenu, ShowMailLinkMenu, ShowMailTextMenu,
                                                 ShowMailImageMenu};
  if (info.kind >= 0 && info.kind < static_cast<int>(std::size(kMenus))) kMenus[info.kind](info);
}

void ShowMailNoSelectionMenu(const MenuInfo& info) {
  ShowMenu(info, "nosel", [&info](MenuEx* menu) {
    if (info.write_mode) AppendSpellCheckItem(menu, info.spell_check);
  });
}

void ShowMailLinkMenu(const MenuInfo& info) {
  ShowMenu(info, "linksel", [&info](MenuEx* menu) {
    if (info.has_selection) {
      menu->ShowControlByName("copy");
      if (info.write_mode) {
        menu->ShowControlByName("cut");
        menu->ShowControlByName("delete");
      } else if (info.can_translate) {
        ShowTranslation(menu);
      }
    }
    if (info.write_mode) AppendSpellCheckItem(menu, info.spell_check);
  });
}

void ShowMailTextMenu(const MenuInfo& info) {
  ShowMenu(info, "text", [&info](MenuEx* menu) {
    if (!info.write_mode) {
      if (info.can_translate) ShowTranslation(menu);
      return;
    }
    int place = 0;
    // The words go in ahead of the layout's own items: three suggestions take places 0 to 2 and
    // the separator place 3. Each word is also the item's value, which MenuSelectedCallback passes
    // to ReplaceMisspelling.
    for (const std::string& word : info.suggestions) menu->InsertItem(place++, kSpellCheckItem, word, word);
    if (place > 0) menu->InsertSeparator(place);
    AppendSpellCheckItem(menu, info.spell_check);
  });
}

void ShowMailImageMenu(const MenuInfo& info) {
  ShowMenu(info, "image", [&info](MenuEx* menu) {
    if (info.write_mode) {
      AppendSpellCheckItem(menu, info.spell_check);
    } else if (info.can_translate) {
      ShowTranslation(menu);
    }
  });
}

void AppendSpellCheckItem(MenuEx* menu, bool on) {
  menu->AppendSeparator();
  // The value is the state to change to, not the present one: while checking is on, the item
  // carries "disable" and shows the icon.
  menu->AppendItem("enable_spell_check", on ? "disable" : "enable", GetStringById("STRID_MW_SPELL_CHECK"),
                   on ? "mail_folder/remind.svg" : "");
}

void MailContextMenuHandler::MenuSelectedCallback(const MenuInfo& info, const std::string& item,
                                                  const std::string& value) {
  if (item == "enable_spell_check") return EnableSpellCheck(value == "enable");
  if (item == "save_as") return SaveImage(info);
  if (item == "open_link") return OpenLink(info);
  if (item == "translate") {
    return SelectionTranslateWindow::ShowWindowAndTrans(GetWindowOf(info), {info.x, info.y}, info.selected_text);
  }
  // The items handled above can do without a browser; those below act on the page, and are dropped
  // when the view or its browser is gone.
  platform::web::WebView* const browser = info.view ? info.view->GetBrowser() : nullptr;
  if (!browser) return;
  if (item == kSpellCheckItem) return browser->ReplaceMisspelling(value);
  if (item == "paste") return Paste(info.view.get());
  if (item == "paste_as_plaintext") {
    const auto handler = info.owner.lock();
    // The handler may have been destroyed while the menu was open; then the choice has no effect.
    if (handler && handler->paste_) handler->paste_(false);
    return;
  }
  static const std::map<std::string, EditCommand> kCommands = {
      {"copy", EditCommand::kCopy},          {"cut", EditCommand::kCut},
      {"delete", EditCommand::kDelete},      {"select_all", EditCommand::kSelectAll},
      {"copy_link", EditCommand::kCopyLink}, {"copy_image", EditCommand::kCopyImage},
  };
  // An item that is not in the table is ignored, so a new edit command in a layout needs an entry
  // here too.
  if (const auto command = kCommands.find(item); command != kCommands.end()) browser->Edit(command->second);
}

void NotifyImageSaved(const std::string& path) {
  notify::AttachmentNotification::GetList()->Notify(&notify::AttachmentNotificationObserver::OnAttachmentSaved,
                                                    int64_t{0}, int64_t{0}, int64_t{0}, path);
}

}  // namespace ui
