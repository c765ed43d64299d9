#include "protocol/exchange/sync.h"

#include <algorithm>

#include "protocol/exchange/bare_text.h"
#include "protocol/exchange/wbxml.h"

namespace as {
namespace {

using Mode = SyncRequestSerializer::Mode;

void AddOptions(const SyncCollection& collection, Mode mode, WbxmlWriter* body) {
  body->Add("AirSync:Options", [&] {
    if (mode == Mode::kList || mode == Mode::kFetch) {
      body->Add("AirSync:FilterType", collection.filter_type);
      if (mode == Mode::kList) body->Add("AirSync:MIMETruncation", collection.mime_truncation);
      body->Add("AirSync:MIMESupport", collection.mime_support);
    }
    body->Add("AirSyncBase:BodyPreference", [&] {
      body->Add("AirSyncBase:Type", collection.body_type);
      if (mode == Mode::kList) body->Add("AirSyncBase:TruncationSize", collection.truncation_size);
    });
  });
}

void AddChange(const SyncCollection& collection, WbxmlWriter* body) {
  body->Add("AirSync:ApplicationData", [&] {
    if (collection.change_flags & SyncCollection::kRead) body->Add("Email:Read", collection.read ? 1 : 0);
    if (collection.change_flags & SyncCollection::kImportance) body->Add("Email:Importance", collection.importance);
    if (collection.change_flags & SyncCollection::kFlag) {
      body->Add("Email:Flag", [&] {
        body->Add("Email:Status", collection.flag_status);
        body->Add("Email:FlagType", "Flag for follow up");
      });
    }
  });
}

void AddCommands(const SyncCollection& collection, Mode mode, WbxmlWriter* body) {
  const Tag command = mode == Mode::kFetch    ? Tag("AirSync:Fetch")
                      : mode == Mode::kChange ? Tag("AirSync:Change")
                                              : Tag("AirSync:Delete");
  body->Add("AirSync:Commands", [&] {
    for (const std::string& id : collection.server_ids) {
      body->Add(command, [&] {
        body->Add("AirSync:ServerId", id);
        if (mode == Mode::kChange) AddChange(collection, body);
      });
    }
  });
}

void AddCollection(const SyncCollection& collection, Mode mode, WbxmlWriter* body) {
  const bool begins = collection.sync_key.empty() || collection.sync_key == "0";
  body->Add("AirSync:Collection", [&] {
    body->Add("AirSync:SyncKey", begins ? "0" : collection.sync_key);
    body->Add("AirSync:CollectionId", collection.collection_id);
    if (mode == Mode::kList) {
      if (!begins) body->Add("AirSync:GetChanges");
      body->Add("AirSync:WindowSize", std::clamp(collection.window_size, 0, 100));
    } else {
      if (mode != Mode::kFetch) body->Add("AirSync:DeletesAsMoves", 0);
      body->Add("AirSync:GetChanges", 0);
    }
    AddOptions(collection, mode, body);
    if (mode != Mode::kList) AddCommands(collection, mode, body);
  });
}

std::vector<SyncAttachment> ReadAttachments(Element* list) {
  std::vector<SyncAttachment> attachments;
  for (Element& each : list->children) {
    SyncAttachment& attachment = attachments.emplace_back();
    each.Take("AirSyncBase:DisplayName", &attachment.display_name);
    each.Take("AirSyncBase:FileReference", &attachment.file_reference);
    each.Read("AirSyncBase:EstimatedDataSize", &attachment.estimated_data_size);
    each.Read("AirSyncBase:Method", &attachment.method);
    int is_inline = 0;
    each.Read("AirSyncBase:IsInline", &is_inline);
    attachment.is_inline = is_inline == 1;
  }
  return attachments;
}

void ReadBody(Element* body, AddSyncItem* item) {
  int size = 0, truncated = 0;
  item->body_type = kWholeMessage;  // as it was asked for
  body->Read("AirSyncBase:Type", &item->body_type);
  body->Read("AirSyncBase:EstimatedDataSize", &size);
  body->Read("AirSyncBase:Truncated", &truncated);
  body->Take("AirSyncBase:Data", &item->body_data);
  item->estimated_data_size = static_cast<uint32_t>(std::max(size, 0));
  item->truncated = truncated == 1;
}

// What the data of a mail say, and which of the fields they name.
uint32_t ReadData(Element* data, AddSyncItem* item) {
  using Item = ChangeSyncItem;
  struct Text {
    Tag tag;
    std::string AddSyncItem::*field;
    uint32_t bit;
  };
  static constexpr Text kTexts[] = {{"Email:From", &Item::from, Item::kFrom},
                                    {"Email:To", &Item::to, Item::kTo},
                                    {"Email:Cc", &Item::cc, Item::kCc},
                                    {"Email2:Bcc", &Item::bcc, Item::kBcc},
                                    {"Email2:Sender", &Item::sender, Item::kSender},
                                    {"Email:Subject", &Item::subject, Item::kSubject},
                                    {"Email2:ConversationId", &Item::conversation_id, Item::kConversationId},
                                    {"Email:DisplayTo", &Item::display_to, 0},
                                    {"Email:ThreadTopic", &Item::thread_topic, 0},
                                    {"Email:DateReceived", &Item::date_received, 0},
                                    {"Email:MessageClass", &Item::message_class, 0},
                                    {"Email:InternetCPID", &Item::internet_cpid, 0}};
  uint32_t named = 0;
  for (Element& each : data->children) {
    if (const auto text = std::ranges::find(kTexts, each.tag, &Text::tag); text != std::end(kTexts)) {
      item->*text->field = std::move(each.text);
      named |= text->bit;
    } else if (each.tag == Tag("Email:Importance")) {
      item->importance = std::clamp(each.ToInt(), 0, 2);
      named |= Item::kImportance;
    } else if (each.tag == Tag("Email:Read")) {
      item->read = each.ToInt() == 1;
      named |= Item::kRead;
    } else if (each.tag == Tag("Email2:LastVerbExecuted")) {
      item->last_verb_executed = each.ToInt();
      named |= Item::kLastVerbExecuted;
    } else if (each.tag == Tag("Email:Flag")) {
      each.Read("Email:Status", &item->flag_status);  // an empty one: not flagged
      named |= Item::kFlag;
    } else if (each.tag == Tag("AirSyncBase:Body")) {
      ReadBody(&each, item);
      named |= Item::kBody;
    } else if (each.tag == Tag("AirSyncBase:Attachments")) {
      item->attachments = ReadAttachments(&each);
      named |= Item::kAttachments;
    } else if (each.tag == Tag("AirSyncBase:NativeBodyType")) {
      item->native_body_type = each.ToInt();
    }
  }
  return named;
}

uint32_t ReadItem(Element* element, AddSyncItem* item) {
  element->Take("AirSync:ServerId", &item->server_id);
  element->Read("AirSync:Status", &item->status);
  Element* const data = element->Find("AirSync:ApplicationData");
  const uint32_t named = data ? ReadData(data, item) : 0;
  if (item->body_type != kWholeMessage && !item->body_data.empty()) item->body_data = MakeMessage(*item);
  return named;
}

void ReadCommands(Element* commands, SyncCollectionResult* collection) {
  for (Element& command : commands->children) {
    if (command.tag == Tag("AirSync:Add")) {
      ReadItem(&command, &collection->added.emplace_back());
    } else if (command.tag == Tag("AirSync:Change")) {
      ChangeSyncItem& item = collection->changed.emplace_back();
      item.changed = ReadItem(&command, &item);
    } else if (command.tag == Tag("AirSync:Delete")) {
      command.Take("AirSync:ServerId", &collection->deleted.emplace_back());
    }
  }
}

void ReadResponses(Element* responses, SyncCollectionResult* collection) {
  for (Element& response : responses->children) {
    AddSyncItem item;
    ReadItem(&response, &item);
    if (response.tag == Tag("AirSync:Fetch")) {
      collection->added.push_back(std::move(item));
    } else if (item.status != 1) {
      collection->refused.push_back({std::move(item.server_id), item.status});
    }
  }
}

// A hundred were asked for, and all that come are read and stored together. Deletions cost little.
bool HasTooManyMails(Element* collection) {
  constexpr ptrdiff_t kMostMails = 20'000;
  const auto count = [](const Element* items) {
    const auto is_mail = [](const Element& item) { return item.tag != Tag("AirSync:Delete"); };
    return items ? std::ranges::count_if(items->children, is_mail) : 0;
  };
  return count(collection->Find("AirSync:Commands")) + count(collection->Find("AirSync:Responses")) > kMostMails;
}

SyncCollectionResult ReadCollection(Element* element) {
  SyncCollectionResult collection;
  element->Read("AirSync:Status", &collection.status);
  element->Take("AirSync:SyncKey", &collection.sync_key);
  element->Take("AirSync:CollectionId", &collection.collection_id);
  if (const Element* const name = element->Find("AirSync:Class")) {
    collection.folder_type = FolderTypeFromClass(name->text);
  }
  collection.more_available = element->Find("AirSync:MoreAvailable") != nullptr;
  if (Element* const responses = element->Find("AirSync:Responses")) ReadResponses(responses, &collection);
  if (Element* const commands = element->Find("AirSync:Commands")) ReadCommands(commands, &collection);
  return collection;
}

}  // namespace

RequestBody SyncRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("AirSync:Sync", [&] {
    body.Add("AirSync:Collections", [&] {
      for (const SyncCollection& each : collections) {
        if (mode == kList || !each.server_ids.empty()) AddCollection(each, mode, &body);
      }
    });
  });
  return {kWbxmlType, body.Take()};
}

std::optional<SyncResponse> SyncRequestSerializer::Parse(std::string_view body) const {
  SyncResponse response;
  if (body.empty()) return response;
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("AirSync:Sync")) return {};
  root->Read("AirSync:Status", &response.status);
  root->Read("AirSync:Limit", &response.limit);
  if (Element* const list = root->Find("AirSync:Collections")) {
    for (Element& each : list->children) {
      if (HasTooManyMails(&each)) return {};
      response.collections.push_back(ReadCollection(&each));
    }
  }
  return response;
}

}  // namespace as
