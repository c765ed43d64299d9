/*
 * Brings files and pictures into the mail and takes them out again. Paths from the dialogs, the
 * clipboard or a screenshot pass through AddFiles, which holds them in waiting_files_ until the
 * page is ready, then checks them and weighs the new total against the limit of the account. What
 * may go in reaches DoAddFiles, which enters it in the model first and then in the page. Listed
 * files that are too much for the mail can go as links or by another sender instead, and those
 * chosen as cloud attachments skip this path. While subject_follows_files_ is set, adding listed
 * files to a new mail and removing attachments both rewrite the subject.
 */
#include <optional>

#include "engine/care/mail_for_others.h"
#include "engine/cloud_files/upload_huge_attachment.h"
#include "engine/usage/statistics.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/json.h"
#include "shared/utf8.h"
#include "ui/base/clipboard_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/mail_size_limit.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/screenshot/tracker_window.h"
#include "ui/utils/file_dialogs.h"

namespace ui {
namespace {

// 3,221,225,472 bytes; a file of exactly this size still passes. The shift is done in 64 bits
// because the result does not fit into a 32-bit int.
constexpr int64_t kLargestFile = int64_t{3} << 30;

// "a.zip","b.zip": as many as a message has room for.
std::string ListNames(const std::vector<std::string>& paths) {
  // Quotes and commas between the names count towards this; the ending of a shortened list comes
  // on top.
  constexpr int kMost = 55;
  std::string names;
  for (const std::string& path : paths) {
    // The quote of the last name stays open, as in "a.zip","b.zip without its end, until the next
    // name or a return closes it.
    names += (names.empty() ? "\"" : "\",\"") + platform::NameOf(path);
    const std::string_view shown = shared::Utf16Prefix(names, kMost);
    if (shown.size() < names.size()) {
      return std::string(shown.substr(0, shown.size() - shown.ends_with(','))) + "\"...等附件,";
    }
  }
  return names + "\"";
}

std::vector<std::string> GetFilesForOthers(const std::vector<std::string>& paths) {
  std::vector<std::string> files;
  std::ranges::transform(paths, std::back_inserter(files), qx::GetFileForOthers);
  return files;
}

}  // namespace

void MailWriteWindow::ShowAttachMenu() {
  if (!qx::HasHugeAttachmentService()) return ChooseAttachments();
  // The position of the button is added to that of the window to place the menu just below its
  // left corner.
  const Rect button = FindControl("btn_box_atchmt")->GetPos(), window = GetPos(true);
  const MenuItems items = {
      {.menu_name = "add_as_normal_attach",
       .text_id = "STRID_MAIL_WRITE_ADD_AS_NORMAL_ATTACH",
       .chosen = ToWeakCallback([this] { ChooseAttachments(); })},
      {.menu_name = "add_as_cloud_attach",
       .text_id = "STRID_MAIL_WRITE_ADD_AS_CLOUD_ATTACH",
       .chosen = ToWeakCallback([this] { ChooseHugeAttachments(); })},
  };
  auto* const menu = new MenuEx;
  if (menu->Show(items, {window.left + button.left, window.top + button.bottom + ScaleInt(2)})) menu->AdjustPosition();
}

void MailWriteWindow::ChooseAttachments() {
  qx::Statistics::IncreaseCount("stat_add_as_normal_attach_count");
  // The dialog handles messages while it is open, so the window can be gone when it returns. No
  // member may be touched before this reference is checked.
  const WeakReference<MailWriteWindow> alive(this);
  const std::vector<std::string> files =
      shared::win::ShowOpenFileDialog(GetHandle(), GetStringById("STRID_MAILWRITE_CHOOSE_ATTACHEMENT"), {}, true);
  if (alive && !files.empty()) AddAttachments(files);
}

void MailWriteWindow::ChooseHugeAttachments() {
  qx::Statistics::IncreaseCount("stat_add_as_cloud_attach_count");
  const WeakReference<MailWriteWindow> alive(this);
  const std::vector<std::string> files =
      shared::win::ShowOpenFileDialog(GetHandle(), GetStringById("STRID_MAILWRITE_CHOOSE_ATTACHEMENT"), {}, true);
  // An empty choice is passed on too, unlike in ChooseAttachments, so AskForHugeFiles has to take
  // an empty list.
  if (alive) AskForHugeFiles(GetFilesForOthers(files));
}

void MailWriteWindow::AddAttachments(const std::vector<std::string>& paths) {
  // The paths are mapped before AddFiles sees them, so those that wait for the page are mapped
  // already. Pictures go in under the paths they came with.
  AddFiles(GetFilesForOthers(paths), kListedFile);
}

void MailWriteWindow::InsertPictures(const std::vector<std::string>& paths) {
  AddFiles(paths, kPictureWithin);
}

// All of them or none: nobody should have to find out which are missing.
bool MailWriteWindow::CheckFiles(const std::vector<std::string>& paths) {
  // Collected to the end so that one message names them all. A folder or an unreadable file ends
  // the check at once, and its message wins even if a file before it was too large.
  std::vector<std::string> too_large;
  for (const std::string& path : paths) {
    const std::optional<platform::FileInfo> info =
        platform::IsFolder(path) ? std::nullopt : platform::GetFileInfo(path);
    if (!info) {
      ShowTipsBox(GetStringById("STRID_MAIL_WRITE_ATTACH_IS_NOT_ALLOW"));
      return false;
    }
    if (info->size > kLargestFile) too_large.push_back(path);
  }
  if (too_large.empty()) return true;
  qx::Statistics::IncreaseCount("stat_out_limit_attachment_count", static_cast<int>(too_large.size()));
  ShowTipsBox(FormatString(GetStringById("STRID_HUGE_ATTACHMENT_TOO_LARGE"), ListNames(too_large)));
  return false;
}

// What is larger than the mail server takes is the user's choice.
void MailWriteWindow::AddFiles(const std::vector<std::string>& paths, FileKind kind) {
  // Nothing is checked or counted yet; the paths are only kept by kind, in the order in which they
  // came.
  if (!edit_ready_) {
    std::vector<std::string>& waiting = waiting_files_[kind];
    waiting.insert(waiting.end(), paths.begin(), paths.end());
    return;
  }
  if (paths.empty() || !CheckFiles(paths)) return;
  int64_t total = model_->GetAttachmentTotal();
  for (const std::string& path : paths) {
    // A file that vanished after CheckFiles adds nothing to the total.
    if (const std::optional<platform::FileInfo> info = platform::GetFileInfo(path)) total += info->size;
  }
  const int64_t account = model_->account().id;
  // The order matters: what fits goes in without a question, then links are tried, then another
  // sender. Pictures cannot go either way, so for them only the question below remains.
  if (!IsOverSizeLimit(account, total)) return DoAddFiles(paths, kind);
  if (kind == kListedFile && qx::TakesHugeAttachments(account)) return AddWhatFits(paths);
  if (kind == kListedFile && OfferHugeSender(paths, false)) return;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(DescribeSizeLimit(account));
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_CONTINUE", "STRID_CANCEL", "");
  // The list is captured by value because the answer may come after the caller's list is gone. A
  // yes adds everything in spite of the limit.
  box->ShowModal(GetHandle(), ToWeakCallback([this, paths, kind](int result) {
                   if (result == MsgBox::kYes) DoAddFiles(paths, kind);
                 }));
}

void MailWriteWindow::AddWhatFits(const std::vector<std::string>& paths) {
  std::vector<std::string> fitting, large;
  int64_t total = model_->GetAttachmentTotal();
  for (const std::string& path : paths) {
    const std::optional<platform::FileInfo> info = platform::GetFileInfo(path);
    const int64_t size = info ? info->size : 0;
    // Each file is tried against what was accepted so far, and a refused one does not use up room.
    // If the limit were 50 MB with 20 MB in the mail, files of 25, 10 and 4 MB would give 45 (in),
    // 55 (out) and 49 (in).
    const bool fits = !IsOverSizeLimit(model_->account().id, total + size);
    if (fits) total += size;
    (fits ? fitting : large).push_back(path);
  }
  if (!fitting.empty()) DoAddFiles(fitting, kListedFile);
  if (!large.empty()) OfferHugeFiles(large);
}

std::vector<std::string> MailWriteWindow::GetWaitingFiles(FileKind kind) const {
  const auto waiting = waiting_files_.find(kind);
  return waiting == waiting_files_.end() ? std::vector<std::string>() : waiting->second;
}

void MailWriteWindow::DoAddFiles(const std::vector<std::string>& paths, FileKind kind) {
  MailWriteView::Attachments added;
  for (const std::string& path : paths) {
    if (const entity::MailAttachmentPtr file = model_->AddAttachment(path, kind)) added.push_back(file);
  }
  // A file that the model refuses does not hold back the others; the user is told, and the rest go
  // in.
  if (added.size() < paths.size()) ShowTipsBox(GetStringById("STRID_MAIL_WRITE_ATTACH_IS_NOT_ALLOW"));
  if (added.empty()) return;
  SetModified();
  if (kind == kPictureWithin) {
    qx::Statistics::IncreaseCount("op_writemail_add_pic", static_cast<int>(added.size()));
    // Pictures leave here, so adding one never changes the subject.
    return view_->InsertInlineAttachment(added, true);
  }
  for (const entity::MailAttachmentPtr& file : added) qx::Statistics::CountAttachmentType(file->Name);
  view_->InsertExtendAttachment(added);
  // A subject made from the files is not the user's own. The first file fills an empty subject and
  // sets the flag, and a second one may therefore rewrite it although it is no longer empty.
  const bool has_own_subject = !subject_->GetText().empty() && !subject_follows_files_;
  if (model_->type() != MailWriteType::New || has_own_subject) return;
  const ProgramChange change(this);
  subject_follows_files_ = true;
  subject_->SetText(model_->GetAttachmentSubject());
}

void MailWriteWindow::InsertClipboardPicture() {
  const std::string path = SaveClipboardBitmapToTempFile();
  if (!path.empty()) InsertPictures({path});
}

void MailWriteWindow::TakeScreenshot() {
  if (TrackerWindow::Find()) return;
  qx::Statistics::IncreaseCount("op_writemail_add_screenshot");
  TrackerWindow::StartWithout(this, ToWeakCallback([this](const ScreenshotOutcome& outcome) {
                                // The picture is read back from the clipboard, not from the
                                // outcome, so any other ending must not insert what happens to lie
                                // there.
                                if (outcome.picture && outcome.code == ScreenshotOutcome::kOnClipboard) {
                                  InsertClipboardPicture();
                                }
                              }));
}

void MailWriteWindow::OnAttachmentsRemoved(const std::vector<std::string>& ids) {
  std::set<int64_t> removed;
  for (const std::string& text : ids) {
    // The page sends ids as text; what does not read as a number is skipped, and an id named twice
    // counts once.
    if (int64_t id = 0; shared::Json(text).Read(&id)) removed.insert(id);
  }
  model_->RemoveAttachments(removed);
  ShowTransfer();
  SetModified();
  // The flag stays set even when the last file goes, so files added later still shape the subject.
  if (!subject_follows_files_) return;
  const ProgramChange change(this);
  subject_->SetText(model_->GetAttachmentSubject());
}

}  // namespace ui
