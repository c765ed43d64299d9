#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/web/web_view.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class CefWebView;
class MenuEx;

// The menu of a page that shows or edits mail. UI thread.
class MailContextMenuHandler : public std::enable_shared_from_this<MailContextMenuHandler> {
 public:
  struct MenuInfo {
    int x = 0, y = 0;  // screen
    int kind = 0;      // 0 page, 1 link, 2 selected text, 3 image; the last that applies
    bool write_mode = false, has_selection = false, can_translate = false, spell_check = true;
    std::string address, selected_text;  // the text: when reading
    std::string link_text;
    std::vector<std::string> suggestions;
    std::weak_ptr<MailContextMenuHandler> owner;
    WeakReference<CefWebView> view;
  };
  // paste: false for "paste_as_plaintext", which the page does itself.
  MailContextMenuHandler(bool write_mode, std::function<void(bool keep_format)> paste);
  void RunContextMenu(CefWebView* view, const platform::web::ContextMenuInfo& click);
  static void MenuSelectedCallback(const MenuInfo& info, const std::string& item, const std::string& value);

 private:
  const bool write_mode_;
  const std::function<void(bool keep_format)> paste_;
};

void ShowMailContextMenu(MailContextMenuHandler::MenuInfo info);  // settles what is offered; other kinds show nothing
void ShowMailNoSelectionMenu(const MailContextMenuHandler::MenuInfo& info);
void ShowMailLinkMenu(const MailContextMenuHandler::MenuInfo& info);
void ShowMailTextMenu(const MailContextMenuHandler::MenuInfo& info);
void ShowMailImageMenu(const MailContextMenuHandler::MenuInfo& info);
void AppendSpellCheckItem(MenuEx* menu, bool on);

// A picture of a page is in a file of the user now.
void NotifyImageSaved(const std::string& path);

}  // namespace ui
