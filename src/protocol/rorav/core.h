#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "protocol/rorav/account_calls.h"
#include "protocol/rorav/folder_calls.h"
#include "protocol/rorav/huge_attachments.h"
#include "protocol/rorav/message_batch.h"
#include "protocol/rorav/message_info.h"
#include "protocol/rorav/request_wrapper.h"
#include "protocol/rorav/transfers.h"

namespace rorav {

// The one way to the webmail server: a function for each of its operations. Any thread with a runner, which hears the
// answer, exactly once and never during the call. With an error the value is empty.
//
// An operation with a JSON answer is its body and its reader, mostly in `…_calls.h`, and a function here.
class Core {
 public:
  using ErrorCallback = std::function<void(const shared::ErrorPtr& error)>;
  template <class T>
  using Callback = std::function<void(const shared::ErrorPtr& error, T value)>;
  // Makes of the user's name and password, which were found good, those of an account.
  using CommitCallback = std::function<void(int64_t account)>;
  using VerifyCallback =
      std::function<void(const TokenInfoPtr& token, const shared::ErrorPtr& error, const CommitCallback& commit)>;
  using Ids = std::vector<std::string>;

  static Core* GetInstance() { return platform::Lazy<Core>::Get(); }

  // Once, at the start, before any call. Until then every call fails.
  void SetContextProvider(std::shared_ptr<ContextProvider> provider) { contexts_ = std::move(provider); }
  bool HasServer() const { return contexts_ != nullptr; }  // else the settings of the services name none
  // Once, too: hears, on any thread, that tokens may have changed.
  void SetTokenListener(std::function<void()> listener) { on_tokens_ = std::move(listener); }

  // Also the check of a new password. Pushes follow the new token.
  void Login(int64_t account, const std::string& user, const std::string& password, TokenCallback callback);
  // For an account that is not there yet: nothing is stored before `commit` is called.
  void Verify(const std::string& user, const std::string& password, bool ignore, VerifyCallback callback);
  void Logout(int64_t account);
  void Refresh(int64_t account);  // the next call logs in anew

  // Folders.
  void ListAllFolders(int64_t account, Callback<std::vector<FolderEntry>> callback);
  void CreateFolder(int64_t account, const std::string& parent, const std::string& name,
                    Callback<std::string> callback);  // its id
  void UpdateFolder(int64_t account, const FolderChange& change, ErrorCallback callback);
  void DeleteFolder(int64_t account, const std::string& folder, ErrorCallback callback);
  void EmptyFolder(int64_t account, const std::string& folder, ErrorCallback callback);
  void MarkAllRead(int64_t account, int32_t folder, ErrorCallback callback);

  // Messages.
  void ListMessages(int64_t account, const ListMessagesParam& param, Callback<Ids> callback);
  void GetMessageInfos(int64_t account, const Ids& ids, InfoPreset preset,
                       Callback<std::vector<MessageInfoPtr>> callback);
  void UpdateMessageInfos(int64_t account, const Ids& ids, const MessageChange& change, ErrorCallback callback);
  void DeleteMails(int64_t account, const Ids& ids, ErrorCallback callback);
  void SearchMessages(int64_t account, const SearchOptions& options, Callback<SearchResult> callback);
  // attributes: the parts that are wanted; empty for the texts, the header and what else there is.
  void ReadMessage(int64_t account, const std::string& mid, const Ids& attributes, Callback<ReadMessageData> callback);
  // Many at once, with all that each has. Those that do not come are left out.
  void ReadMessages(int64_t account, const Ids& mids, std::function<void(Messages messages)> callback);
  // part: 0 for the whole message. folder: where the file comes, whose path is the answer; "": the bytes are.
  void GetMessageData(int64_t account, const std::string& mid, int64_t part, const std::string& folder,
                      TransferProgress progress, Callback<std::string> callback);

  // Writing. The answer of a composition may be null.
  enum ComposeMode { kRestore, kReply, kForward, kReEdit };
  void Compose(int64_t account, const ComposeData& data, Callback<std::shared_ptr<ComposeData>> callback);
  void GetCompose(int64_t account, ComposeMode mode, const std::string& mid,
                  Callback<std::shared_ptr<ComposeData>> callback);
  // The answer is the id of the stored mail, where the server tells it.
  void ComposeWithMIME(int64_t account, ComposeWithMIMEData data, TransferProgress progress,
                       Callback<std::string> callback);
  void UploadPrepare(int64_t account, const UploadInfo& info, Callback<UploadInfo> callback);
  void UploadAttach(int64_t account, const std::string& compose_id, int32_t attachment_id, const std::string& path,
                    int64_t size, TransferProgress progress, Callback<UploadInfo> callback);
  void GenerateVerifyCode(int64_t account, Callback<std::string> callback);  // the picture of the code

  // Sent mails.
  void ListDeliveryHistory(int64_t account, const std::string& mid, Callback<DeliveryRecords> callback);
  void MailRecall(int64_t account, const std::string& mid, const std::vector<std::string>& recipients,
                  Callback<RecallResults> callback);
  void WithdrawQuery(int64_t account, Callback<bool> callback);
  void WithdrawSet(int64_t account, bool allow, Callback<bool> callback);

  // Files that are too large for a mail.
  void QueryHugeAttach(int64_t account, const HugeFile& file, Callback<HugeFileInfo> callback);
  void RangeHugeAttach(int64_t account, const HugeFileInfo& file, int64_t offset, int64_t length,
                       Callback<bool> callback);
  void UploadHugeAttach(int64_t account, const HugeFileInfo& file, std::string block, Callback<bool> callback);
  void ByeHugeAttachment(int64_t account, const std::string& upload);
  void ListHugeAttachments(int64_t account, Callback<std::vector<HugeAttachmentEntry>> callback);
  void DeleteHugeAttachments(int64_t account, const std::vector<int64_t>& files,
                             Callback<DeletedHugeAttachments> callback);

  // The account.
  void GetUserInfo(int64_t account, bool display_name, Callback<UserInfo> callback);
  void SetSenderName(int64_t account, const std::string& uid, const entity::SenderEntry& sender,
                     ErrorCallback callback);
  void SyncPOPAccount(int64_t account, ErrorCallback callback);  // the server collects from the user's other accounts

 private:
  friend class platform::Lazy<Core>;

  // done(error, result): null and what the reader has made, or an error and null.
  template <class Request, class Param, class Serializer, class Done>
  void Call(int64_t account, std::shared_ptr<Param> param, std::shared_ptr<Serializer> response, Done done);
  template <class T>
  void CallForValue(int64_t account, const char* function, std::string body, typename ValueResponse<T>::Reader reader,
                    Callback<T> callback);
  void CallForSuccess(int64_t account, const char* function, std::string body, ErrorCallback callback);
  void CallWithFolder(int64_t account, const char* function, std::optional<std::string> body, ErrorCallback callback);
  template <class T>
  void CallHugeAttach(int64_t account, std::shared_ptr<HugeAttachCall> call, typename ValueResponse<T>::Reader reader,
                      Callback<T> callback);
  void CallWithdraw(int64_t account, std::optional<bool> allow, Callback<bool> callback);
  void TellTokens();

  std::shared_ptr<ContextProvider> contexts_;
  std::function<void()> on_tokens_;
};

}  // namespace rorav
