#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/web/browser_module.h"

class QWebEngineProfile;

// What the files of this folder share.
namespace platform::web::internal {

class Profile;

struct Engine {
  EngineOptions options;
  std::shared_ptr<WebProfile> own_profile;   // null: no engine runs
  std::shared_ptr<WebProfile> mail_profile;  // null: not wanted yet
  std::vector<Profile*> profiles;            // all that live
};
Engine& GetEngine();

std::shared_ptr<WebProfile> MakeOwnProfile(const std::string& name);
std::shared_ptr<WebProfile> MakePrivateProfile(const std::string& user_agent);
QWebEngineProfile* GetProfile(const WebProfile& profile);  // null after StopEngine
void DeleteProfiles();                                     // their renderers end, too

void AddSchemeHandler(QWebEngineProfile* profile);

std::unique_ptr<WebView> MakeView(WindowId parent, WebViewClient* client, const WebViewOptions& options);
void CloseViews();  // those that their owners have left open: a page that outlives its profile ends in a crash

}  // namespace platform::web::internal
