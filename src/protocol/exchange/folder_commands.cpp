#include "protocol/exchange/folder_commands.h"

#include "entity/remind_state.h"
#include "protocol/exchange/wbxml.h"
#include "storage/mail/local_mailboxes.h"

namespace as {
namespace {

std::string OrZero(const std::string& text) {
  return text.empty() ? "0" : text;
}

template <class AddChildren>
RequestBody MakeFolderBody(Tag command, const std::string& sync_key, AddChildren add_children) {
  WbxmlWriter body;
  body.Add(command, [&] {
    body.Add("FolderHierarchy:SyncKey", OrZero(sync_key));
    add_children(&body);
  });
  return {kWbxmlType, body.Take()};
}

// The root, and of it what every answer says.
template <class Response>
std::optional<Element> ReadFolderAnswer(std::string_view body, Tag command, Response* response) {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != command) return {};
  root->Read("FolderHierarchy:Status", &response->status);
  root->Take("FolderHierarchy:SyncKey", &response->sync_key);
  return root;
}

template <class Response>
std::optional<Response> ReadChangeAnswer(std::string_view body, Tag command) {
  Response response;
  return ReadFolderAnswer(body, command, &response) ? std::optional(response) : std::nullopt;
}

}  // namespace

RequestBody FolderSyncRequestSerializer::MakeBody() const {
  return MakeFolderBody("FolderHierarchy:FolderSync", sync_key, [](WbxmlWriter*) {});
}

std::optional<FolderSyncResponse> FolderSyncRequestSerializer::Parse(std::string_view body) const {
  FolderSyncResponse response;
  std::optional<Element> root = ReadFolderAnswer(body, "FolderHierarchy:FolderSync", &response);
  if (!root) return {};
  Element* const changes = root->Find("FolderHierarchy:Changes");
  if (!changes) return response;
  for (Element& change : changes->children) {
    FolderSyncItem item;
    change.Take("FolderHierarchy:ServerId", &item.server_id);
    change.Take("FolderHierarchy:ParentId", &item.parent_id);
    change.Take("FolderHierarchy:DisplayName", &item.display_name);
    change.Read("FolderHierarchy:Type", &item.folder_type);
    if (change.tag == Tag("FolderHierarchy:Add")) response.added.push_back(std::move(item));
    if (change.tag == Tag("FolderHierarchy:Update")) response.updated.push_back(std::move(item));
    if (change.tag == Tag("FolderHierarchy:Delete")) response.deleted.push_back(std::move(item.server_id));
  }
  return response;
}

std::vector<entity::Mailbox> FolderSyncItemsToMailboxes(const std::vector<FolderSyncItem>& items) {
  constexpr int kOfUser = 1, kSent = 5, kMailsOfUser = 12;
  constexpr size_t kMostText = 10'000;
  std::vector<entity::Mailbox> mailboxes;
  for (const FolderSyncItem& item : items) {
    const int type = item.folder_type;
    if ((type < kOfUser || type > kSent) && type != kMailsOfUser) continue;
    // Here a folder without an id is none.
    if (item.server_id.empty() || item.server_id.size() + item.display_name.size() > kMostText) continue;
    entity::Mailbox& mailbox = mailboxes.emplace_back();
    mailbox.account_kind = entity::kActiveSync;
    mailbox.Id = item.server_id;
    mailbox.Parent = item.parent_id == "0" ? "" : item.parent_id;
    mailbox.DisplayName = item.display_name;
    mailbox.Type = storage::MailboxKindFromActiveSyncType(type);
    mailbox.SyncState = entity::kOnServer;
    mailbox.Remind = mailbox.Type == entity::kInbox ? entity::kRemindOn : entity::kRemindOff;
    mailbox.ActiveSyncFolderType = type;
    mailbox.ActiveSyncKey = "0";
  }
  return mailboxes;
}

RequestBody FolderCreateRequestSerializer::MakeBody() const {
  return MakeFolderBody("FolderHierarchy:FolderCreate", sync_key, [this](WbxmlWriter* body) {
    body->Add("FolderHierarchy:ParentId", OrZero(parent_id));
    body->Add("FolderHierarchy:DisplayName", display_name);
    body->Add("FolderHierarchy:Type", folder_type);
  });
}

std::optional<FolderCreateResponse> FolderCreateRequestSerializer::Parse(std::string_view body) const {
  FolderCreateResponse response;
  std::optional<Element> root = ReadFolderAnswer(body, "FolderHierarchy:FolderCreate", &response);
  if (!root) return {};
  root->Take("FolderHierarchy:ServerId", &response.server_id);
  return response;
}

RequestBody FolderDeleteRequestSerializer::MakeBody() const {
  return MakeFolderBody("FolderHierarchy:FolderDelete", sync_key,
                        [this](WbxmlWriter* body) { body->Add("FolderHierarchy:ServerId", server_id); });
}

std::optional<FolderChangeResponse> FolderDeleteRequestSerializer::Parse(std::string_view body) const {
  return ReadChangeAnswer<FolderChangeResponse>(body, "FolderHierarchy:FolderDelete");
}

RequestBody FolderUpdateRequestSerializer::MakeBody() const {
  return MakeFolderBody("FolderHierarchy:FolderUpdate", sync_key, [this](WbxmlWriter* body) {
    body->Add("FolderHierarchy:ServerId", server_id);
    body->Add("FolderHierarchy:ParentId", OrZero(parent_id));
    body->Add("FolderHierarchy:DisplayName", display_name);
  });
}

std::optional<FolderChangeResponse> FolderUpdateRequestSerializer::Parse(std::string_view body) const {
  return ReadChangeAnswer<FolderChangeResponse>(body, "FolderHierarchy:FolderUpdate");
}

}  // namespace as
