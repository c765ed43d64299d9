/*
 * Builds the client's own addresses under one origin and takes them apart again. The Make
 * functions join the origin, a folder or page, ids and an escaped name. ParseSchemeUrl goes the
 * other way: it cuts off fragment and query, decodes the path, refuses one with dot folders, and
 * then tells a page, a cached image or a row of kResources. Both directions share kResources and
 * MakeSeal, so the layout must change on both sides together. The secret behind the seals is made
 * once per process, so a sealed address from an earlier run is refused.
 */
#include "shared/scheme_url.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "platform/base/ascii.h"
#include "platform/crypto/crypto.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/text.h"
#include "shared/url_text.h"

namespace qx {
namespace {

constexpr std::string_view kOrigin = "quorvane://webui";
constexpr std::string_view kImages = "/.images/";

struct Resource {
  SchemeUrlKind kind;
  std::string_view folder;  // account and id stand below it
  std::string_view name;    // "": the caller's
};
// A kind without a row here, such as kPage, gets "" from MakeSchemeResourceUrl. Each folder ends
// in a slash, as ReadResource expects the account id to begin right after it.
constexpr Resource kResources[] = {
    {SchemeUrlKind::kMailInfo, "/mailinfo/", "mail.json"},
    {SchemeUrlKind::kMailContent, "/mailcontent/", "mail.html"},
    {SchemeUrlKind::kMailPart, "/mailpart/", ""},
    {SchemeUrlKind::kVirtualPart, "/mailvpart/", ""},
    {SchemeUrlKind::kMailCalendar, "/mailcalendar/", "calendar.json"},
    {SchemeUrlKind::kTranslatedContent, "/mailtranslatecontent/", "mail.js"},
};

// `kept` stands as it is, besides letters, digits and the four marks that are safe everywhere.
std::string Escape(std::string_view text, std::string_view kept = "") {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string escaped;
  for (const char c : text) {
    // A plain char may be negative, and then byte >> 4 would index before kDigits. Bytes from 0x80
    // up are of kind 3, so a two-byte character such as C3 A9 becomes %C3%A9.
    const auto byte = static_cast<uint8_t>(c);
    const int kind = shared::ClassifyChar(byte);
    if (kind == 1 || kind == 2 || std::string_view("-._~").find(c) != std::string_view::npos ||
        kept.find(c) != std::string_view::npos) {
      escaped += c;
    } else {
      escaped += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return escaped;
}

// Followed by "/". `file` says which one it is: its ids, or its path below the images folder.
std::string MakeSeal(std::string_view file) {
  // Made at the first call and the same until the process ends, so that MakeSeal gives the same
  // answer when an address is made and when it is parsed.
  static const std::string secret = platform::crypto::RandomBytes(32);
  constexpr size_t kLength = 24;
  std::string sealed = secret;
  sealed.append(file).append(secret);
  // 24 hex digits and a slash, so 25 characters stand before the name.
  return platform::crypto::HashHex(platform::crypto::HashKind::kSha256, sealed).substr(0, kLength) + '/';
}

// Takes the seal off. False: it is not that of this file.
bool TakeSeal(std::string_view file, std::string* name) {
  // The seal is computed anew from the ids and compared, not looked up. On a mismatch the name
  // stays as it was.
  const std::string seal = MakeSeal(file);
  if (!name->starts_with(seal)) return false;
  name->erase(0, seal.size());
  return true;
}

// 7 and 12 give "7/12/". This same text is a part of the address and what the seal of a mail part
// is made from.
std::string GetIds(int64_t first, int64_t second) {
  return std::to_string(first) + '/' + std::to_string(second) + '/';
}

// Needs the decoded path, or "%2e%2e" would pass. Only whole pieces count: "/a/../b" is refused,
// "/a..b" is not. Pieces are compared without white space around them, so " .. " is refused too.
bool StaysInFolder(std::string_view path) {
  if (path.find('\\') != std::string_view::npos || path.find('\0') != std::string_view::npos) return false;
  return std::ranges::none_of(shared::SplitAndTrim(path, '/'),
                              [](std::string_view part) { return part == "." || part == ".."; });
}

template <class T>
bool ReadNumber(std::string_view text, T* number) {
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, *number);
  // The whole text must be the number: "12a", "+5" and values too large for the type fail, while
  // "-5" is read.
  return !text.empty() && stop == end && error == std::errc();
}

// "7/12/name" below the folder of a resource.
bool ReadResource(std::string_view rest, SchemeUrl* url) {
  // In "7/12/name" the slashes are at 1 and 4, so the ids are the pieces "7" and "12" and the name
  // begins at 5.
  const size_t first = rest.find('/');
  const size_t second = first == std::string_view::npos ? first : rest.find('/', first + 1);
  if (second == std::string_view::npos) return false;
  url->name = rest.substr(second + 1);
  // The order counts: the seal is made from both ids, so they are read first, and it ends in a
  // slash itself, so it has to be off before the name is searched for one.
  return ReadNumber(rest.substr(0, first), &url->account_id) &&
         ReadNumber(rest.substr(first + 1, second - first - 1), &url->id) &&
         (url->kind != SchemeUrlKind::kMailPart || TakeSeal(GetIds(url->account_id, url->id), &url->name)) &&
         url->name.find('/') == std::string::npos;
}

}  // namespace

std::string MakeSchemeResourceUrl(SchemeUrlKind kind, int64_t first, int64_t second, const std::string& name,
                                  int image_size) {
  const auto* resource = std::ranges::find(kResources, kind, &Resource::kind);
  if (resource == std::end(kResources)) return {};
  std::string url(kOrigin);
  url.append(resource->folder) += GetIds(first, second);
  // Comes between the ids and the name, where ReadResource takes it off again.
  if (kind == SchemeUrlKind::kMailPart) url += MakeSeal(GetIds(first, second));
  // A fixed name from the table wins over the caller's; "part.do" stands in for an empty one, so
  // that the address does not end in a slash.
  url += resource->name.empty() ? Escape(name.empty() ? "part.do" : name) : std::string(resource->name);
  if (image_size > 0) url += "?size=" + std::to_string(image_size);
  return url;
}

std::optional<SchemeUrl> ParseSchemeUrl(std::string_view url) {
  if (!platform::EqualsIgnoringCase(url.substr(0, kOrigin.size()), kOrigin)) return std::nullopt;
  url.remove_prefix(kOrigin.size());
  url = url.substr(0, url.find('#'));
  // npos is the largest value, so min gives whichever mark comes first, or npos if there is
  // neither. "&time=" ends the path even without a question mark before it.
  const size_t query = std::min(url.find('?'), url.find("&time="));
  // Decoded after the cut, so that an escaped "%3F" or "%23" in a file name stays in the name and
  // does not begin a query or fragment.
  const std::string path = shared::PercentDecode(url.substr(0, query));
  if (!path.starts_with('/') || !StaysInFolder(path)) return std::nullopt;
  SchemeUrl result;
  if (query != std::string_view::npos && url.substr(query).starts_with("?size=")) {
    // A size that cannot be read does not spoil the address. For "?size=200&x=1" the 200 may be in
    // image_size already when ReadNumber fails on the rest, hence the reset to 0.
    if (!ReadNumber(url.substr(query + 6), &result.image_size) || result.image_size < 0) result.image_size = 0;
  }
  // Pages carry no seal, and their name keeps the whole path with the leading slash.
  if (path.starts_with("/pages/") || path.starts_with("/common/")) {
    result.kind = SchemeUrlKind::kPage;
    result.name = path;
    return result;
  }
  if (path.starts_with(kImages)) {
    result.kind = SchemeUrlKind::kImageCache;
    // The index right after the slash that ends the seal. The prefix has 9 characters and the seal
    // 24 before its slash, so the slash is at 33 and the name begins at 34. Without a further
    // slash this is path.size(), the name is empty and the comparison below fails.
    const size_t seal = std::min(path.find('/', kImages.size()), path.size() - 1) + 1;
    result.name = path.substr(seal);
    if (path.substr(kImages.size(), seal - kImages.size()) != MakeSeal(result.name)) return std::nullopt;
    return result;
  }
  for (const Resource& resource : kResources) {
    if (!path.starts_with(resource.folder)) continue;
    result.kind = resource.kind;
    if (!ReadResource(std::string_view(path).substr(resource.folder.size()), &result)) return std::nullopt;
    return result;
  }
  return std::nullopt;
}

std::string MakeImageCacheUrl(const std::string& path) {
  const std::string folder = shared::GetPath(shared::paths::DIR_IMAGES);
  // One more than the folder is its separator, so a path that is no longer than that has no file
  // name left.
  if (path.empty() || folder.empty() || path.size() <= folder.size() + 1 || !platform::IsInside(path, folder))
    return {};
  const std::string_view name = std::string_view(path).substr(folder.size() + 1);
  // The seal is made from the name before escaping, since ParseSchemeUrl compares it after
  // decoding. Slashes are kept so that subfolders stay readable as such.
  return std::string(kOrigin).append(kImages) + MakeSeal(name) + Escape(name, "/");
}

const char* GetWebUiPagePath(WebUiPage page) {
  // The value of WebUiPage is the index, so a new page goes to the same place in both lists.
  constexpr const char* kPaths[] = {"/pages/mailViewer/mailViewer.html",
                                    "/pages/write/writemail.html",
                                    "/pages/viewer/multiviewer.html",
                                    "/pages/viewer/print.html",
                                    "/pages/write/loading.html",
                                    "/pages/signature/signature.html",
                                    "/pages/settings/settings.html",
                                    "/pages/calendar/calendar.html",
                                    "/pages/guide/guidePage.html",
                                    "/pages/multiPage/signature_list/signature_list.html",
                                    "/pages/mailTemplate/mailTemplate.html",
                                    "/pages/mailTemplate/mailTemplate_common.html",
                                    "/pages/mailTemplate/mailTemplate_default.html",
                                    "/pages/mailTemplate/mailTemplate_funny.html"};
  // As size_t a negative value becomes a huge one, so the one comparison below covers both ends.
  const auto index = static_cast<size_t>(page);
  return index < std::size(kPaths) ? kPaths[index] : "";
}

std::string MakePageUrl(WebUiPage page) {
  return std::string(kOrigin) + GetWebUiPagePath(page);
}

std::string MakeMailViewerUrl(int64_t account, int64_t mail, bool translate) {
  // Account 7, mail 12 and translate give "?account=7&mail=12&translate=1". ParseSchemeUrl drops
  // this query and returns just the page.
  return MakePageUrl(WebUiPage::kMailViewer) + "?account=" + std::to_string(account) + "&mail=" + std::to_string(mail) +
         "&translate=" + (translate ? '1' : '0');
}

std::string MakeMultiViewerUrl(int64_t account, int64_t mail) {
  return MakePageUrl(WebUiPage::kMultiViewer) + "?account=" + std::to_string(account) + "&mail=" + std::to_string(mail);
}

std::string MakeGuidePageUrl(int index) {
  return MakePageUrl(WebUiPage::kGuidePage) + "?pageIndex=" + std::to_string(index);
}

std::string GetSettingsPageUrl() {
  return MakePageUrl(WebUiPage::kSettings);
}

}  // namespace qx
