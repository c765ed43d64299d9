/*
 * Carries out what the read page asks for and what the user picks from the menu of a mail. The
 * page sends a JSON object whose member name is the action; a table leads from it to a method,
 * which gets the parameters and the query to answer. Mails arrive as keys and are looked up in the
 * model, since the page may still speak of one that has left the set. Menu commands go first to
 * the common menu handler, and what it does not take, such as encoding and printing, is done here.
 * Answers that need time are bound weakly or to the set being shown.
 */
#include <cmath>

#include "engine/pages/harmful_mails.h"
#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "engine/uplink/sync_mail.h"
#include "engine/usage/statistics.h"
#include "platform/base/task_runner.h"
#include "ui/base/window_hooks.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/encoding_menu.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_recall_helper.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_read_window/print_preview_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tips/arrow_tip_window.h"
#include "ui/webview/page_link.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

using shared::Json;

void FailParameters(const qx::JsQueryPtr& query) {
  query->Failure(-1, " Get param failed.");
}

// For "reply", a conversation of three mails counts as op_session_readview_reply and a single mail
// as op_other_readview_reply. Promotions are not counted here.
void Count(int session_type, bool several, const std::string& event) {
  if (session_type == kPromotionSession) return;
  const bool session = session_type == kConversationSession && several;
  qx::Statistics::IncreaseCount((session ? "op_session_readview_" : "op_other_readview_") + event);
}

}  // namespace

void MailReadViewController::RegisterUIModule(qx::JsUIModule* module) {
  module->SetReloadMailCallback(ToWeakCallback([this](int64_t account, int64_t mail) { ReloadMail({account, mail}); }));
  module->SetWriteMailCallback(
      [](int64_t account, const std::vector<entity::MailAddress>& receivers, const std::vector<int64_t>& attachments) {
        // With attachments the receivers are not used.
        attachments.empty() ? WriteMailTo(account, receivers) : WriteMailWithAttachments(account, attachments);
      });
  module->SetViewContactCallback(
      ToWeakCallback([this](int64_t account, const std::string& address, const std::string& name, bool double_click) {
        const WindowHooks& hooks = GetWindowHooks();
        // A double click opens the contact itself, a single one only the card over the window of
        // this view.
        if (double_click) return hooks.show_contact({.AccountId = account, .Name = name, .email = address}, true, {});
        hooks.show_contact_card(view()->GetWindow()->GetHandle(), account, name, address);
      }));
  module->SetReadMailEventCallback(ToWeakCallback(
      [this](const std::string& request, const Query& query) { DispatchReadMailEvent(request, query); }));
}

void MailReadViewController::RegisterStorageModule(qx::JsStorageModule* module) {
  module->SetDownloadHugeAttachCallback(
      ToWeakCallback([this](int64_t account, int64_t mail, int64_t attachment, const std::string& path) {
        Json download = Json::MakeObject();
        download.Set("accountId", account);
        download.Set("mailId", mail);
        download.Set("attachmentId", attachment);
        download.Set("targetPath", path);
        // Sent under the ready key of this very mail, not that of the page, as the download
        // belongs to its part of the page.
        Call(WebUICall("startDownloadHugeAttach", shared::JsonWrite(download)), {account, mail});
      }));
}

void MailReadViewController::DispatchReadMailEvent(const std::string& text, const Query& query) {
  static constexpr std::pair<const char*, Action> kActions[] = {
      {"openFakeMailURL", &MailReadViewController::OpenFakeMailURL},
      {"reconfirmOpenFakeMailAttach", &MailReadViewController::ReconfirmOpenFakeMailAttach},
      {"selectMail", &MailReadViewController::SelectMail},
      {"markFlag", &MailReadViewController::MarkFlag},
      {"menuAction", &MailReadViewController::RunMenuAction},
      {"reloadViewerNextTime", &MailReadViewController::ReloadViewerNextTime},
      {"loadMore", &MailReadViewController::LoadMore},
      {"sendReadReceipt", &MailReadViewController::AnswerReadReceipt},
      {"meetingReply", &MailReadViewController::ReplyMeeting},
      {"meetingChange", &MailReadViewController::ChangeMeeting},
      {"meetingTrust", &MailReadViewController::TrustMeetingMail},
      {"showAsSent", &MailReadViewController::ShowAsSent},
      {"layOut", &MailReadViewController::LayOut},
      {"onScreen", &MailReadViewController::OnScreen},
      {"countWords", &MailReadViewController::CountWords},
      {"found", &MailReadViewController::DidFind},
      {"recallMail", &MailReadViewController::RecallMail},
  };
  const Json request = shared::JsonRead(text);
  // The first name in table order that the request contains is run, and the rest of the request is
  // ignored: {"markFlag":{...}} calls MarkFlag with the inner object. A new action needs only a
  // row here and a method of the same signature.
  for (const auto& [name, run] : kActions) {
    if (const Json* parameters = request.Find(name)) return (this->*run)(*parameters, query);
  }
}

void MailReadViewController::SelectMail(const Json& request, const Query& query) {
  entity::MailKey mail;
  if (!MailReadViewHelper::ParseMailKey(request, &mail)) return FailParameters(query);
  // An empty key is a valid message: no mail is open now.
  const bool none = mail == entity::MailKey();
  const bool by_user = request.Get("byUser", false);
  // Once the user has opened a mail himself the set counts as chosen, and stays so until ShowMail
  // sets the flag anew. MarkFlag depends on it.
  is_chosen_ |= by_user;
  // A mail that has left the set is not reported, yet the page gets its success.
  if (select_mail_ && (none || model_->FindMail(mail))) select_mail_(mail, by_user);
  query->Success();
}

void MailReadViewController::RecallMail(const Json& request, const Query& query) {
  entity::MailKey key;
  // A key that cannot be read and a mail that is no longer in the set end alike, as a failure.
  const entity::MailMetaPtr mail =
      MailReadViewHelper::ParseMailKey(request, &key) ? model_->FindMail(key) : entity::MailMetaPtr();
  if (!mail) return FailParameters(query);
  MailRecallHelper::RecallMail(view()->GetWindow()->GetHandle(), mail);
  query->Success();
}

void MailReadViewController::MarkFlag(const Json& request, const Query& query) {
  entity::MailKey key;
  if (!MailReadViewHelper::ParseMailKey(request, &key)) return FailParameters(query);
  const entity::MailMetaPtr mail = model_->FindMail(key);
  bool on = false;
  // One request changes one flag: where "unread" is given, "starred" is not looked at.
  if (mail && request.Get("unread", &on)) {
    if (on) qx::SyncMail::MarkUnread({mail});
    // A mail that merely opened in the place of others that were taken away stays unread until the
    // user opens one himself. Marking as unread needs no such condition.
    if (!on && is_chosen_) qx::SyncMail::MarkRead({mail});
  } else if (mail && request.Get("starred", &on)) {
    on ? qx::SyncMail::MarkFlagged({mail}) : qx::SyncMail::MarkUnflagged({mail});
  }
  query->Success();
}

void MailReadViewController::RunMenuAction(const Json& request, const Query& query) {
  constexpr int kGap = 10;
  entity::MailKey key;
  if (!MailReadViewHelper::ParseMailKey(request, &key)) return FailParameters(query);
  const entity::MailMetaPtr mail = model_->FindMail(key);
  const bool several = model_->mails().size() > 1;
  bool on = false;
  // The value chooses the kind: true answers the sender, false answers all. For "forward", false
  // does nothing.
  if (request.Get("reply", &on)) {
    if (mail) AnswerMail(key, on ? MailWriteType::Reply : MailWriteType::ReplyAll);
    Count(model_->session_type(), several, on ? "reply" : "reply_all");
  } else if (request.Get("forward", &on)) {
    if (mail && on) AnswerMail(key, MailWriteType::Forward);
  } else if (const Json* menu = request.Find("menu")) {
    int x = 0, y = 0;
    if (mail && menu->Get("x", &x) && menu->Get("y", &y)) {
      // An empty rectangle 10 below the point the page names, so (100, 50) becomes (100, 60)
      // before it is turned into screen coordinates. The menu opens at its corner.
      const Rect place = view()->PageToScreen({x, y + kGap, x, y + kGap});
      ShowMailMenu(mail, {place.left, place.top});
    }
    Count(model_->session_type(), several, "more");
  }
  query->Success();
}

void MailReadViewController::LoadMore(const Json& request, const Query& query) {
  constexpr int kMany = 200;  // the page is busy with them for a moment
  if (model_->cursor() == 0) return query->Failure(-1, "Invalided request.");
  // Measured anew each time, as the window may have changed its height. The 200 of "many" must
  // come after it, or it would be overwritten.
  UpdateBatchSize();
  if (request.Get("many", false)) model_->set_batch_size(kMany);
  const MailReadViewData data = MakeData(model_->GetNextBatchMails());
  // Nothing left is no failure: the page gets a success without a document.
  if (data.mails.empty()) return query->Success();
  // The query is answered when the infos are ready. Bound to show_, the answer is dropped if
  // another set is shown meanwhile, so old mails are not appended to a new set.
  MailReadViewHelper::PrepareMailInfos(data, traits_, show_.Bind([this, query](const std::string& document) {
    query->Success(document);
    StartPreload();
  }));
}

void MailReadViewController::ReloadViewerNextTime(const Json&, const Query& query) {
  // The page stays as it is for now; the next ShowMail takes kNoPage as a reason to load a new
  // one.
  loaded_page_ = kNoPage;
  query->Success();
}

void MailReadViewController::ShowAsSent(const Json& request, const Query& query) {
  entity::MailKey key;
  if (!MailReadViewHelper::ParseMailKey(request, &key)) return FailParameters(query);
  // Answered before the work, because the result reaches the page through the new head and content
  // and not through this query.
  query->Success();
  const entity::MailMetaPtr mail = model_->FindMail(key);
  if (!mail) return;
  // It has to be off the list before head and content are made again, or they would still be made
  // for a harmful mail.
  qx::HarmfulMails::GetInstance()->Remove(key);
  ResetMailHead(*mail);
  ReloadMailContent(key, false);
}

// Questions.

void MailReadViewController::OpenFakeMailURL(const Json& request, const Query& query) {
  std::string url;
  if (!request.Get("url", &url)) return FailParameters(query);
  const platform::WindowId owner = view()->GetWindow()->GetHandle();
  const platform::Point pointer = platform::GetCursorPosition();
  auto* const tip = new ArrowTipWindow(ArrowWindow::kTop, ArrowWindow::kCenter);
  tip->Create({.owner = owner});
  // The tip outlives this call, so the callback holds copies of the window id, the address and the
  // text, and nothing of the controller. Only the yes button opens the link.
  tip->SetContent(
      [owner, url, text = request.Get("text", std::string())](int result, bool) {
        if (result == ArrowTipWindow::kYes) OpenPageLink(owner, url, text);
      },
      "", FormatString(GetStringById("STRID_MAIL_READ_OPEN_FAKE_MIAL_LINK_TIPS"), url),
      "STRID_MAIL_READ_CONTINUE_VISIT", "", "STRID_CANCEL", "");
  tip->ShowAt({pointer.x, pointer.y, pointer.x, pointer.y});
  // The page does not wait for the choice; it learns only that the question is being asked.
  query->Success();
}

void MailReadViewController::ReconfirmOpenFakeMailAttach(const Json&, const Query& query) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_MAIL_READ_OPEN_FAKE_MIAL_ATTACH_TIPS");
  box->SetButtonTexts("", "STRID_MAIL_READ_CONTINUE_OPEN", "STRID_CANCEL");
  // Here the page does wait: the query is kept until the box is answered. Going on is the second
  // button, kNo, and whatever else ends the box gives false.
  box->ShowModal(view()->GetWindow()->GetHandle(), [query](int result) {
    query->Success(result == MsgBox::kNo ? R"({"continue":true})" : R"({"continue":false})");
  });
}

// The menu of one mail.

void MailReadViewController::ShowMailMenu(const entity::MailMetaPtr& mail, Point screen) {
  const platform::WindowId owner = view()->GetWindow()->GetHandle();
  // The command holds the mail itself, so it still works on the right one if the set changes while
  // the menu is open.
  const auto run =
      ToWeakCallback([this, mail](const MailMenuHandler::Command& command) { OnMoreMenuCommand(mail, command); });
  // A mail opened from a file gets three entries only: print, print preview and encoding.
  // Answering, moving and deleting are not offered.
  if (!traits_.external) {
    return MailMenuHandler::ShowSingleMailMenu(owner, screen, mail, MailMenuHandler::GetPromotionState(mail), run);
  }
  MenuItems items;
  for (const auto kind : {MailMenuHandler::kPrint, MailMenuHandler::kPrintPreview, MailMenuHandler::kSelectEncoding}) {
    items.push_back(MailMenuHandler::BuildMenuItem(kind));
  }
  // Meant for kSelectEncoding, which must therefore stay last in the list above.
  items.back().sub_menu = BuildEncodingMenu(*mail);
  auto* const menu = new MenuEx;
  if (!menu->Show(items, screen)) return;
  menu->SetCallback(MailMenuHandler::ToMenuCallback(run));
  menu->AdjustPosition();
}

void MailReadViewController::OnMoreMenuCommand(const entity::MailMetaPtr& mail,
                                               const MailMenuHandler::Command& command) {
  const bool several = model_->mails().size() > 1;
  switch (command.kind) {
    case MailMenuHandler::kDelete:
      // Count leaves promotions out, so their delete has an event of its own; in other sessions it
      // is counted like the answers below.
      if (model_->session_type() == kPromotionSession) {
        qx::Statistics::IncreaseCount("op_promotion_readview_more_delete");
        break;
      }
      [[fallthrough]];
    case MailMenuHandler::kReply:
    case MailMenuHandler::kReplyAll:
    case MailMenuHandler::kForward:
      Count(model_->session_type(), several, "more_" + MailMenuHandler::GetName(command.kind));
      break;
    case MailMenuHandler::kMoveTo:
      Count(model_->session_type(), several, "more_move");
      break;
    default:
      break;
  }
  const platform::WindowId owner = view()->GetWindow()->GetHandle();
  // Counted first, then done: true means that the common handler has taken the command, and the
  // page has nothing to do.
  if (MailMenuHandler::OnMenuSingleCallback(owner, mail, MailMenuHandler::kReadWindowMenu, command)) return;
  RunPageCommand(mail, command);
}

void MailReadViewController::RunPageCommand(const entity::MailMetaPtr& mail, const MailMenuHandler::Command& command) {
  if (command.kind == MailMenuHandler::kSelectEncoding) {
    qx::Statistics::IncreaseCount("op_readmail_encoding");
    // The choice may be carried out later, and the text is loaded again only from the callback,
    // with the mail as changed by it.
    ProcessEncodingMenuClick(command.value, mail, ToWeakCallback([this](const entity::MailMetaPtr& changed) {
                               ReloadMailContent(changed->key(), changed->has_calendar);
                             }));
  } else if (command.kind == MailMenuHandler::kPrintPreview) {
    ShowPrintPreview(mail);
  } else if (command.kind == MailMenuHandler::kPrint) {
    qx::Statistics::IncreaseCount("op_readmail_print");
    // The page can print a mail only if it is the read page and has that mail in its set;
    // otherwise the preview does it. The cast gives both branches the type void.
    const bool is_shown = loaded_page_ == kReadPage && model_->FindMail(mail->key());
    is_shown ? Print(mail->key()) : static_cast<void>(ShowPrintPreview(mail));
  }
}

}  // namespace ui
