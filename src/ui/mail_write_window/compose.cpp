/*
 * Opens compose windows for each way in which a mail can begin: blank, to given people, from a
 * mailto link, with files, from a stored mail, or as feedback. The functions that return bool
 * mostly wrap a Build function and report whether there is a window. BuildMailWriteWindow first
 * looks for one that already edits the mail. CreateMailWriteWindow checks the account and makes
 * the window, and a Start method then fills it. Questions about linked files and the packed logs
 * follow later, through callbacks on the window.
 */
#include "ui/mail_write_window/compose.h"

#include "engine/pages/mailto.h"
#include "entity/part_kinds.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/system_info.h"
#include "shared/paths.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "shared/version.h"
#include "shared/visible_text.h"
#include "shared/zlib.h"
#include "ui/base/window_size_config.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/error_tips.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr platform::Size kFirstSize = {980, 720};

// Null: there is no such account, or no window.
MailWriteWindow* CreateMailWriteWindow(int64_t account, const std::string& id = {}) {
  // This check is what lets the callers use KeyOf afterwards, which does not test for a missing
  // account.
  if (!cache::GetAccountMeta(account)) {
    LOG(ERROR) << "Nothing is written: there is no account " << account;
    return nullptr;
  }
  auto* const window = new MailWriteWindow;
  if (!id.empty()) window->SetWindowId(id);
  if (!window->Create({.title = GetStringById("STRID_MAIL_WRITE_NEWMAIL")})) return nullptr;
  RestorePlace(window, GetWindowSizeConfig().MailWriteWindowPos, kFirstSize);
  return window;
}

// Runs on a worker thread for WriteFeedback. Packs copies into a new temporary folder and leaves
// the logs themselves alone. A file that fails is skipped, and without a target folder the result
// is empty.
std::vector<std::string> CompressLogs() {
  const std::string logs = shared::GetPath(shared::paths::DIR_LOGS);
  const std::string target = platform::CreateTemporaryFolder(shared::GetPath(shared::paths::DIR_TMP), "logs");
  std::vector<std::string> files;
  if (target.empty()) return files;
  for (const platform::FileInfo& file : platform::ListFolder(logs, true)) {
    if (file.folder || platform::ExtensionOf(file.name) != ".log") continue;
    const std::string packed = platform::JoinPath(target, platform::NameOf(file.name) + ".gz");
    if (shared::zlib::GzipFile(platform::JoinPath(logs, file.name), packed)) {
      files.push_back(packed);
    } else {
      LOG(WARNING) << "Compress " << file.name << " failed";
    }
  }
  return files;
}

// Return leaves them out.
void AskForLinkedFiles(MailWriteWindow* window, const std::vector<std::string>& files) {
  constexpr size_t kMostShown = 5;
  std::string text = GetStringById("STRID_MAIL_WRITE_LINK_FILES");
  for (size_t i = 0; i < std::min(files.size(), kMostShown); ++i) {
    // The names come from the link, so broken UTF-8 is mended first, and then what could not be
    // seen in the message is dealt with.
    text += "\n" + shared::KeepVisible(shared::ToValidUtf8(files[i]));
  }
  // The number is the total, not the rest: 8 files give five names and then "… 8".
  if (files.size() > kMostShown) text += "\n… " + std::to_string(files.size());
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetButtonTexts("STRID_MAIL_WRITE_LINK_LEAVE", "STRID_MAIL_WRITE_LINK_ATTACH", "");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(window->GetHandle(), window->ToWeakCallback([=](int result) {
    // The buttons are set in the order Yes, No, so kNo is the second one, which attaches. Return
    // and closing the box must both leave the files out. The list is captured by value, as the
    // answer comes after this function has returned.
    if (result == MsgBox::kNo) window->AddAttachments(files);
  }));
}

// The account must exist, or this dereferences null. Call it only after CreateMailWriteWindow has
// returned a window.
entity::AccountKey KeyOf(int64_t account) {
  return cache::GetAccountMeta(account)->key();
}

}  // namespace

// The type is part of the id, so editing a mail and re-editing the same mail are two different
// windows.
std::string MakeMailWriteWindowId(int64_t account, int64_t mail, MailWriteType type) {
  return FormatAccountMailId(account, mail) + ":" + std::to_string(static_cast<int>(type));
}

MailWriteWindow* FindMailWriteWindow(const entity::MailKey& mail) {
  for (WindowEx* const window : WindowsManager::GetInstance()->GetWindowsByName(MailWriteWindow::kName)) {
    auto* const writing = dynamic_cast<MailWriteWindow*>(window);
    // The window itself is asked and not its id, because it may have been opened under the id of
    // another mail.
    if (writing && writing->Writes(mail)) return writing;
  }
  return nullptr;
}

MailWriteWindow* BuildMailWriteWindow(int64_t account, int64_t mail, MailWriteType type,
                                      const std::vector<entity::MailAddress>& recipients,
                                      const std::vector<int64_t>& stored_attachments) {
  // Rests on the order of MailWriteType: Edit and what follows it get a fixed id and so one window
  // per mail. Types before Edit get no id, and each call opens a new window.
  const std::string id = type >= MailWriteType::Edit ? MakeMailWriteWindowId(account, mail, type) : "";
  if (!id.empty()) {
    if (auto* const open = WindowsManager::GetInstance()->FindWindow<MailWriteWindow>(id)) {
      open->ActivateWindow();
      return open;
    }
    // A draft that was recovered takes the place of the one that the user had saved before.
    MailWriteWindow* const writing = type == MailWriteType::Edit ? FindMailWriteWindow({account, mail}) : nullptr;
    if (writing) {
      writing->ActivateWindow();
      return writing;
    }
  }
  MailWriteWindow* const window = CreateMailWriteWindow(account, id);
  if (!window) return nullptr;
  // The first match wins: stored attachments go before a stored mail, and `recipients` count only
  // in the last branch. New with a mail id still starts a blank mail.
  if (!stored_attachments.empty()) {
    window->StartWithAttachments(KeyOf(account), stored_attachments);
  } else if (mail != 0 && type != MailWriteType::New) {
    window->StartWithStoredMail(KeyOf(account), mail, type);
  } else {
    window->Start(KeyOf(account), recipients);
  }
  return window;
}

MailWriteWindow* BuildMailWriteWindowWithAttachment(int64_t account, const std::vector<std::string>& paths) {
  LOG(INFO) << "Writes a mail with " << paths.size() << " files";
  MailWriteWindow* const window = paths.empty() ? nullptr : CreateMailWriteWindow(account);
  if (!window) return nullptr;
  window->Start(KeyOf(account), {});
  window->AddAttachments(paths);
  return window;
}

MailWriteWindow* BuildMailWriteWindowWithMail(int64_t account, const entity::Mail& mail) {
  MailWriteWindow* const window = CreateMailWriteWindow(account);
  if (window) window->StartWithMail(KeyOf(account), mail);
  return window;
}

bool WriteMail(int64_t account) {
  return BuildMailWriteWindow(account, 0, MailWriteType::New) != nullptr;
}

bool WriteMailTo(int64_t account, const std::vector<entity::MailAddress>& recipients) {
  return BuildMailWriteWindow(account, 0, MailWriteType::New, recipients) != nullptr;
}

bool WriteMailToLink(int64_t account, const std::string& mailto) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const std::shared_ptr<entity::Mail> mail = meta ? qx::ParseMailTo(mailto, meta->key().kind) : nullptr;
  MailWriteWindow* const window = mail ? BuildMailWriteWindowWithMail(account, *mail) : nullptr;
  if (const std::vector<std::string> files = qx::GetLinkedFiles(mailto); window && !files.empty()) {
    // Posted, so that the window is set up and this call has returned before the question opens.
    // The lambda keeps its own copy of the list.
    shared::PostTaskToMain(window->ToWeakCallback([=] { AskForLinkedFiles(window, files); }));
  }
  return window;
}

bool WriteMailToLink(const std::string& mailto) {
  const int64_t account = GetShownAccount();
  if (account == 0) return false;
  if (WriteMailToLink(account, mailto)) return true;
  // In a task: whoever asked brings the main window to the front next, and would cover the message.
  shared::PostTaskToMain([] { ShowErrorTips(false, "STRID_MAIN_BAD_MAIL_LINK"); });
  return false;
}

bool WriteMailWithFiles(int64_t account, const std::vector<std::string>& paths) {
  return BuildMailWriteWindowWithAttachment(account, paths) != nullptr;
}

bool WriteMailWithAttachments(int64_t account, const std::vector<int64_t>& stored_attachments) {
  // Without this test an empty list would fall through to Start and open a blank mail.
  return !stored_attachments.empty() &&
         BuildMailWriteWindow(account, 0, MailWriteType::New, {}, stored_attachments) != nullptr;
}

bool CanWriteFeedback() {
  return !shared::GetServiceText("feedback_address").empty();
}

// The user sees the logs among the files of his mail, and may take them out.
bool WriteFeedback() {
  const int64_t account = GetShownAccount();
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // Tested before the mail is built, since the content is created from meta->type.
  if (!meta || !CanWriteFeedback()) return false;
  entity::Mail mail;
  mail.meta = std::make_shared<entity::MailMeta>();
  mail.meta->Subject = GetStringById("STRID_MAIL_WRITE_FEEDBACK_SUBJECT");
  mail.meta->Tos = std::vector<entity::MailAddress>{
      {GetStringById("STRID_TEAM_OF_QUOR_VANE"), shared::GetServiceText("feedback_address")}};
  mail.meta->OrigDate = mail.meta->ReceivedDate = platform::NowMs();
  const entity::MailContentPtr text = entity::CreateMailContentForAccountType(meta->type);
  text->ContentType = entity::kHtmlBody;
  // The line breaks leave room above for the user's own words. The Chinese sentence says that the
  // following information helps to understand the problem; app version and system name come after
  // it.
  text->OrigBody = std::make_shared<std::string>(
      FormatString("<br><br>以下信息能帮助我们了解问题<br>V%s, %s", shared::GetAppVersion(), platform::GetOsName()));
  mail.contents = {text};
  MailWriteWindow* const window = BuildMailWriteWindowWithMail(account, mail);
  if (!window) return false;
  // Packing can take a while, so the window is open before the logs are ready, and they are added
  // when the worker is done. If none could be packed, the mail stays without them.
  platform::WorkerPool::PostForResult(CompressLogs,
                                      window->ToWeakCallback([window](const std::vector<std::string>& logs) {
                                        if (!logs.empty()) window->AddAttachments(logs);
                                      }));
  return true;
}

bool AnswerMail(const entity::MailKey& mail, MailWriteType type) {
  return BuildMailWriteWindow(mail.account_id, mail.mail_id, type) != nullptr;
}

bool EditMail(const entity::MailKey& mail) {
  return BuildMailWriteWindow(mail.account_id, mail.mail_id, MailWriteType::Edit) != nullptr;
}

// Finds an open window by its id only. The search through FindMailWriteWindow is for Edit, where
// the window will replace the stored mail.
bool ReEditMail(const entity::MailKey& mail) {
  return BuildMailWriteWindow(mail.account_id, mail.mail_id, MailWriteType::ReEdit) != nullptr;
}

}  // namespace ui
