#pragma once

#include <memory>
#include <string>
#include <vector>

namespace platform::web {

// Cookies, cache and user agent of one purpose. Outlives its views, which share it.
class WebProfile {
 public:
  static std::shared_ptr<WebProfile> Own();  // pages and mails of the product; keeps no cookies. Null: no engine runs
  static std::shared_ptr<WebProfile> MakePrivate(const std::string& user_agent);  // in memory, for one login
  ~WebProfile();

  void SetSpellCheck(bool on, const std::vector<std::string>& languages);
  void AddCookies(const std::string& url, const std::string& cookie_header);  // before the first load
  std::vector<std::string> GetCookies(const std::string& url) const;          // "name=value", HttpOnly too

  struct Impl;  // the engine's side, for this folder
  explicit WebProfile(std::unique_ptr<Impl> impl);
  Impl* impl() const { return impl_.get(); }

 private:
  const std::unique_ptr<Impl> impl_;
};

}  // namespace platform::web
