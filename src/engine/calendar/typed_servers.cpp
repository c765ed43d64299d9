/*
 * Tries the servers that the user has typed and stores them for an account. Try goes through
 * calendars first and contacts second; the first fault ends it, and Answer reports the result.
 * What the steps find stays in calendar_server_, found_calendars_ and contact_server_, from which
 * Store builds the new configuration, so Store belongs after a Try that ended with kNone. Store
 * writes on QX_DB, switches the cache and stops old runs, writes once more, and then starts a
 * sync.
 */
#include "engine/calendar/typed_servers.h"

#include "engine/calendar/merge_calendars.h"
#include "engine/calendar/sync_calendar_flow_scheduler.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/frame/flow_manager.h"
#include "model/cache/accounts.h"
#include "model/lookup/calendar_sync_error.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/net_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

// The certificate is checked before the code, so it is reported whatever the code is. What is
// neither a missing answer nor a refused login, such as 404 or 500, counts as nothing there.
TypedServers::Fault GetFault(const shared::ErrorPtr& error) {
  constexpr uint32_t kNoAnswer = -1;
  LOG(WARNING) << "A typed server does not open: " << shared::ToText(error);
  if (!error) return TypedServers::kNothingThere;
  if (error->user_info == webdav::kBadCertificate) return TypedServers::kCertificate;
  if (error->code == kNoAnswer) return TypedServers::kNoAnswer;
  return error->code == 401 || error->code == 403 ? TypedServers::kLogin : TypedServers::kNothingThere;
}

// QX_DB.
bool LeaveServers(int64_t account, const entity::AccountConfig& changed) {
  return (!changed.CalendarConfig || LeaveServer(account)) &&
         (!changed.ContactConfig || storage::ContactsStorage::GetInstance()->LeaveServer(account));
}

// QX_DB.
bool WriteServers(int64_t account, const entity::AccountConfig& changed) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  // What lies here is marked before the new server is written: if that fails, the account keeps
  // its old configuration.
  if (!storage || !LeaveServers(account, changed)) return false;
  storage::AccountConfigProvider* const provider = storage->config_provider();
  return storage->ExecuteInTransaction([&] {
    return (!changed.CalendarConfig || (provider->SetCalendarConfig(changed.CalendarConfig) &&
                                        provider->SetCalendarHomeSet(changed.CalendarHomeSet) &&
                                        provider->SetCalendarAllowedOptions(changed.CalendarAllowedOptions))) &&
           (!changed.ContactConfig || provider->SetContactConfig(changed.ContactConfig));
  });
}

// What runs has begun with the old ones, and would take what lies here for known.
void UseServers(int64_t account, const entity::AccountConfig& changed) {
  // The cache changes before the runs are stopped, so that whatever starts after them already
  // finds the new servers.
  cache::ChangeAccount(account, [&](entity::AccountInfo* info) {
    if (changed.CalendarConfig) {
      info->config.CalendarConfig = changed.CalendarConfig;
      info->config.CalendarHomeSet = changed.CalendarHomeSet;
      info->config.CalendarAllowedOptions = changed.CalendarAllowedOptions;
    }
    if (changed.ContactConfig) info->config.ContactConfig = changed.ContactConfig;
  });
  ForgetRefusals(account);
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (changed.CalendarConfig && meta) {
    // Ends the run under way and the delayed one too, with an error for those who wait.
    FlowManager::GetInstance()->Get<SyncCalendarFlowScheduler>()->OnAccountEvent(*meta);
    // Who still answered what the old one had lost would decide about all events.
    ui::SetCalendarSyncError(account, nullptr);
    notify::CalendarNotification::GetList()->Notify(&notify::CalendarNotification::Observer::OnCalendarsSynced, account,
                                                    nullptr);
  }
  if (changed.ContactConfig) SyncContactService::Stop(account);
}

void SyncWithServers(int64_t account, const entity::AccountConfig& changed) {
  if (changed.CalendarConfig) FlowManager::GetInstance()->Get<SyncCalendarFlowScheduler>()->DelaySync(account, {});
  if (!changed.ContactConfig) return;
  // Asks the cache, so UseServers has to come first. With an empty record there is no known
  // server, and one is searched for.
  cache::HasContactServer(account) ? SyncContactService::SyncLater(std::set{account})
                                   : SyncContactService::FindServerAndSync(account, {}, true);
}

}  // namespace

std::string GetServerToShow(const entity::AccountConfig& config, DavService service) {
  const bool calendars = service == DavService::kCalendars;
  const std::string calendar_host = config.CalendarConfig ? config.CalendarConfig->host : "";
  const std::string contact_host = config.ContactConfig ? config.ContactConfig->host : "";
  return shared::IdnToUnicode(calendars ? calendar_host : contact_host);
}

void TypedServers::Try(const std::string& user, const std::string& password, Callback callback) {
  user_ = user;
  password_ = password;
  callback_ = std::move(callback);
  DoTryCalendars();
}

// A host alone may lead on to another one, which gets the login then.
void TypedServers::FindPlace(DavService service, const std::string& typed,
                             std::function<void(const webdav::ServerPlace&)> then) {
  const std::optional<webdav::ServerPlace> place = webdav::ReadTypedPlace(typed);
  if (!place) return Answer(kAddress, service);
  // A typed path is taken as it is, without a search.
  if (place->path != "/") return then(*place);
  search_ = std::make_unique<webdav::ServerSearch>(service == DavService::kCalendars ? "caldav" : "carddav", *place);
  search_->Start([this, service, place, then = std::move(then)](const auto& found) {
    const bool is_stranger = found && found->may_be_a_website && found->host != place->host;
    // The user has to agree to a foreign host that may be a mere website before the login goes
    // there. Hosts in the set hosts have passed already; for others the answer carries the name,
    // and then is not called.
    if (is_stranger && !hosts.contains(found->host)) return Answer(kOtherHost, service, found->host);
    // A search without a result leaves the typed host with the path "/" to be tried.
    then(found.value_or(*place));
  });
}

void TypedServers::DoTryCalendars() {
  // Not set and empty are alike here, as there is nothing to try. They differ in Store, where
  // empty takes the server away and not set leaves it alone.
  if (!calendars || calendars->empty()) return DoTryContacts();
  FindPlace(DavService::kCalendars, *calendars, [this](const webdav::ServerPlace& place) {
    calendar_server_.https = true;
    calendar_server_.host = place.host;
    calendar_server_.path = place.path;
    discovery_ =
        std::make_unique<CalDavDiscovery>(0, [this](const CalDavServer* server, const shared::ErrorPtr& error) {
          if (!server) return Answer(GetFault(error), DavService::kCalendars);
          // Copied, because Store needs the home set and the allowed methods long after the
          // discovery has answered.
          found_calendars_ = *server;
          DoTryContacts();
        });
    discovery_->Try(place, user_, password_);
  });
}

void TypedServers::DoTryContacts() {
  if (!contacts || contacts->empty()) return Answer(kNone, DavService::kContacts);
  FindPlace(DavService::kContacts, *contacts, [this](const webdav::ServerPlace& place) {
    // The locator and the callback share this record, so the host and path read after success are
    // those the locator ended with, even where it has moved on from the typed ones.
    const auto param = std::make_shared<ContactSyncParam>();
    param->host = place.host;
    param->path = place.path;
    param->user = user_;
    param->password = password_;
    locator_ = std::make_unique<AddressBookLocator>(param, [this, param](const shared::ErrorPtr& error) {
      if (error) return Answer(GetFault(error), DavService::kContacts);
      contact_server_.ssl = true;
      contact_server_.host = param->host;
      contact_server_.path = param->path;
      Answer(kNone, DavService::kContacts);
    });
    locator_->Start();
  });
}

void TypedServers::Answer(Fault fault, DavService service, const std::string& host) {
  // The members are not touched after the call, and the steps above do nothing more once they have
  // answered.
  const Callback callback = callback_;  // it may drop this object
  callback({fault, service, host});
}

// Without a server it is an empty record, for which the client searches.
void TypedServers::Store(int64_t account, std::function<void(bool stored)> done) const {
  // The tasks below copy this record and use no member, so the object may go before they have run.
  entity::AccountConfig changed;
  if (calendars) changed.CalendarConfig = std::make_shared<const entity::CalendarConfig>(calendar_server_);
  if (contacts) changed.ContactConfig = std::make_shared<const entity::ContactConfig>(contact_server_);
  // Set even if calendars are not, but WriteServers and UseServers read them only together with
  // CalendarConfig.
  changed.CalendarHomeSet = found_calendars_.home_set;
  changed.CalendarAllowedOptions = static_cast<int64_t>(found_calendars_.allowed_methods);
  const auto did_write_again = [=](bool written) {
    if (!written) LOG(ERROR) << "The servers of account " << account << " are not written again";
    SyncWithServers(account, changed);
    // Still true if the second write failed, because the first one has stored the servers.
    done(true);
  };
  // A run that began with the old ones may have stored them, and its events as known, since.
  const auto write_again = [=] {
    if (!shared::PostTaskForResult(
            shared::QX_DB, [=] { return WriteServers(account, changed); }, did_write_again)) {
      did_write_again(false);
    }
  };
  // Order matters: the old runs are stopped between the two writes, so that the second one covers
  // what they stored after the first. The sync begins only after that, or its events would be
  // marked as those of the old server.
  const auto did_store = [=](bool stored) {
    if (!stored) return done(false);
    UseServers(account, changed);
    shared::PostTaskToMain(write_again);  // ended runs go in a task of their own
  };
  // If the task cannot be posted, no reply will come, so done is told here.
  if (!shared::PostTaskForResult(
          shared::QX_DB, [=] { return WriteServers(account, changed); }, did_store)) {
    did_store(false);
  }
}

}  // namespace qx
