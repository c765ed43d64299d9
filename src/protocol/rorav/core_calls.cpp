#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/files/path.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"

namespace rorav {
namespace {

// A reader that fills the value alone.
template <class T>
typename ValueResponse<T>::Reader Into(bool (*read)(const std::string& json, T* value)) {
  return [read](const std::string& json, ValueResult<T>* result) { return read(json, &result->value); };
}

TransferProgress PostToCaller(TransferProgress progress) {
  if (!progress) return {};
  return [home = platform::TaskRunner::Current(), progress = std::move(progress)](int64_t done, int64_t total) {
    home->Post([progress, done, total] { progress(done, total); });
  };
}

bool ReadComposition(const std::string& json, std::shared_ptr<ComposeData>* data) {
  *data = ComposeDataFromJson(json);
  return true;
}

bool ReadIds(const std::string& json, std::vector<std::string>* ids) {
  return shared::JsonRead(json).Read(ids);
}

bool ReadStoredMail(const std::string& json, std::string* id) {
  if (!json.empty()) shared::JsonRead(json).Get("mid", id);
  return true;
}

bool ReadPicture(const std::string& body, std::string* picture) {
  *picture = body;
  return !body.empty();
}

}  // namespace

template <class Request, class Param, class Serializer, class Done>
void Core::Call(int64_t account, std::shared_ptr<Param> param, std::shared_ptr<Serializer> response, Done done) {
  using Wrapper = RequestWrapper<Request, Param, Serializer>;
  const auto context = contexts_ ? contexts_->GetContext(account) : nullptr;
  std::make_shared<Wrapper>(context, std::move(param), std::move(response))
      ->Start([done](const shared::ErrorPtr& error) { done(error, nullptr); },
              [done](const std::shared_ptr<xqp::JsonResult>& result) { done(nullptr, result.get()); });
}

template <class T>
void Core::CallForValue(int64_t account, const char* function, std::string body,
                        typename ValueResponse<T>::Reader reader, Callback<T> callback) {
  VLOG(1) << function;
  Call<MailCallRequest>(account, std::make_shared<MailCall>(function, std::move(body)),
                        std::make_shared<ValueResponse<T>>(std::move(reader)),
                        [callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult* result) {
                          callback(error, result ? std::move(static_cast<ValueResult<T>*>(result)->value) : T());
                        });
}

void Core::CallForSuccess(int64_t account, const char* function, std::string body, ErrorCallback callback) {
  VLOG(1) << function;
  Call<MailCallRequest>(
      account, std::make_shared<MailCall>(function, std::move(body)), std::make_shared<MailResponseSerializer>(),
      [callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult*) { callback(error); });
}

void Core::CallWithFolder(int64_t account, const char* function, std::optional<std::string> body,
                          ErrorCallback callback) {
  if (body) return CallForSuccess(account, function, *std::move(body), std::move(callback));
  LOG(ERROR) << function << ": Invalid folder id";
  platform::TaskRunner::Current()->Post(
      [callback = std::move(callback)] { callback(shared::MakeLogicError(0, "Logical", "the folder has no number")); });
}

void Core::ListAllFolders(int64_t account, Callback<std::vector<FolderEntry>> callback) {
  CallForValue<std::vector<FolderEntry>>(account, "mbox:getAllFolders", "", Into(ReadFolders), std::move(callback));
}

void Core::CreateFolder(int64_t account, const std::string& parent, const std::string& name,
                        Callback<std::string> callback) {
  const auto body = CreateFolderBody(parent, name);
  if (!body) {
    return CallWithFolder(account, "mbox:createUserFolders", {},
                          [callback](const shared::ErrorPtr& error) { callback(error, ""); });
  }
  CallForValue<std::string>(account, "mbox:createUserFolders", *body, Into(ReadCreatedFolder), std::move(callback));
}

void Core::UpdateFolder(int64_t account, const FolderChange& change, ErrorCallback callback) {
  CallWithFolder(account, "mbox:updateFolders", UpdateFolderBody(change), std::move(callback));
}

void Core::DeleteFolder(int64_t account, const std::string& folder, ErrorCallback callback) {
  CallWithFolder(account, "mbox:deleteFolders", DeleteFolderBody(folder), std::move(callback));
}

void Core::EmptyFolder(int64_t account, const std::string& folder, ErrorCallback callback) {
  CallWithFolder(account, "mbox:emptyFolder", EmptyFolderBody(folder), std::move(callback));
}

void Core::MarkAllRead(int64_t account, int32_t folder, ErrorCallback callback) {
  CallForSuccess(account, "mbox:updateMessageInfos", MarkAllReadBody(folder), std::move(callback));
}

void Core::ListMessages(int64_t account, const ListMessagesParam& param, Callback<Ids> callback) {
  CallForValue<Ids>(account, "xqp:listMessages", ListMessagesBody(param), Into(ReadIds), std::move(callback));
}

void Core::GetMessageInfos(int64_t account, const Ids& ids, InfoPreset preset,
                           Callback<std::vector<MessageInfoPtr>> callback) {
  CallForValue<std::vector<MessageInfoPtr>>(account, "xqp:getMessageInfos", GetMessageInfosBody(ids, preset),
                                            Into(ReadMessageInfos), std::move(callback));
}

void Core::UpdateMessageInfos(int64_t account, const Ids& ids, const MessageChange& change, ErrorCallback callback) {
  CallForSuccess(account, "mbox:updateMessageInfos", UpdateMessageInfosBody(ids, change), std::move(callback));
}

void Core::DeleteMails(int64_t account, const Ids& ids, ErrorCallback callback) {
  CallForSuccess(account, "mbox:deleteMessages", DeleteMessagesBody(ids), std::move(callback));
}

void Core::SearchMessages(int64_t account, const SearchOptions& options, Callback<SearchResult> callback) {
  CallForValue<SearchResult>(account, "xqpm:asyncSearchMessageAbs", SearchMessagesBody(options), Into(ReadSearchResult),
                             std::move(callback));
}

void Core::ReadMessage(int64_t account, const std::string& mid, const Ids& attributes,
                       Callback<ReadMessageData> callback) {
  CallForValue<ReadMessageData>(account, "xqpm:asyncReadMessage", ReadMessageBody(mid, attributes),
                                Into(ReadMessageAnswer), std::move(callback));
}

void Core::ReadMessages(int64_t account, const Ids& mids, std::function<void(Messages messages)> callback) {
  VLOG(1) << "ReadMessages";
  const auto read = [mids, callback](const TokenInfoPtr& token, const shared::ErrorPtr& error) {
    if (error || !token || token->cookie_mode) return callback({});
    const auto answer = [home = platform::TaskRunner::Current(), callback](Messages messages) {
      home->Post([callback, messages = std::move(messages)]() mutable { callback(std::move(messages)); });
    };
    const auto batch = std::make_shared<MessageBatch>(token, mids, answer);
    if (!shared::PostTaskToMail([batch] { batch->Run(); })) callback({});
  };
  const auto context = contexts_ ? contexts_->GetContext(account) : nullptr;
  if (context) return context->GetTokenProvider()->GetTokenInfo(account, read);
  platform::TaskRunner::Current()->Post([callback = std::move(callback)] { callback({}); });
}

void Core::GetMessageData(int64_t account, const std::string& mid, int64_t part, const std::string& folder,
                          TransferProgress progress, Callback<std::string> callback) {
  VLOG(1) << "GetMessageData";
  auto param = std::make_shared<GetMessageDataParam>();
  param->mid = mid;
  param->part = part;
  param->folder = folder;
  auto response = std::make_shared<GetMessageDataResponseSerializer>(folder.empty());
  if (const auto tell = PostToCaller(std::move(progress))) {
    response->SetProgressCallback([tell](int64_t received, bool) { tell(received, 0); });
  }
  Call<GetMessageDataRequest>(
      account, std::move(param), response,
      [response, callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult* result) {
        if (error) response->DeleteFile();  // whatever there is of it, also when the line broke
        callback(error, result ? std::move(static_cast<MessageDataResult*>(result)->data) : std::string());
      });
}

void Core::Compose(int64_t account, const ComposeData& data, Callback<std::shared_ptr<ComposeData>> callback) {
  CallForValue<std::shared_ptr<ComposeData>>(account, "mbox:compose", ComposeDataToJson(data), Into(ReadComposition),
                                             std::move(callback));
}

void Core::GetCompose(int64_t account, ComposeMode mode, const std::string& mid,
                      Callback<std::shared_ptr<ComposeData>> callback) {
  constexpr const char* kFunctions[] = {"mbox:restoreDraft", "mbox:replyMessage", "mbox:forwardMessages",
                                        "mbox:editMessage"};
  CallForValue<std::shared_ptr<ComposeData>>(account, kFunctions[mode],
                                             shared::JsonWrite(shared::Json::Object{{"id", mid}}),
                                             Into(ReadComposition), std::move(callback));
}

void Core::ComposeWithMIME(int64_t account, ComposeWithMIMEData data, TransferProgress progress,
                           Callback<std::string> callback) {
  VLOG(1) << "ComposeWithMIME";
  auto param = std::make_shared<ComposeWithMIMEParam>();
  param->data = std::move(data);
  param->progress = PostToCaller(std::move(progress));
  Call<ComposeMIMERequest>(
      account, std::move(param), std::make_shared<ValueResponse<std::string>>(Into(ReadStoredMail)),
      [callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult* result) {
        callback(error, result ? static_cast<ValueResult<std::string>*>(result)->value : std::string());
      });
}

void Core::UploadPrepare(int64_t account, const UploadInfo& info, Callback<UploadInfo> callback) {
  CallForValue<UploadInfo>(account, "upload:prepare", UploadPrepareBody(info), Into(ReadUploadInfo),
                           std::move(callback));
}

void Core::UploadAttach(int64_t account, const std::string& compose_id, int32_t attachment_id, const std::string& path,
                        int64_t size, TransferProgress progress, Callback<UploadInfo> callback) {
  VLOG(1) << "UploadAttach";
  auto param = std::make_shared<UploadAttachParam>();
  param->compose_id = compose_id;
  param->attachment_id = attachment_id;
  param->path = path;
  param->size = size;
  param->progress = PostToCaller(std::move(progress));
  Call<UploadAttachRequest>(
      account, std::move(param), std::make_shared<ValueResponse<UploadInfo>>(Into(ReadUploadInfo)),
      [callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult* result) {
        callback(error, result ? static_cast<ValueResult<UploadInfo>*>(result)->value : UploadInfo());
      });
}

void Core::GenerateVerifyCode(int64_t account, Callback<std::string> callback) {
  CallForValue<std::string>(account, "user:generateVerifyCodeImage", "", Into(ReadPicture), std::move(callback));
}

void Core::ListDeliveryHistory(int64_t account, const std::string& mid, Callback<DeliveryRecords> callback) {
  CallForValue<DeliveryRecords>(account, "user:listDeliveryHistory", ListDeliveryHistoryBody(mid),
                                Into(ReadDeliveryHistory), std::move(callback));
}

void Core::MailRecall(int64_t account, const std::string& mid, const std::vector<std::string>& recipients,
                      Callback<RecallResults> callback) {
  CallForValue<RecallResults>(account, "mbox:recallMessage2", MailRecallBody(mid, recipients), Into(ReadRecallResults),
                              std::move(callback));
}

void Core::CallWithdraw(int64_t account, std::optional<bool> allow, Callback<bool> callback) {
  VLOG(1) << "Withdraw";
  auto param = std::make_shared<WithdrawParam>();
  param->allow = allow;
  Call<WithdrawRequest>(account, std::move(param), std::make_shared<ValueResponse<bool>>(ReadWithdrawAnswer),
                        [callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult* result) {
                          callback(error, result && static_cast<ValueResult<bool>*>(result)->value);
                        });
}

void Core::WithdrawQuery(int64_t account, Callback<bool> callback) {
  CallWithdraw(account, {}, std::move(callback));
}

void Core::WithdrawSet(int64_t account, bool allow, Callback<bool> callback) {
  CallWithdraw(account, allow, std::move(callback));
}

template <class T>
void Core::CallHugeAttach(int64_t account, std::shared_ptr<HugeAttachCall> call,
                          typename ValueResponse<T>::Reader reader, Callback<T> callback) {
  VLOG(1) << "largeAttach: " << call->operation;
  Call<HugeAttachRequest>(account, std::move(call), std::make_shared<ValueResponse<T>>(std::move(reader)),
                          [callback = std::move(callback)](const shared::ErrorPtr& error, xqp::JsonResult* result) {
                            callback(error, result ? std::move(static_cast<ValueResult<T>*>(result)->value) : T());
                          });
}

void Core::QueryHugeAttach(int64_t account, const HugeFile& file, Callback<HugeFileInfo> callback) {
  const auto call = std::make_shared<HugeAttachCall>("check");
  if (!file.md5.empty()) call->options.Set("md5", file.md5);
  if (!file.path.empty()) {
    call->options.Set("path", platform::FolderOf(file.path));
    call->options.Set("name", platform::NameOf(file.path));
  }
  call->SetNumber("size", file.size);
  CallHugeAttach<HugeFileInfo>(account, call, ReadHugeFileInfo, std::move(callback));
}

void Core::RangeHugeAttach(int64_t account, const HugeFileInfo& file, int64_t offset, int64_t length,
                           Callback<bool> callback) {
  const auto call = std::make_shared<HugeAttachCall>("range");
  call->options.Set("fid", file.fid);
  call->options.Set("id", file.id);
  call->SetNumber("offset", offset);
  call->SetNumber("length", length);
  CallHugeAttach<bool>(account, call, ReadHugeStatus, std::move(callback));
}

void Core::UploadHugeAttach(int64_t account, const HugeFileInfo& file, std::string block, Callback<bool> callback) {
  const auto call = std::make_shared<HugeAttachCall>("upload");
  call->options.Set("fid", file.fid);
  call->options.Set("id", file.id);
  call->block = std::move(block);
  CallHugeAttach<bool>(account, call, ReadHugeStatus, std::move(callback));
}

void Core::ByeHugeAttachment(int64_t account, const std::string& upload) {
  const auto call = std::make_shared<HugeAttachCall>("bye");
  call->options.Set("id", upload);
  Call<HugeAttachRequest>(account, call, std::make_shared<MailResponseSerializer>(),
                          [](const shared::ErrorPtr&, xqp::JsonResult*) {});
}

void Core::ListHugeAttachments(int64_t account, Callback<std::vector<HugeAttachmentEntry>> callback) {
  CallHugeAttach<std::vector<HugeAttachmentEntry>>(account, std::make_shared<HugeAttachCall>("list"),
                                                   ReadHugeAttachments, std::move(callback));
}

void Core::DeleteHugeAttachments(int64_t account, const std::vector<int64_t>& files,
                                 Callback<DeletedHugeAttachments> callback) {
  const auto call = std::make_shared<HugeAttachCall>("del");
  shared::Json ids = shared::Json::MakeArray();
  for (const int64_t file : files) ids.Add(std::to_string(file));
  if (!files.empty()) call->options.Set("fileIds", std::move(ids));
  CallHugeAttach<DeletedHugeAttachments>(account, call, ReadDeletedHugeAttachments, std::move(callback));
}

void Core::GetUserInfo(int64_t account, bool display_name, Callback<UserInfo> callback) {
  CallForValue<UserInfo>(account, "xqpm:getUserInfo",
                         shared::JsonWrite(shared::Json::Object{{"displayname", display_name}}), ReadUserInfo,
                         std::move(callback));
}

void Core::SetSenderName(int64_t account, const std::string& uid, const entity::SenderEntry& sender,
                         ErrorCallback callback) {
  CallForValue<bool>(account, "xqpm:setSenderName", SetSenderNameBody(uid, sender), ReadSenderNameAnswer,
                     [callback = std::move(callback)](const shared::ErrorPtr& error, bool) { callback(error); });
}

void Core::SyncPOPAccount(int64_t account, ErrorCallback callback) {
  CallForSuccess(account, "user:syncAllPOPAccounts", "", std::move(callback));
}

}  // namespace rorav
