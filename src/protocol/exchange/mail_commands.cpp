#include "protocol/exchange/mail_commands.h"

#include <algorithm>

#include "platform/base/ids.h"
#include "protocol/exchange/wbxml.h"

namespace as {
namespace {

// Without a place for anything else.
bool TakesBareMails(const entity::ActiveSyncServerConfig& server) {
  return static_cast<uint32_t>(server.supported_version) < kVersion14_0;
}

}  // namespace

SendEmailRequestSerializer::SendEmailRequestSerializer() : client_id(platform::NewGuid()) {}

// Unless it is told to, the server keeps no copy.
std::string SendEmailRequestSerializer::GetParameters() const {
  return TakesBareMails(*server) && save_in_sent_items ? "&SaveInSent=T" : "";
}

RequestBody SendEmailRequestSerializer::MakeBody() const {
  if (TakesBareMails(*server)) return {"message/rfc822", *mime};
  WbxmlWriter body;
  body.Add("ComposeMail:SendMail", [&] {
    body.Add("ComposeMail:ClientId", client_id);
    if (save_in_sent_items) body.Add("ComposeMail:SaveInSentItems");
    body.AddOpaque("ComposeMail:Mime", *mime);
  });
  return {kWbxmlType, body.Take()};
}

std::optional<SendEmailResponse> SendEmailRequestSerializer::Parse(std::string_view body) const {
  SendEmailResponse response;
  if (body.empty()) return response;
  std::optional<Element> root = ReadWbxml(body);
  if (!root) return {};
  root->Read("ComposeMail:Status", &response.status);
  return response;
}

// A request that came twice, through a relay or after a repair, was taken the first time.
shared::ErrorPtr SendEmailRequestSerializer::MakeError(const SendEmailResponse& response) const {
  constexpr int kSent = 1, kSentBefore = 118;
  const bool is_sent = response.status == kSent || response.status == kSentBefore;
  return is_sent ? nullptr : CreateStatusError(StatusOf::kGlobal, response.status);
}

RequestBody MoveItemsRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("Move:MoveItems", [&] {
    for (const MailMove& move : moves) {
      body.Add("Move:Move", [&] {
        body.Add("Move:SrcMsgId", move.source_message_id);
        body.Add("Move:SrcFldId", move.source_folder_id);
        body.Add("Move:DstFldId", move.destination_folder_id);
      });
    }
  });
  return {kWbxmlType, body.Take()};
}

std::optional<MoveItemsResponse> MoveItemsRequestSerializer::Parse(std::string_view body) const {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("Move:MoveItems")) return {};
  MoveItemsResponse response;
  root->Read("Move:Status", &response.status);
  for (Element& each : root->children) {
    if (each.tag != Tag("Move:Response")) continue;
    MoveItemsResponse::Item& item = response.items.emplace_back();
    each.Take("Move:SrcMsgId", &item.source_message_id);
    each.Take("Move:DstMsgId", &item.destination_message_id);
    each.Read("Move:Status", &item.status);
  }
  return response;
}

// The first is asked for again behind the others: a folder that somebody renames meanwhile is not found then.
RequestBody FindMailsRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  const auto ask = [&](const std::string& id) {
    body.Add("ItemOperations:Fetch", [&] {
      body.Add("ItemOperations:Store", "Mailbox");
      body.Add("AirSync:CollectionId", folder_id);
      body.Add("AirSync:ServerId", id);
      body.Add("ItemOperations:Options", [&] {
        body.Add("ItemOperations:Schema", [&] {
          body.Add("Email:To");
          body.Add("Email:From");
          body.Add("Email:Subject");
        });
      });
    });
  };
  body.Add("ItemOperations:ItemOperations", [&] {
    for (const std::string& id : mail_ids) ask(id);
    if (!mail_ids.empty()) ask(mail_ids.front());
  });
  return {kWbxmlType, body.Take()};
}

std::optional<FindMailsResponse> FindMailsRequestSerializer::Parse(std::string_view body) const {
  constexpr int kFound = 1, kNotFound = 6;
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("ItemOperations:ItemOperations")) return {};
  FindMailsResponse response;
  root->Read("ItemOperations:Status", &response.status);
  Element* const answers = root->Find("ItemOperations:Response");
  if (response.status != kFound || !answers || answers->children.size() != mail_ids.size() + 1) return response;
  std::set<std::string> found, missing;
  for (Element& each : answers->children) {
    int status = 0;
    std::string id;
    each.Read("ItemOperations:Status", &status);
    each.Take("AirSync:ServerId", &id);
    Element* const mail = each.Find("ItemOperations:Properties");
    const bool is_answered = status == kFound && mail && !mail->children.empty();
    // Some servers find every mail, and tell of one that is not there what goes without saying. Of a folder that they
    // cannot read they tell nothing at all, and what stands before that does not count either.
    const bool is_there =
        is_answered && (mail->Find("Email:Subject") || mail->Find("Email:From") || mail->Find("Email:To"));
    if (!is_answered && status != kNotFound) return response;
    (is_there ? found : missing).insert(std::move(id));
  }
  // The folder came or went meanwhile.
  if (std::ranges::any_of(found, [&](const std::string& id) { return missing.contains(id); })) return response;
  response.found = std::move(found);
  response.missing = std::move(missing);
  return response;
}

RequestBody PingRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("Ping:Ping", [&] {
    body.Add("Ping:HeartbeatInterval", heartbeat_interval);
    if (folders.empty()) return;
    body.Add("Ping:Folders", [&] {
      for (const Folder& folder : folders) {
        body.Add("Ping:Folder", [&] {
          body.Add("Ping:Id", folder.id);
          body.Add("Ping:Class", FolderClassName(folder.type));
        });
      }
    });
  });
  return {kWbxmlType, body.Take()};
}

int PingRequestSerializer::GetIdleLimit() const {
  return heartbeat_interval + 60;
}

std::optional<PingResponse> PingRequestSerializer::Parse(std::string_view body) const {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("Ping:Ping")) return {};
  PingResponse response;
  root->Read("Ping:Status", &response.status);
  root->Read("Ping:HeartbeatInterval", &response.heartbeat_interval);
  root->Read("Ping:MaxFolders", &response.max_folders);
  if (Element* const folders = root->Find("Ping:Folders")) {
    for (Element& folder : folders->children) response.changed_folders.push_back(std::move(folder.text));
  }
  return response;
}

}  // namespace as
