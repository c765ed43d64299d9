#pragma once

#include <memory>
#include <string>
#include <vector>

namespace platform::web {

// Cookies, cache and user agent of one purpose. Outlives its views, which share it.
class WebProfile {
 public:
  static std::shared_ptr<WebProfile> Own();  // pages of the product; keeps no cookies. Null: no engine runs
  // Likewise, for what shows the mails of strangers. Profiles share no renderer, so none of them stops another page.
  static std::shared_ptr<WebProfile> Mails();
  static std::shared_ptr<WebProfile> MakePrivate(const std::string& user_agent);  // in memory, for one login
  virtual ~WebProfile() = default;

  virtual void SetSpellCheck(bool on, const std::vector<std::string>& languages) = 0;
  virtual void AddCookies(const std::string& url, const std::string& cookie_header) = 0;  // before the first load
  virtual std::vector<std::string> GetCookies(const std::string& url) const = 0;          // "name=value", HttpOnly too
};

}  // namespace platform::web
