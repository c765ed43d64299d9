#pragma once

// A window puts a MailReadView into itself, starts it, and tells it which mails to show; it comes back by itself when
// its renderer dies. The page gets the heads at once and the stored texts by their addresses; each mail that it opens
// it reports, and only then what is missing is fetched. While no mail is chosen, GuideView has its place. How large
// mails are is one setting, "MailZoom", for all windows. MailReadWindow has mails in windows of their own, and the
// print preview; ReadingWindow is what they share with the correspondences. The stored copy of a mail file lives as
// long as its ExternalMailHolder. What a sender has laid out looks as in a browser, pixel for pixel; only a text
// without a layout gets our type (common/mail.css, whose rules weigh less than any of the sender's); which is which,
// and how wide it runs, MakeDocument decides (engine/pages/foreign_html.cpp). All read pages share a renderer, and no
// other page has that one: when it hangs it is ended, and the mail that did it is a text from then on
// (engine/pages/harmful_mails.h). The mails beside the one that is read are laid out ahead (pages/mailViewer/ahead.ts).
// Preview and paper are the same (common/paper.ts). WhatIsLaidOutLooksLikeInABrowser tests that, with
// NEWSLETTERS=folder also of the HTML files in there. MailPrinter prints, once the text and its pictures have come.
// When nobody reads on, the page has the engine clear away what the mails before have left (bench/run memory).
// bench/run open measures a click.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/pages/js_module.h"
#include "model/lookup/flow_types.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_read_window/mail_printer.h"
#include "ui/mail_read_window/mail_read_types.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_helper.h"
#include "ui/mail_read_window/mail_read_view_model.h"
#include "ui/mail_read_window/preload_mail_delegate_wrapper.h"
#include "ui/network/network_status_manager.h"
#include "ui/webview/web_view_controller.h"

namespace qx {
class JsStorageModule;
class JsUIModule;
}  // namespace qx

namespace ui {

// Drives the read page of one view: which mails it shows, what is fetched of them, and what happens to them meanwhile.
// A mail goes to the page at once; the page reports each one that is open, and only then what it lacks is fetched.
// UI thread.
//
//   mail_read_view_controller.cpp   pages, and the mails that they are given
//   mail_read_view_fetch.cpp        the text of one mail, its files and pictures
//   mail_read_view_events.cpp       what happens in the client
//   mail_read_view_actions.cpp      what the page asks for
//   mail_read_view_receipt.cpp      the receipt that a sender has asked for
//   mail_read_view_meeting.cpp      answers to invitations
//   mail_read_view_find.cpp         words in a conversation
//   mail_printer.h                  printing
class MailReadViewController final : public WebViewController<MailReadView>,
                                     public PreloadMailDelegateWrapper,
                                     public std::enable_shared_from_this<MailReadViewController> {
 public:
  using Traits = MailReadViewHelper::Traits;
  explicit MailReadViewController(MailReadView* view);
  ~MailReadViewController() override;

  void Initialize(int page_mode, Traits traits);
  void RegisterUIModule(qx::JsUIModule* module);
  void RegisterStorageModule(qx::JsStorageModule* module);
  using SelectMailCallback = std::function<void(const entity::MailKey& mail, bool by_user)>;
  using ForeignMailCallback = std::function<void(const entity::MailKey& mail)>;
  void SetSelectMailCallback(SelectMailCallback callback) { select_mail_ = std::move(callback); }
  void SetForeignMailCallback(ForeignMailCallback callback) { foreign_mail_found_ = std::move(callback); }
  void SetFetchFailedCallback(std::function<void()> callback) { fetch_failed_ = std::move(callback); }
  void SetEmptiedCallback(std::function<void()> callback) { emptied_ = std::move(callback); }

  void ShowMail(const MailReadViewShowRequest& request);  // without mails: the page keeps what it shows
  void PrepareMails(const entity::MailMetas& mails);      // that are probably shown next
  void Refresh();                                         // the same mails, from the beginning
  void ResetView();                                       // an empty page
  void ReloadMail(const entity::MailKey& mail);
  void ReloadUnloadedMails();
  void RefreshContactMails(const std::string& address);  // its name or photo is another
  void UpdateMailHead(const entity::MailKey& mail, const std::string& title);
  // Reads its text once more.
  void ReloadMailContent(const entity::MailKey& mail, bool has_calendar);
  void RemoveShownMails(const std::map<int64_t, std::set<int64_t>>& ids, bool by_user);  // by account
  void ShowMailMenu(const entity::MailMetaPtr& mail, Point screen);
  // What menus offer of the text itself: printing, and another charset.
  void RunPageCommand(const entity::MailMetaPtr& mail, const MailMenuHandler::Command& command);
  void Print(const entity::MailKey& mail) { printer_.Print(mail); }  // and what is shown with it
  // What has come of all that is printed: for each of both "coming", "missing" or "there".
  void GetPaper(std::function<void(const std::string& text, const std::string& pictures)> done);
  void EndPaper();  // the page may forget it
  void NotifyFullScreen(bool on);
  void OnWebReady(const std::string& params) override;
  void OnPageAgain() override;
  const MailReadViewModel& model() const { return *model_; }
  bool IsForeign(const entity::MailKey& mail) const { return foreign_mails_.contains(mail); }

 private:
  // Pages.
  enum LoadedPage { kNoPage, kReadPage, kPilePage, kPaperPage };
  LoadedPage GetWantedPage() const;
  void LoadPage(LoadedPage page);
  void OnRenderCrash();
  void RestorePage();
  void GiveBackMemory();
  void ShowCurrentMails();
  void NotifyWebuiShowMail();
  void CoverUntilShown();
  void DidShowMails();
  void Uncover();
  void UpdateMultiView();
  void UpdateBatchSize();
  void TellFullScreen();
  void SendMails(const char* call, const entity::MailMetas& mails);  // "addMails" or "appendNewMail"
  void RemoveMails(const entity::MailMetas& mails);
  void ResetBigTitle();
  void Call(const std::string& script, const entity::MailKey& mail);  // waits until the page has opened the mail
  void CallSet(const std::string& script);                            // waits until it has the set
  MailReadViewData MakeData(entity::MailMetas mails) const;

  // Fetching.
  void FetchMail(const entity::MailKey& mail);
  void ResetExternalMail(const entity::MailKey& mail);
  void ResetMailInfo(const entity::MailKey& key, const entity::Mail& mail);
  void DidFetchContent(const entity::MailKey& mail, bool has_calendar, const shared::ErrorPtr& error);
  void ResetContentSrc(const entity::MailKey& mail, const std::string& url_end, bool changed);
  void DidFetchPicture(const entity::MailKey& mail, const entity::AttachmentPtr& picture);
  void DidFetchMail(const entity::MailKey& key, const entity::MailPtr& mail, const shared::ErrorPtr& error);
  void FindLanguage(const entity::MailKey& key, const entity::MailPtr& mail);
  void ReportFetchFailure(const entity::MailKey& mail, const shared::ErrorPtr& error);
  void ResetCalendarSrc(const entity::MailKey& mail);
  void ResetMailHead(const entity::MailMeta& mail);

  // Mails that the user may open next.
  void StartPreload();
  entity::MailKey GetNextSummaryMail() override;
  entity::MailKey GetNextInlineMail() override;
  entity::MailKey GetNextMail() override;
  void OnPreloadFinished(const entity::MailKey& mail, const shared::ErrorPtr& error, const entity::MailMetaPtr& meta,
                         bool lacks_pictures) override;

  // What happens in the client.
  void BindNotifications();
  void OnMailChanged(const entity::MailMetaPtr& mail);
  void OnNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails);
  void AddToConversation(const entity::MailMetas& mails);
  void OnReadViewEvent(const entity::MailKey& mail, int kind, const std::string& json);
  void OnAttachmentStates(const entity::MailKey& mail, const std::vector<std::pair<int64_t, int>>& states);
  void OnPhoto(const std::string& address, const std::string& merchant, const std::string& path);
  void ResetCalendarSrcOfMeetings();

  // What the page asks for. Each answers the query.
  using Query = qx::JsQueryPtr;
  using Action = void (MailReadViewController::*)(const shared::Json& request, const Query& query);
  void DispatchReadMailEvent(const std::string& request, const Query& query);
  void SelectMail(const shared::Json& request, const Query& query);
  void MarkFlag(const shared::Json& request, const Query& query);
  void RecallMail(const shared::Json& request, const Query& query);
  void RunMenuAction(const shared::Json& request, const Query& query);
  void LoadMore(const shared::Json& request, const Query& query);
  void OpenFakeMailURL(const shared::Json& request, const Query& query);
  void ReconfirmOpenFakeMailAttach(const shared::Json& request, const Query& query);
  void ReloadViewerNextTime(const shared::Json& request, const Query& query);
  void AnswerReadReceipt(const shared::Json& request, const Query& query);
  void ReplyMeeting(const shared::Json& request, const Query& query);
  void ChangeMeeting(const shared::Json& request, const Query& query);
  void TrustMeetingMail(const shared::Json& request, const Query& query);
  void ShowAsSent(const shared::Json& request, const Query& query);
  void LayOut(const shared::Json& request, const Query& query);
  void OnScreen(const shared::Json& request, const Query& query);
  void CountWords(const shared::Json& request, const Query& query);
  struct WordCount;
  void GoOnCounting(const std::shared_ptr<WordCount>& count);
  void DidFind(const shared::Json& request, const Query& query);
  void OnMoreMenuCommand(const entity::MailMetaPtr& mail, const MailMenuHandler::Command& command);

  // A read receipt, in the order of its steps.
  void SendReadReceipt(const entity::MailKey& mail);
  void GetReceiptContent(const entity::MailKey& mail, bool chinese);
  void DoSendReadReceipt(const entity::MailKey& mail, bool chinese, const std::string& content);

  Traits traits_;
  std::unique_ptr<MailReadViewModel> model_;
  SelectMailCallback select_mail_;
  ForeignMailCallback foreign_mail_found_;
  std::function<void()> emptied_, fetch_failed_;
  std::set<entity::MailKey> foreign_mails_;  // of those that were fetched, in a language that may want translation
  LoadedPage loaded_page_ = kNoPage;
  bool fixed_set_ = false;
  bool is_chosen_ = true;  // by the user: what the page opens is read
  bool show_when_ready_ = false;
  bool full_screen_ = false;
  int crashes_ = 0;  // within the last minute
  int shown_sets_ = 0;

  platform::WeakBinder show_;  // what was asked for the set that is shown
  platform::WeakBinder find_;  // the last search
  struct Fetch {
    platform::WeakBinder answers;
    bool was_whole = false;                    // all texts were stored before
    bool has_text = false, has_ended = false;  // first the texts, then the pictures within
  };
  std::map<entity::MailKey, Fetch> fetches_;
  MailPrinter printer_{this};
  platform::Timer show_timer_, refresh_timer_, reload_timer_, status_timer_, photo_timer_, calendar_timer_,
      crash_timer_, rest_timer_, cover_timer_;
  shared::Json changed_heads_, changed_photos_;  // lists, sent together

  notify::MailNotificationDelegate mail_events_;
  notify::PhotoNotificationDelegate photo_events_;
  notify::AttachmentNotificationDelegate attachment_events_;
  notify::MailReadViewNotificationDelegate view_events_;
  notify::ContactsNotificationDelegate contact_events_;
  NetworkStatusDelegate network_events_;
};

}  // namespace ui
