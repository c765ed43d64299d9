/*
 * Replaces the client's own picture addresses in copied HTML with the pictures themselves.
 * EmbedCopiedPictures reads the clipboard and collects the addresses, looks up their files on
 * QX_DB, and embeds the pictures on the worker pool. The last step writes the result back only if
 * the clipboard still holds the same HTML. The addresses are also remembered, which is what
 * WasCopiedHere answers from.
 */
#include "ui/webview/copied_pictures.h"

#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/pages/mail_virtual_part_mapper.h"
#include "platform/base/ascii.h"
#include "platform/base/worker_pool.h"
#include "platform/files/path.h"
#include "platform/window/offered_data.h"
#include "shared/html_parser.h"
#include "shared/html_tokens.h"
#include "shared/paths.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/mail/attachment_provider.h"
#include "ui/utils/embedded_pictures.h"

namespace ui {
namespace {

constexpr std::string_view kOwn = "quorvane://webui/";

using Files = std::map<std::string, std::string, std::less<>>;  // by address

// Shared by EmbedCopiedPictures and WasCopiedHere without a lock, so both have to be called on the
// same thread.
std::set<std::string>& GetCopied() {
  static std::set<std::string> addresses;
  return addresses;
}

// The addresses of the pictures that the client has given out. A text that was copied may hold others, written by
// strangers who want pictures out of other mails.
std::vector<shared::HtmlAttribute> FindPictures(std::string_view html) {
  std::vector<shared::HtmlAttribute> addresses;
  if (!html.contains(kOwn)) return addresses;
  shared::HtmlTokenReader reader(html);
  shared::HtmlAttribute address;
  for (shared::HtmlToken tag; reader.Next(&tag);) {
    if (tag.kind != shared::HtmlToken::kStartTag) continue;
    // The content of a style element is text, not markup: something in it that looks like an img
    // tag must not count as a picture.
    if (platform::EqualsIgnoringCase(tag.name, "style")) reader.SkipText(tag.name);
    const bool is_picture = platform::EqualsIgnoringCase(tag.name, "img") && reader.FindAttribute(tag, "src", &address);
    if (is_picture && qx::ParseSchemeUrl(address.Value())) addresses.push_back(address);
  }
  return addresses;
}

// The path stays empty for a kind that has no branch here, and for a mail part without a record.
std::string FindFile(const qx::SchemeUrl& url) {  // QX_DB
  using enum qx::SchemeUrlKind;
  std::string path;
  if (url.kind == kVirtualPart) {
    qx::MailVirtualPartMapper::GetInstance()->GetPath(url.id, &path);
  } else if (url.kind == kMailPart) {
    const entity::MailAttachmentPtr part = storage::GetMailAttachments(url.account_id, url.id);
    if (part) path = part->LocalPath;
  } else if (url.kind == kImageCache) {
    path = platform::JoinPath(shared::GetPath(shared::paths::DIR_IMAGES), url.name);
  }
  return path;
}

Files FindFiles(const std::set<std::string>& addresses) {
  Files files;
  for (const std::string& address : addresses) {
    if (const std::optional<qx::SchemeUrl> url = qx::ParseSchemeUrl(address)) files.emplace(address, FindFile(*url));
  }
  return files;
}

// What has no file stays as it is.
std::string EmbedPictures(const std::string& html, const Files& files) {
  // 32 << 20 is 33,554,432. The limit is passed for each picture separately; nothing here limits
  // their sum.
  constexpr int64_t kLargestPicture = 32 << 20;
  std::vector<shared::HtmlEdit> edits;
  for (const shared::HtmlAttribute& address : FindPictures(html)) {
    const auto file = files.find(address.Value());
    const std::string picture = file == files.end() ? "" : MakePictureUrl(file->second, kLargestPicture);
    // The span is measured by the written form, because the edit applies to the source text and
    // Value() may differ from it in length. The replacement brings its own quotes.
    if (!picture.empty()) edits.push_back({address.position, address.written.size(), '"' + picture + '"'});
  }
  return shared::ApplyHtmlEdits(html, std::move(edits));
}

}  // namespace

void EmbedCopiedPictures() {
  const platform::OfferedData copied = platform::GetClipboard();
  std::string html = copied.GetHtml();
  std::set<std::string> addresses;
  for (const shared::HtmlAttribute& address : FindPictures(html)) addresses.insert(address.Value());
  if (addresses.empty()) return;
  // Set before the lookup starts, so WasCopiedHere knows the addresses while the embedding is
  // still under way. A copy without such pictures has returned above and leaves the earlier set in
  // place.
  GetCopied() = addresses;
  const auto put = [html, text = copied.GetText(), image = copied.GetImage()](const std::string& embedded) {
    // The user may have copied something else while the files were being read; comparing the HTML
    // keeps that newer copy from being overwritten. When no picture could be embedded, the two
    // texts are equal and the clipboard is left alone.
    const bool is_still_there = platform::GetClipboard().GetHtml() == html;
    if (is_still_there && embedded != html) platform::SetClipboard({.text = text, .html = embedded, .image = image});
  };
  shared::PostTaskForResult(
      shared::QX_DB, [addresses] { return FindFiles(addresses); },
      [html, put](const Files& files) {
        platform::WorkerPool::PostForResult([html, files] { return EmbedPictures(html, files); }, put);
      });
}

void WatchCopies() {
  platform::SetCopyListener(EmbedCopiedPictures);
}

bool WasCopiedHere(const std::string& url) {
  return GetCopied().contains(url);
}

}  // namespace ui
