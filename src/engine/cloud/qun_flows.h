#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/cloud/qun_service.h"
#include "entity/contact.h"

// What the user does to his mail groups. Each flow asks the cloud; once that has agreed, the store and the cache follow
// and the observers hear of it (notify::MailQunNotification). A failure changes nothing here. `email` is the address of
// the user under which he asks. UI thread; each Start is answered once, before the observers.
namespace qx {

struct CreateQunFlow {
  static void Start(const QunService::NewQun& qun, QunService::TextCallback invite_url);
};
struct DropQunFlow {
  static void Start(const std::string& address, const std::string& avatar, const std::string& email, DoneCallback done);
};
struct LeaveQunFlow {
  static void Start(const std::string& address, const std::string& email, DoneCallback done);
};
struct RemoveQunMemberFlow {
  static void Start(const std::string& address, const std::string& avatar, const std::string& member,
                    const std::string& email, DoneCallback done);
};
struct UpdateQunMemberNameFlow {
  static void Start(const std::string& address, const std::string& member, const std::string& name,
                    const std::string& email, DoneCallback done);
};
struct UpdateQunAuthFlow {
  static void Start(const std::string& address, const std::string& email, bool auth, DoneCallback done);
};
struct UpdateQunInfoFlow {
  static void Start(const std::string& address, const std::string& avatar, const std::string& name,
                    const std::string& email, DoneCallback done);
};

// Brings the groups of these addresses up to date; those that the cloud no longer names go. `force`: all anew, not only
// what has changed.
struct ListQunFlow {
  using Callback = std::function<void(const shared::ErrorPtr& error, const std::vector<entity::QunProfile>& profiles,
                                      const std::vector<entity::QunMember>& members)>;
  static void Start(const std::vector<std::string>& emails, bool force, Callback callback);
};

void RefreshMailQuns(bool force);  // those of all accounts; nothing while the user is not logged in to the cloud
void ClearMailQuns();              // after a logout

}  // namespace qx
