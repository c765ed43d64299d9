#include "engine/cloud/qun_flows.h"

#include <algorithm>
#include <memory>
#include <set>
#include <utility>

#include "engine/cloud/cloud_login.h"
#include "engine/people/portrait_service.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/cache/photo_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "protocol/cloud/token_registry.h"
#include "shared/pinyin.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/qun_providers.h"

namespace qx {
namespace {

using cache::GetMailQunCache;
using notify::MailQunNotification;
using shared::ErrorPtr;
using Observer = MailQunNotification::Observer;
using Profiles = std::vector<entity::QunProfile>;
using Members = std::vector<entity::QunMember>;

// The two tables, while a change of them runs.
struct Tables {
  storage::QunProvider* profiles;
  storage::QunMemberProvider* members;
  bool Delete(const std::string& address) const { return profiles->Delete(address) && members->DeleteAll(address); }
};

// The steps behind an agreement of the cloud.
struct Change {
  std::function<bool(const Tables& tables)> store;  // on QX_DB, in one transaction. False: undone
  std::function<void()> update_cache, tell;
};

bool RunStore(const Change& change) {
  auto* const storage = storage::ContactsStorage::GetInstance();
  const Tables tables{storage->qun_provider(), storage->qun_member_provider()};
  if (!tables.profiles || !tables.members) {
    LOG(ERROR) << "Mail groups: Get provide failed.";
    return false;
  }
  return storage->ExecuteInTransaction([&] { return change.store(tables); });
}

void Apply(Change change, const char* failure, DoneCallback done) {
  const auto shared_change = std::make_shared<const Change>(std::move(change));
  shared::PostTaskForResult(
      shared::QX_DB, [shared_change] { return RunStore(*shared_change); },
      [=, done = std::move(done)](bool stored) {
        if (!stored) {
          LOG(ERROR) << failure;
          return done(shared::MakeDatabaseError(0, "Database", failure));
        }
        shared_change->update_cache();
        done(nullptr);
        shared_change->tell();
      });
}

// What a command is answered with: on success the change follows.
DoneCallback Then(Change change, const char* failure, DoneCallback done) {
  return [change = std::move(change), failure, done = std::move(done)](const ErrorPtr& error) {
    error ? done(error) : Apply(change, failure, done);
  };
}

template <class Event, class... Arguments>
std::function<void()> Tell(Event event, const Arguments&... arguments) {
  return [=] { MailQunNotification::GetList()->Notify(event, arguments...); };
}

Change RemoveGroup(const std::string& address, std::function<void()> tell) {
  return {.store = [address](const Tables& tables) { return tables.Delete(address); },
          .update_cache = [address] { GetMailQunCache()->RemoveQun(address); },
          .tell = std::move(tell)};
}

// The same change of a profile in both places.
Change ChangeProfile(const std::string& address, std::function<void(entity::QunProfile* profile)> change) {
  return {.store =
              [=](const Tables& tables) {
                entity::QunProfile profile;
                if (!tables.profiles->Get(address, &profile)) {
                  LOG(ERROR) << "Mail groups: Get profile failed. qun address=" << address;
                  return false;
                }
                change(&profile);
                return tables.profiles->Save({profile});
              },
          .update_cache =
              [=] {
                const auto known = GetMailQunCache()->GetQunInfo(address);
                if (!known) return;
                auto profile = std::make_shared<entity::QunProfile>(*known);
                change(profile.get());
                GetMailQunCache()->SetQunInfo(address, profile);
              },
          .tell = Tell(&Observer::OnQunProfileChanged, address)};
}

template <class Record>
void SetName(const std::string& name, Record* record) {
  const shared::NameSpelling spelling = shared::SpellName(name);
  record->Name = name;
  record->Prefix = spelling.initials;
  record->Pinyin = spelling.full;
}

void ForgetPhoto(const std::string& address) {
  std::string url, large_url;
  cache::GetPhotoCache()->GetPhotoInfo(address, &url, &large_url);
  if (url.empty() && large_url.empty()) return;
  cache::GetPhotoCache()->UpdateContactPhotos({{.address = address, .update_time = platform::NowSeconds()}});
}

// Listing.

struct Listing {
  std::vector<std::string> removed;
  Profiles profiles;
  Members members;
};

// Groups that have not changed come without an owner, and stay as they are.
Listing ReadListing(const std::vector<xqp::cloud::QunInfo>& groups) {
  Listing listing;
  for (const auto& [address, known] : GetMailQunCache()->GetAllQuns()) {
    if (std::ranges::find(groups, address, &xqp::cloud::QunInfo::address) == groups.end()) {
      listing.removed.push_back(address);
    }
  }
  for (const xqp::cloud::QunInfo& group : groups) {
    if (group.owner_uid.empty() || group.address.empty()) continue;
    entity::QunProfile profile{.Address = group.address,
                               .OwnerEmail = group.owner_uid,
                               .OwnerName = group.owner_name,
                               .SyncTag = group.sync_tag,
                               .OwnerCheck = group.auth,
                               .Quota = group.quota};
    SetName(group.name, &profile);
    listing.profiles.push_back(std::move(profile));
    for (const auto& [email, one] : group.members) {
      entity::QunMember member{.QunAddress = group.address, .Email = email, .QX = one.uses_product};
      SetName(one.name, &member);
      listing.members.push_back(std::move(member));
    }
  }
  return listing;
}

bool StoreListing(const Listing& listing, const Tables& tables) {
  for (const std::string& address : listing.removed) {
    if (!tables.Delete(address)) return false;
  }
  for (const entity::QunProfile& profile : listing.profiles) {
    if (!tables.Delete(profile.Address)) return false;
  }
  return listing.profiles.empty() || (tables.profiles->Save(listing.profiles) && tables.members->Save(listing.members));
}

void CacheListing(const Listing& listing) {
  cache::MailQunCache* const cache = GetMailQunCache();
  for (const std::string& address : listing.removed) cache->RemoveQun(address);
  for (const entity::QunProfile& profile : listing.profiles) {
    cache->RemoveQun(profile.Address);
    cache->SetQunInfo(profile.Address, std::make_shared<const entity::QunProfile>(profile));
  }
  for (const entity::QunMember& member : listing.members) cache->AddMember(member.QunAddress, member);
}

void DidListQun(const std::vector<xqp::cloud::QunInfo>& groups, const ListQunFlow::Callback& callback) {
  const auto listing = std::make_shared<const Listing>(ReadListing(groups));
  if (!listing->profiles.empty() && listing->members.empty()) {
    return callback(shared::MakeLogicError(1, QunService::kErrorDomain, "Mail qun have no change."), {}, {});
  }
  Apply({.store = [listing](const Tables& tables) { return StoreListing(*listing, tables); },
         .update_cache = [listing] { CacheListing(*listing); },
         .tell = Tell(&Observer::OnQunListChanged)},
        "Update db failed.", [=](const ErrorPtr& error) {
          error ? callback(error, {}, {}) : callback(nullptr, listing->profiles, listing->members);
        });
}

struct Refresh {
  platform::Timer soon;
};

void ListAllQuns(bool force) {
  if (!HasCloudLogin() || !protocol::TokenRegistry::GetInstance()->GetQunService()->GetContext()) return;
  std::set<std::string> addresses;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    // In a group the user stands with the name of his login, which may be another address.
    for (const std::string& address : {account->meta.email, account->config.GetUserName()}) {
      const size_t at = address.find('@');
      if (at != address.npos && address.find('.', at) != address.npos) addresses.insert(address);
    }
  }
  ListQunFlow::Start({addresses.begin(), addresses.end()}, force,
                     [](const ErrorPtr& error, const Profiles&, const Members&) {
                       if (error) LOG(WARNING) << "Mail groups were not listed: " << shared::ToText(error);
                     });
}

}  // namespace

void CreateQunFlow::Start(const QunService::NewQun& qun, QunService::TextCallback invite_url) {
  QunService::CreateQun(qun, [=, invite_url = std::move(invite_url)](const ErrorPtr& error, const std::string& link) {
    if (error) return invite_url(error, "");
    Statistics::IncreaseCount("op_create_qun_success_count");
    entity::QunProfile profile{
        .Address = qun.address, .OwnerEmail = qun.creator, .OwnerName = qun.creator_name, .OwnerCheck = qun.auth};
    SetName(qun.name, &profile);
    Apply({.store = [profile](const Tables& tables) { return tables.profiles->Save({profile}); },
           .update_cache =
               [profile] {
                 GetMailQunCache()->SetQunInfo(profile.Address, std::make_shared<const entity::QunProfile>(profile));
               },
           .tell =
               [profile] {
                 Tell (&Observer::OnQunListChanged)();
                 Tell(&Observer::OnQunCreated, profile)();
               }},
          "Update db failed.", [invite_url, link](const ErrorPtr& failure) {
            RefreshMailQuns(false);  // its members; whoever asked may have gone
            invite_url(failure, failure ? "" : link);
          });
  });
}

void DropQunFlow::Start(const std::string& address, const std::string& avatar, const std::string& email,
                        DoneCallback done) {
  const auto tell = [address] {
    Tell(&Observer::OnQunDropped, address)();
    ForgetPhoto(address);
  };
  QunService::DropQun(address, avatar, email, Then(RemoveGroup(address, tell), "Remove qun failed.", std::move(done)));
}

void LeaveQunFlow::Start(const std::string& address, const std::string& email, DoneCallback done) {
  QunService::LeaveQun(
      address, email,
      Then(RemoveGroup(address, Tell(&Observer::OnQunLeft, address)), "Leave qun failed.", std::move(done)));
}

void RemoveQunMemberFlow::Start(const std::string& address, const std::string& avatar, const std::string& member,
                                const std::string& email, DoneCallback done) {
  Change change{.store = [=](const Tables& tables) { return tables.members->Delete(address, member); },
                .update_cache = [=] { GetMailQunCache()->RemoveMember(address, member); },
                .tell = Tell(&Observer::OnQunMembersChanged, address)};
  QunService::RemoveMember(address, avatar, member, email,
                           Then(std::move(change), " Remove qun member failed in DB.", std::move(done)));
}

void UpdateQunMemberNameFlow::Start(const std::string& address, const std::string& member, const std::string& name,
                                    const std::string& email, DoneCallback done) {
  Change change{.store =
                    [=](const Tables& tables) {
                      entity::QunMember stored;
                      if (!tables.members->Get(address, member, &stored)) {
                        LOG(ERROR) << "Mail groups: Get member failed. qun address=" << address;
                        return false;
                      }
                      SetName(name, &stored);
                      return tables.members->Save({stored});
                    },
                .update_cache = [=] { GetMailQunCache()->SetMemberName(address, member, name); },
                .tell = Tell(&Observer::OnQunMembersChanged, address)};
  QunService::UpdateMemberName(address, name, member, email,
                               Then(std::move(change), " Update qun member name failed in DB.", std::move(done)));
}

void UpdateQunAuthFlow::Start(const std::string& address, const std::string& email, bool auth, DoneCallback done) {
  const auto change = [auth](entity::QunProfile* profile) { profile->OwnerCheck = auth; };
  QunService::UpdateAuth(address, email, auth,
                         Then(ChangeProfile(address, change), " Update qun auth failed in DB.", std::move(done)));
}

void UpdateQunInfoFlow::Start(const std::string& address, const std::string& avatar, const std::string& name,
                              const std::string& email, DoneCallback done) {
  const auto change = [name](entity::QunProfile* profile) { SetName(name, profile); };
  QunService::UpdateInfo(address, avatar, name, email,
                         Then(ChangeProfile(address, change), " Update qun info failed in DB.", std::move(done)));
}

void ListQunFlow::Start(const std::vector<std::string>& emails, bool force, Callback callback) {
  if (emails.empty()) return DidListQun({}, callback);
  std::map<std::string, std::string> tags;
  if (!force) {
    for (const auto& [address, qun] : GetMailQunCache()->GetAllQuns())
      tags[address] = qun->info ? qun->info->SyncTag : "";
  }
  QunService::ListQuns(emails, tags, force,
                       [callback = std::move(callback)](const ErrorPtr& error, const auto& groups) {
                         error ? callback(error, {}, {}) : DidListQun(groups, callback);
                       });
}

// A login alone makes several want to know.
void RefreshMailQuns(bool force) {
  constexpr int64_t kSoonMs = 300;
  platform::Timer* const soon = &platform::Lazy<Refresh>::Get()->soon;
  if (force) {
    soon->Stop();
    ListAllQuns(true);
  } else if (!soon->IsRunning()) {
    soon->Start(kSoonMs, [] { ListAllQuns(false); });
  }
}

// At once, so that the next login names none of them as known; and later what a listing is about to store.
void ClearMailQuns() {
  GetMailQunCache()->Clear();
  Apply({.store =
             [](const Tables& tables) {
               Profiles profiles;
               return tables.profiles->GetAll(&profiles) &&
                      std::ranges::all_of(profiles, [&](const auto& one) { return tables.Delete(one.Address); });
             },
         .update_cache = [] { GetMailQunCache()->Clear(); },
         .tell = Tell(&Observer::OnQunListChanged)},
        "Mail groups were not cleared.", [](const ErrorPtr&) {});
}

}  // namespace qx
