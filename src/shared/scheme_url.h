#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Addresses of the client's own scheme: its pages, and what they load. Strangers can write any address into a mail, and
// wait for an answer that takes along what it names. So the address of a file that belongs to the user has a seal that
// only this run of the client can make: who names such a file has got its address from us. Whoever gives one out, shows
// or sends what such an address names asks ParseSchemeUrl, and nothing else.
namespace qx {

enum class SchemeUrlKind : int {
  kNone = 0,
  kPage = 1,
  kImageCache = 2,
  kMailInfo = 3,
  kMailContent = 4,
  kMailPart = 5,
  kVirtualPart = 6,
  kMailCalendar = 7,
  kTranslatedContent = 9
};

struct SchemeUrl {
  SchemeUrlKind kind = SchemeUrlKind::kNone;
  int64_t account_id = 0;
  int64_t id = 0;      // mail; for kMailPart and kVirtualPart the attachment
  std::string name;    // decoded file name; for kPage and kImageCache the path
  int image_size = 0;  // longest edge to scale to; 0: as it is
};

// `first` is the account. Kinds that always have one name need none here.
std::string MakeSchemeResourceUrl(SchemeUrlKind kind, int64_t first, int64_t second, const std::string& name = {},
                                  int image_size = 0);
// None: not one of ours, it leaves its folder, or it names a file of the user without its seal.
std::optional<SchemeUrl> ParseSchemeUrl(std::string_view url);
std::string MakeImageCacheUrl(const std::string& path);  // "" for "" and for a file outside the images folder

// Same order as ui::HtmlLoader::Type.
enum class WebUiPage {
  kMailViewer,
  kWriteMail,
  kMultiViewer,
  kPrint,
  kWriteLoading,
  kSignature,
  kSettings,
  kCalendar,
  kGuidePage,
  kSignatureList,
  kMailTemplate,
  kMailTemplateCommon,
  kMailTemplateDefault,
  kMailTemplateFunny
};
const char* GetWebUiPagePath(WebUiPage page);  // "" for any other value
std::string MakePageUrl(WebUiPage page);
std::string MakeMailViewerUrl(int64_t account, int64_t mail, bool translate);
std::string MakeMultiViewerUrl(int64_t account, int64_t mail);
std::string MakeGuidePageUrl(int index);
std::string GetSettingsPageUrl();

}  // namespace qx
