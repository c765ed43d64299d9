#include "ui/editor/popups/hyperlink_window.h"

#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"

namespace ui {

HyperlinkWindow::HyperlinkWindow() : DialogWindow("HyperlinkWindow", "mail_write_window", "hyperlink_window.xml") {}

void HyperlinkWindow::InitWindow() {
  edit_ = FindControl<RichEdit>("hyperlink_edit");
  FindControl("btn_ok")->SetEnabled(false);
  edit_->AttachTextChange([this](const EventArgs&) {
    FindControl("btn_ok")->SetEnabled(!Trim(edit_->GetText()).empty());
    return true;
  });
  edit_->AttachReturn([this](const EventArgs&) {
    OnClick("btn_ok");
    return true;
  });
  edit_->SetFocus();
}

void HyperlinkWindow::SetLinkText(const std::string& link) {
  edit_->SetText(link);
  edit_->SetFocus();
  edit_->SetSelAll();
}

void HyperlinkWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  const std::string link(Trim(edit_->GetText()));
  if (name != "btn_ok" || link.empty()) return;
  Close(1);
  if (const auto confirmed = std::exchange(confirmed_, nullptr)) confirmed(link);
}

}  // namespace ui
