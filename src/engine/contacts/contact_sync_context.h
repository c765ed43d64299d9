#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/contacts/sync_contact.h"
#include "entity/contact.h"
#include "model/lookup/flow_types.h"
#include "protocol/cloud/cloud_context.h"
#include "protocol/dav/carddav.h"

// What the flows that synchronise an address book with its CardDAV server work with. UI thread.
namespace qx {

struct ContactSyncParam {
  int64_t account_id = 0;
  bool enterprise = false;  // the address book of the company
  bool https = true;
  std::string host;  // without "/" at its end; "": there is no server
  std::string path;  // of the address book, to its last "/"; "": not known yet
  std::string ctag;  // at the last complete downlink
  std::string user, password;
  std::string access_token;                  // in place of the password, unless it is empty
  std::optional<cloud::CloudContext> cloud;  // likewise: the cloud account's own address book
  bool restore = false;                      // a server that has lost its cards gets ours
};

// Builds the requests to one address book. Who asks owns and starts them; dropping one cancels it.
class ContactSyncRequests {
 public:
  using Request = std::unique_ptr<webdav::WebDavRequest>;
  using TextCallback = std::function<void(const std::string& text, const shared::ErrorPtr& error)>;
  using StateCallback = std::function<void(const carddav::BookState& state, const shared::ErrorPtr& error)>;
  using CardsCallback = std::function<void(carddav::Cards cards, const shared::ErrorPtr& error)>;
  using DeletedCallback = std::function<void(bool deleted, const shared::ErrorPtr& error)>;

  explicit ContactSyncRequests(std::shared_ptr<const ContactSyncParam> param) : param_(std::move(param)) {}

  Request CurrentUserPrincipal(TextCallback path) const;
  Request AddressbookHomeSet(TextCallback path) const;
  Request ResourceType(TextCallback path) const;  // the path of the first address book
  Request GetState(StateCallback state) const;
  Request QueryEtags(CardsCallback cards) const;  // fast, but servers may leave cards out
  Request GetEtags(CardsCallback cards) const;
  Request Multiget(const std::vector<std::string>& hrefs, CardsCallback cards) const;
  // The etag is that of the card as we know it, "" for a new one: a card that somebody else has changed meanwhile
  // stays.
  Request Put(const std::string& href, const std::string& etag, const std::string& card, TextCallback new_etag) const;
  Request Delete(const std::string& href, const std::string& etag, DeletedCallback callback) const;

 private:
  template <class Serializer>
  std::shared_ptr<Serializer> Make(http::Method method, const std::string& href) const;
  template <class Response>
  Request Find(const std::string& depth, const std::string& body, std::shared_ptr<Response> response,
               std::function<void(typename Response::Result, const shared::ErrorPtr&)> callback,
               http::Method method = http::Method::kPropfind) const;

  const std::shared_ptr<const ContactSyncParam> param_;
};

// The cards of one address book in contacts.db. Each call is one transaction.
class ContactSyncVCardDefaultStorage {
 public:
  using Cards = std::vector<entity::VCard>;
  using Ids = std::vector<int64_t>;
  using CardsCallback = std::function<void(Cards cards, const shared::ErrorPtr& error)>;

  explicit ContactSyncVCardDefaultStorage(const ContactSyncParam& param)
      : account_(param.account_id), enterprise_(param.enterprise) {}

  // Without status: all, without their text.
  void GetLocalContacts(std::optional<entity::CardStatus> status, CardsCallback callback) const;

  // Cards as the server has them now. What the user has changed here meanwhile is joined to it, and still to be
  // uploaded. `stored` is what the contacts cache needs of them.
  void UpdateVCards(Cards cards, std::function<void(const StoredContacts& stored, const shared::ErrorPtr&)> done) const;
  // `card` is about to leave. False: it must not, since the user has deleted it.
  void WillUpload(entity::VCard card, std::function<void(bool noted)> done) const;
  // `card` is on the server with its new etag. `edited` is its text here before the upload: when it is another one by
  // now, that is still to be uploaded.
  void DidUpload(entity::VCard card, std::string edited, DoneCallback done) const;
  // For good. One that the user has edited since is to be uploaded as a new one instead.
  void DeleteVCards(const Ids& contacts, std::function<void(const Ids& deleted, const shared::ErrorPtr&)> done) const;
  void ReaddVCards(const Ids& contacts, DoneCallback done) const;  // they are to be uploaded as new ones
  void ForgetEtags(const Ids& contacts, DoneCallback done) const;  // the server has lost them

 private:
  const int64_t account_;
  const bool enterprise_;
};

struct ContactSyncContext {
  explicit ContactSyncContext(const ContactSyncParam& param)
      : param(std::make_shared<ContactSyncParam>(param)), requests(this->param), cards(param) {}

  void SaveConfig(DoneCallback done) const;  // path and ctag, as they are in `param`

  const std::shared_ptr<ContactSyncParam> param;
  const ContactSyncRequests requests;
  const ContactSyncVCardDefaultStorage cards;
};

shared::ErrorPtr MakeContactSyncError(uint32_t code, std::string description);  // of the category Net
// " account 3, enterprise 0", for the log.
std::string ToText(const ContactSyncParam& param);

}  // namespace qx
