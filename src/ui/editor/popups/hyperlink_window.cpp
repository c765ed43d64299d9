/*
 * Asks for a link and completes what was typed before handing it on. CompleteLink decides both
 * whether the button is enabled and what OnClick gives to the callback, so the two cannot
 * disagree. InitWindow finds the edit field, which SetLinkText and OnClick then rely on.
 */
#include "ui/editor/popups/hyperlink_window.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

// What was typed without a scheme is an address of mail, or meant for a browser. "": a link that mails lose on their
// way.
std::string CompleteLink(std::string_view text) {
  constexpr std::string_view kSchemes[] = {"http", "https", "ftp", "mailto", "tel"};
  // The end of a scheme or a host. Without any of these characters the search gives npos, which
  // becomes the length of the text.
  const size_t end = std::min(text.find_first_of(":/?# "), text.size());
  if (text.substr(end).starts_with(':')) {
    const std::string scheme = platform::ToLowerAscii(text.substr(0, end));
    if (std::ranges::find(kSchemes, scheme) != std::end(kSchemes)) return std::string(text);
    const std::string_view port = text.substr(end + 1, 1);
    if (port < "0" || port > "9") return "";
  }
  const size_t at = text.find('@');
  const bool is_mail = at > 0 && at < end && end == text.size();
  return text.empty() ? "" : (is_mail ? "mailto:" : "http://") + std::string(text);
}

}  // namespace

HyperlinkWindow::HyperlinkWindow() : DialogWindow("HyperlinkWindow", "mail_write_window", "hyperlink_window.xml") {}

void HyperlinkWindow::InitWindow() {
  edit_ = FindControl<RichEdit>("hyperlink_edit");
  FindControl("btn_ok")->SetEnabled(false);
  edit_->AttachTextChange([this](const EventArgs&) {
    const std::string text(Trim(edit_->GetText()));
    const bool leads_somewhere = !CompleteLink(text).empty();
    FindControl("btn_ok")->SetEnabled(leads_somewhere);
    // An empty field disables the button but is not called an error.
    FindControl("lab_error")->SetVisible(!leads_somewhere && !text.empty());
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
  const std::string link = CompleteLink(Trim(edit_->GetText()));
  // Return in the field comes here even while the button is disabled, so the link is checked
  // again.
  if (name != "btn_ok" || link.empty()) return;
  Close(1);
  if (const auto confirmed = std::exchange(confirmed_, nullptr)) confirmed(link);
}

}  // namespace ui
