#pragma once

#include <memory>
#include <string>

#include "platform/base/exit_manager.h"
#include "shared/scheme_url.h"

namespace ui {

// The texts of the client's own web pages, read ahead on QX_MISC. Who asks before they are there waits for that
// reading, or does it himself when it has not begun. UI thread.
class HtmlLoader {
 public:
  using Type = qx::WebUiPage;
  static HtmlLoader* GetInstance() { return platform::Lazy<HtmlLoader>::Get(); }

  void Reload();
  std::string GetPage(Type type) const;  // "": it cannot be read

  std::string GetMailViewerPage() const { return GetPage(Type::kMailViewer); }
  std::string GetWriteMailPage() const { return GetPage(Type::kWriteMail); }
  std::string GetWriteLoadingPage() const { return GetPage(Type::kWriteLoading); }
  std::string GetSignaturePage() const { return GetPage(Type::kSignature); }
  std::string GetSettingsPage() const { return GetPage(Type::kSettings); }
  std::string GetCalendarPage() const { return GetPage(Type::kCalendar); }
  std::string GetSignatureListPage() const { return GetPage(Type::kSignatureList); }
  std::string GetMailTemplatePage() const { return GetPage(Type::kMailTemplate); }
  std::string GetMailTemplateCommonPage() const { return GetPage(Type::kMailTemplateCommon); }
  std::string GetMailTemplateDefaultPage() const { return GetPage(Type::kMailTemplateDefault); }
  std::string GetMailTemplateFunnyPage() const { return GetPage(Type::kMailTemplateFunny); }

 private:
  friend class platform::Lazy<HtmlLoader>;
  HtmlLoader() { Reload(); }

  class Pages;
  std::shared_ptr<Pages> pages_;
};

}  // namespace ui
