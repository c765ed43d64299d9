#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/web/web_engine.h"
#include "platform/web/web_profile.h"

class QWebEngineProfile;

// What the files of this folder share.
namespace platform::web::internal {

struct Engine {
  std::string scheme;
  EngineOptions options;
  WebProxy proxy;
  std::shared_ptr<WebProfile> own_profile;  // null: no engine runs
  std::vector<WebProfile::Impl*> profiles;  // all that live
};
Engine& GetEngine();

std::shared_ptr<WebProfile> MakeOwnProfile();
QWebEngineProfile* GetProfile(const WebProfile& profile);  // null after StopEngine
void DeleteProfiles();                                     // their renderers end, too

void AddSchemeHandler(QWebEngineProfile* profile);

void CloseViews();  // those that their owners have left open: a page that outlives its profile ends in a crash

}  // namespace platform::web::internal
