/*
 * Finds and stores a CardDAV server for an account that has none. ServerSearch proposes a place,
 * MayLogIn decides whether the password may go there, and AddressBookLocator tries the login; only
 * then does DoStore write host and path to the cache and the database. There is one search object
 * per account, and callers that come while it is busy share its result. Whatever the outcome, the
 * way ends in Finish, which calls all who wait.
 */
#include "engine/contacts/find_contact_server.h"

#include <map>
#include <memory>
#include <vector>

#include "engine/contacts/address_book_locator.h"
#include "engine/contacts/refused_login.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/frame/login_hosts.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/weak.h"
#include "protocol/dav/server_search.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"

namespace qx {
namespace {

// The search for one account.
class ContactServerSearch {
 public:
  explicit ContactServerSearch(int64_t account) : account_(account) {}

  // `anew` lifts only the pause between searches. A login noted as refused still ends the search
  // in DoFind.
  void Run(bool anew, std::function<void()> done) {
    if (anew) next_search_ = 0;
    waiting_.push_back(std::move(done));
    // A longer list means that a search is under way, and the caller just joins it. So a path that
    // did not end in Finish would leave the list filled, and no search would start again.
    if (waiting_.size() == 1) DoFind();
  }

 private:
  void DoFind() {
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
    const bool lacks_server = config && !cache::HasContactServer(account_) && !config->GetPassword().empty() &&
                              entity::TraitsOf(config->Type).has_contact_server;
    constexpr int64_t kAgainMs = 600'000;  // those that have none are not asked all the time
    const int64_t now = platform::TicksMs();
    if (!lacks_server || now < next_search_ || IsRefused(account_, DavService::kContacts)) return Finish();
    // Set before the outcome is known, so failures count too: after a search at tick 1,000,000,
    // calls up to 1,600,000 finish at once unless they come with `anew`.
    next_search_ = now + kAgainMs;
    search_ = std::make_unique<webdav::ServerSearch>("carddav", *config);
    search_->Start([this](const auto& place) {
      if (!place || !MayLogIn(*place)) return Finish();
      DoLocate(*place);
    });
  }

  bool MayLogIn(const webdav::ServerPlace& place) const {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
    // Holds the account's id and not this object. A refusal ends the present search, so consent
    // given later has to start from the beginning.
    const auto agreed = [id = account_] { SyncContactService::FindServerAndSync(id, {}, true); };
    return account &&
           (!place.may_be_a_website || MayLogInAt(account->email, place.host, LoginPurpose::kCalendars, agreed));
  }

  // Only a server that opens to the user is stored.
  void DoLocate(const webdav::ServerPlace& place) {
    // Read again, since the account may have gone or changed its password during the search.
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
    if (!config) return Finish();
    const auto param = std::make_shared<ContactSyncParam>();
    param->account_id = account_;
    param->host = place.host;
    param->path = place.path == "/" ? "" : place.path;
    param->user = config->GetUserName();
    param->password = config->GetPassword();
    // The locator shares `param`, and it is read again after success, so what the locator has
    // changed in it is what gets stored.
    locator_ = std::make_unique<AddressBookLocator>(param, [this, param](const shared::ErrorPtr& error) {
      if (!error) return DoStore(*param);
      LOG(WARNING) << "CardDAV host of" << ToText(*param) << ": " << param->host << ", error " << shared::ToText(error);
      // The server answered but turned the login down, and the next DoFind stops at this note.
      // Other errors only wait for the pause to pass.
      if (error->code == 401 || error->code == 403) NoteRefusal(account_, DavService::kContacts);
      Finish();
    });
    locator_->Start();
  }

  void DoStore(const ContactSyncParam& found) {
    if (cache::HasContactServer(account_)) return Finish();  // the user has typed one meanwhile
    LOG(INFO) << "CardDAV host of" << ToText(found) << ": " << found.host;
    const auto server = std::make_shared<entity::ContactConfig>();
    server->ssl = true;
    server->host = found.host;
    server->path = found.path;
    // The cache comes first, so the server is in use from here on. If the database fails, that is
    // logged and the callers are still called.
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.ContactConfig = server; });
    const auto store = [account = account_, server] {
      storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(account);
      return provider && provider->SetContactConfig(server);
    };
    shared::PostTaskForResult(shared::QX_DB, store, weak_.Bind([this](bool stored) {
      if (!stored) LOG(WARNING) << "Update contact config failure";
      Finish();
    }));
  }

  void Finish() {
    // The list is emptied before the calls, so a `done` that asks for another search starts one
    // instead of growing the list that is being walked.
    for (const auto& done : std::exchange(waiting_, {})) done();
  }

  const int64_t account_;
  // In ticks of platform::TicksMs; 0 means that a search may start at once.
  int64_t next_search_ = 0;
  std::vector<std::function<void()>> waiting_;
  std::unique_ptr<webdav::ServerSearch> search_;
  std::unique_ptr<AddressBookLocator> locator_;
  platform::WeakBinder weak_;
};

}  // namespace

void FindContactServer(int64_t account, bool anew, std::function<void()> done) {
  struct Searches {
    std::map<int64_t, ContactServerSearch> by_account;
  };
  // The entry is made at the first call and stays, which is how the pause is remembered from one
  // call to the next.
  platform::Lazy<Searches>::Get()->by_account.try_emplace(account, account).first->second.Run(anew, std::move(done));
}

}  // namespace qx
