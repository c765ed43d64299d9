/*
 * Cuts the visible texts of a mail to what a browser can lay out quickly, and writes the uncut
 * text to a file. ShortenTexts spends one budget over the texts in their order; the two Find
 * functions charge for lines or tags and say where the budget runs out. WriteLongText writes a
 * file only if something had to be cut, OpenWholeText whenever it can load the mail. Loading for
 * OpenWholeText runs as a database task, unpacking and writing on the worker pool.
 */
#include "engine/pages/long_text.h"

#include <algorithm>

#include "engine/pages/attachment_preview.h"
#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/html_tokens.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/mail/load_mail.h"

namespace qx {
namespace {

// Each line and each element takes the browser as long as some tens of letters.
constexpr size_t kMostShown = 2 << 20, kLine = 30, kTag = 10, kLongLine = 1000;

// Where the text ends that `room` is enough for; what it takes is taken from that.
size_t FindEndOfPlainText(std::string_view text, size_t* room) {
  for (size_t at = 0; at < text.size();) {
    // Without a further newline, find gives npos, and the minimum turns that into the end of the
    // text.
    const size_t end = std::min(text.find('\n', at), text.size() - 1) + 1;
    const size_t cost = end - at + kLine;
    // Only a line over 1000 bytes is cut inside. With 2000 left, one of 5000 costs 5030 and is cut
    // after 2000; with 40 left, one of 20 costs 50 and is left out whole.
    if (cost > *room) return at + (end - at > kLongLine ? std::min(*room, end - at) : 0);
    *room -= cost;
    at = end;
  }
  return text.size();
}

// Pictures may stand in the text itself, so of a tag only its beginning counts.
size_t FindEndOfHtml(std::string_view html, size_t* room) {
  constexpr size_t kMostOfTag = 50;
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken token; reader.Next(&token);) {
    const size_t size = token.end - token.begin;
    // A tag with a picture of 100,000 bytes costs 50 + 10 = 60. When the room runs out, a text is
    // cut inside but a tag is left out whole.
    const size_t cost = token.kind == shared::HtmlToken::kText ? size : std::min(size, kMostOfTag) + kTag;
    if (cost > *room) return token.begin + (token.kind == shared::HtmlToken::kText ? *room : 0);
    *room -= cost;
  }
  return html.size();
}

// "": it cannot be written.
std::string WriteText(const entity::Mail& mail) {
  const entity::MailMeta& meta = *mail.meta;
  const std::string path = storage::MakeAttachmentFilePath(meta.account_id, -meta.LocalId, "正文.txt");
  const std::string text = entity::GetVisibleText(mail.contents, meta.PreferredCharset);
  if (platform::CreateFolder(platform::FolderOf(path)) && platform::WriteFile(path, text)) return path;
  LOG(ERROR) << "The whole text cannot be written to " << path;
  return {};
}

}  // namespace

bool ShortenTexts(entity::Mail* mail) {
  const std::vector<entity::MailContentPtr> texts = entity::GetVisibleTexts(mail->contents);
  size_t bytes = 0;
  // An upper bound: the dearest byte is a lone newline, 1 + 30 = 31. Up to 67,650 bytes in all
  // cannot exceed the budget, so such mails return without being scanned.
  for (const entity::MailContentPtr& text : texts) bytes += text->OrigBody->size() * (kLine + 1);
  if (bytes <= kMostShown) return false;
  size_t room = kMostShown;
  std::vector<entity::MailContentPtr> shown;
  for (const entity::MailContentPtr& text : texts) {
    const std::string& body = *text->OrigBody;
    const size_t end =
        text->ContentType == entity::kHtmlBody ? FindEndOfHtml(body, &room) : FindEndOfPlainText(body, &room);
    if (end == body.size()) {
      shown.push_back(text);
      continue;
    }
    // Cloned, because the content objects may be shared with another copy of the mail, as in
    // WriteLongText. The texts behind this one are dropped.
    shown.push_back(text->Clone());
    shown.back()->OrigBody = std::make_shared<std::string>(body, 0, end);
    mail->contents = std::move(shown);
    return true;
  }
  return false;
}

std::string MakeLinkToWholeText(const entity::MailKey& mail) {
  return "<p class=\"QXWhole\">这封邮件很长，这里只显示开头部分。<a href=\"" +
         MakeSchemeResourceUrl(SchemeUrlKind::kMailContent, mail.account_id, mail.mail_id) + "\">打开全文</a></p>";
}

void OpenWholeText(platform::WindowId owner, const entity::MailKey& mail) {
  shared::PostTaskToDb([owner, mail] {
    const std::shared_ptr<entity::Mail> whole = storage::LoadCompressedMail(mail.account_id, mail.mail_id);
    // If the mail cannot be loaded, nothing opens and nobody is told.
    if (!whole) return;
    platform::WorkerPool::Post([owner, whole] {
      storage::UnpackTexts(whole.get());
      win::PreviewAttachmentOnWorkerPool(owner, whole->meta->account_id, WriteText(*whole), "", false, false);
    });
  });
}

void WriteLongText(const entity::MailPtr& mail, std::function<void(const std::string& path)> written) {
  const auto write = [mail] {
    // Only this copy is shortened; the file gets the full texts of `mail`.
    entity::Mail shown = *mail;
    return ShortenTexts(&shown) ? WriteText(*mail) : "";
  };
  platform::WorkerPool::PostForResult(write, [written = std::move(written)](const std::string& path) {
    // Empty means that nothing was cut or that the file could not be written.
    if (!path.empty()) written(path);
  });
}

}  // namespace qx
