/*
 * Fills the callbacks of qx::GetJsHooks() with this layer's menus, message boxes, file dialogs,
 * link opening and attachment dragging. The code that handles page requests can then reach them
 * through the hooks alone. The same call sets the message for links that fail to open and starts
 * the watch on copies.
 */
#include "ui/webview/page_hooks.h"

#include "engine/pages/js_hooks.h"
#include "shared/win.h"
#include "ui/framework/global_resources.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/file_dialogs.h"
#include "ui/utils/mail_window_util.h"
#include "ui/webview/attachment_drag.h"
#include "ui/webview/copied_pictures.h"
#include "ui/webview/js_call_menu.h"
#include "ui/webview/page_link.h"

namespace ui {
namespace {

void ShowMessage(platform::WindowId owner, const std::string& text_id) {
  auto* box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_OK", "", "");
  // Without an owner, as when the main window's handle is 0, the box is shown on its own instead
  // of modally.
  owner ? box->ShowModal(owner) : box->Show();
}

}  // namespace

void InstallPageHooks() {
  qx::JsHooks& hooks = qx::GetJsHooks();
  hooks.show_menu = [](platform::WindowId, const std::string& items, JsCallMenu::AnswerCallback chosen) {
    (new JsCallMenu(std::move(chosen)))->Show(items);
  };
  hooks.open_link = OpenPageLink;
  hooks.choose_file = [](platform::WindowId owner, const std::string& name, const auto& chosen) {
    // The dialog returns its path directly, so chosen has already run when the hook returns.
    chosen(shared::win::ShowSaveFileDialog(owner, GetStringById("STRID_SAVE_AS"), {}, name));
  };
  hooks.choose_folder = [](platform::WindowId owner, const auto& chosen) {
    chosen(shared::win::BrowseForFolder(GetStringById("STRID_ATTACHMENT_CHOOSE_SAVE_PATH"), std::nullopt, owner));
  };
  hooks.show_message = ShowMessage;
  shared::win::SetLinkFailureCallback([] { ShowMessage(GetMainWindowHWND(), "STRID_LINK_NOT_OPENED"); });
  hooks.drag_attachments = DragAttachments;
  WatchCopies();
}

}  // namespace ui
