#pragma once

#include <string>
#include <vector>

namespace installer {

// Which of its two languages setup speaks. Chosen once.
class LanguageSelector {
 public:
  static LanguageSelector* GetInstance();
  LanguageSelector();  // asks the desktop

  void SelectLanguage(const std::vector<std::string>& candidates);  // "zh-CN", the one that the user prefers first
  const std::string& selected_language() const { return selected_language_; }
  int offset() const { return offset_; }

 private:
  std::string selected_language_;
  int offset_ = 0;  // 0 English, 1 Chinese
};

enum MessageId {
  kNoMessage = 0,
  kMessageFailed = 1600,
  kMessageNewerVersion = 1602,
  kMessageNoRights = 1604,
  kMessageBadArchive = 1606,
  kMessageSystemError = 1608,
  kMessageSystemTooOld = 1610,
  kMessageNoTemporaryFolder = 1612,
  kMessageUncompressFailed = 1614,
  kMessageProduct = 1616,
  kMessageSameVersionRuns = 1618,
  kMessageFailedDownloadAgain = 1620
};
std::string LoadLocalizedText(int message);  // "" for none

}  // namespace installer
