#include "install/language_selector.h"

#include <cstdlib>

#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"

namespace installer {
namespace {

struct Language {
  const char* tag;
  int offset;
};
constexpr Language kExact[] = {{"en-us", 0}, {"zh-cn", 1}, {"zh-chs", 1}, {"zh-hans", 1}, {"zh-sg", 1}};
constexpr Language kWildcards[] = {{"en", 0}, {"zh", 1}};

struct Message {
  int id;
  const char* texts[2];
};
constexpr Message kMessages[] = {
    {kMessageFailed,
     {"Installation failed due to unspecified error. If Quorvane is currently running, please close it and try again.",
      "安装过程发生了位置错误，如果Quorvane正在运行，请关闭后重试。"}},
    {kMessageNewerVersion,
     {"This computer already has a more recent version of Quorvane. If the software is not working, please uninstall "
      "Quorvane and try again.",
      "检测到已经安装了更高的版本，如果程序有问题，请卸载后重新安装。"}},
    {kMessageNoRights,
     {"You do not have appropriate rights for system-level install. Try running the installer again as Administrator.",
      "没有足够的权限。请以管理员权限重新启动程序。"}},
    {kMessageBadArchive,
     {"The installer archive is corrupted or invalid. Please download Quorvane again.",
      "无法解析压缩包，请重新下载Quorvane。"}},
    {kMessageSystemError,
     {"An operating system error occurred during installation.", "发生系统错误，请重新下载安装Quorvane。"}},
    {kMessageSystemTooOld, {"Quorvane does not support your OS.", "Quorvane需要Windows XP SP2及以上的系统。"}},
    {kMessageNoTemporaryFolder,
     {"The installer couldn't create a temporary directory. Please check for free disk space and permission to install "
      "software.",
      "创建临时目录失败，请检查是否有足够的磁盘空间。"}},
    {kMessageUncompressFailed,
     {"The installer failed to uncompress archive. Please download Quorvane again.",
      "解压失败，请重新下载Quorvane进行安装。"}},
    {kMessageProduct, {"Quorvane", "BrellinQuorvane"}},
    {kMessageSameVersionRuns,
     {"Can not install the same Quorvane version that is currently running. Please close Quorvane and try again.",
      "正在运行Quorvane时无法安装相同版本，请关闭后重试。"}},
    {kMessageFailedDownloadAgain,
     {"Installation failed due to unspecified error. Please download Quorvane again.",
      "安装过程发生未知错误，请重新下载后再试。"}},
};

template <size_t size>
const Language* Find(const Language (&table)[size], const std::string& tag) {
  const auto found = std::ranges::find(table, tag, &Language::tag);
  return found == std::end(table) ? nullptr : found;
}

// By the standard: a list of languages, then the locale, "zh_CN.UTF-8" or "de_AT@euro".
std::vector<std::string> GetPreferredLanguages() {
  std::vector<std::string> languages;
  for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = getenv(variable);
    for (std::string_view rest = value ? value : ""; !rest.empty();) {
      const size_t end = std::min(rest.find(':'), rest.size());
      std::string tag(rest.substr(0, std::min(end, rest.find_first_of(".@"))));
      std::ranges::replace(tag, '_', '-');
      if (!tag.empty()) languages.push_back(std::move(tag));
      rest.remove_prefix(std::min(end + 1, rest.size()));
    }
  }
  return languages;
}

}  // namespace

LanguageSelector* LanguageSelector::GetInstance() {
  return platform::Lazy<LanguageSelector>::Get();
}

LanguageSelector::LanguageSelector() {
  SelectLanguage(GetPreferredLanguages());
}

void LanguageSelector::SelectLanguage(const std::vector<std::string>& candidates) {
  const auto take = [this](const std::string& candidate, const Language* language) {
    if (!language) return false;
    selected_language_ = candidate;
    offset_ = language->offset;
    return true;
  };
  for (const std::string& candidate : candidates) {
    if (take(candidate, Find(kExact, platform::ToLowerAscii(candidate)))) return;
  }
  for (const std::string& candidate : candidates) {
    if (take(candidate, Find(kWildcards, platform::ToLowerAscii(candidate.substr(0, candidate.find('-')))))) return;
  }
  VLOG(1) << "No suitable language found for any candidates.";
  selected_language_ = "en-us";
  offset_ = 0;
}

std::string LoadLocalizedText(int message) {
  const auto found = std::ranges::find(kMessages, message, &Message::id);
  return found == std::end(kMessages) ? "" : found->texts[LanguageSelector::GetInstance()->offset()];
}

}  // namespace installer
