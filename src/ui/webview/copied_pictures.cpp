#include "ui/webview/copied_pictures.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "engine/pages/mail_virtual_part_mapper.h"
#include "platform/base/worker_pool.h"
#include "platform/files/path.h"
#include "platform/window/offered_data.h"
#include "shared/paths.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/mail/attachment_provider.h"
#include "ui/utils/embedded_pictures.h"

namespace ui {
namespace {

constexpr std::string_view kOwn = "quorvane://webui/";

using Files = std::map<std::string, std::string, std::less<>>;  // by address

std::set<std::string>& GetCopied() {
  static std::set<std::string> addresses;
  return addresses;
}

std::set<std::string> FindAddresses(std::string_view html) {
  std::set<std::string> addresses;
  for (size_t at = 0; (at = html.find(kOwn, at)) != html.npos; at += kOwn.size()) {
    addresses.emplace(html.substr(at, html.find_first_of("\"'<> ", at) - at));
  }
  return addresses;
}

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
  constexpr int64_t kLargestPicture = 32 << 20;
  std::string result;
  size_t done = 0;
  for (size_t at = 0; (at = html.find(kOwn, at)) != html.npos; at += kOwn.size()) {
    const size_t length = std::min(html.find_first_of("\"'<> ", at), html.size()) - at;
    const auto file = files.find(std::string_view(html).substr(at, length));
    const std::string picture = file == files.end() ? "" : MakePictureUrl(file->second, kLargestPicture);
    if (picture.empty()) continue;
    result.append(html, done, at - done).append(picture);
    done = at + length;
  }
  return result.append(html, done);
}

void DidCopy() {
  const platform::OfferedData copied = platform::GetClipboard();
  std::string html = copied.GetHtml();
  const std::set<std::string> addresses = FindAddresses(html);
  if (addresses.empty()) return;
  GetCopied().insert(addresses.begin(), addresses.end());
  const auto put = [html, text = copied.GetText(), image = copied.GetImage()](const std::string& embedded) {
    const bool is_still_there = platform::GetClipboard().GetHtml() == html;
    if (is_still_there && embedded != html) platform::SetClipboard({.text = text, .html = embedded, .image = image});
  };
  shared::PostTaskForResult(
      shared::QX_DB, [addresses] { return FindFiles(addresses); },
      [html, put](const Files& files) {
        platform::WorkerPool::PostForResult([html, files] { return EmbedPictures(html, files); }, put);
      });
}

}  // namespace

void EmbedCopiedPictures() {
  platform::SetCopyListener(DidCopy);
}

bool WasCopiedHere(const std::string& url) {
  return GetCopied().contains(url);
}

}  // namespace ui
