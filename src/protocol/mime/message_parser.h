#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"
#include "protocol/mime/part.h"
#include "shared/error.h"

namespace mime {

class MessageHeader;

// Makes a mail of a raw message: row, bodies, attachments as files.
class MessageParser : public std::enable_shared_from_this<MessageParser> {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, std::shared_ptr<entity::Mail> mail)>;

  // folder: the account's receive folder. Attachments go into a new folder below it (`download_path` names each);
  // whoever has stored the mail removes it.
  static std::shared_ptr<MessageParser> Create(std::shared_ptr<const std::string> raw, entity::AccountKey account,
                                               std::string folder);
  // Parts whose header passes the test are the file that `find` names (stored outside by an earlier product); "": it is
  // lost, and the part empty.
  void SetExternalPartHandler(std::function<bool(std::string_view header)> test,
                              std::function<std::string(std::string_view header)> find);
  // When a message came that does not tell it; else it comes now.
  void SetReceivedDate(int64_t date) { received_date_ = date; }
  // For files of the user's: refuse a text without a single header field.
  void SetOnlyMessages(bool on) { only_messages_ = on; }

  void Parse(Callback callback);             // on QX_SEARCH; answers on the calling thread
  std::shared_ptr<entity::Mail> ParseNow();  // on this thread; null on failure
  const shared::ErrorPtr& error() const { return error_; }
  // Of parts that lie outside: found, but not read whole.
  const std::vector<std::string>& unread_files() const { return unread_files_; }

 private:
  MessageParser(std::shared_ptr<const std::string> raw, entity::AccountKey account, std::string folder);
  void TakeAsText(const MessageHeader& header, entity::Mail* mail) const;
  void DecodeWholeMultipart(Part* root);
  bool AddParts(const Part& root, entity::Mail* mail);
  std::optional<std::string> FindExternal(const Part& part) const;  // none: the part is here
  std::string GetData(const Part& part);                            // decoded
  bool MakeFolder();
  bool Save(const Part& part, entity::MailAttachment* attachment);
  bool UnpackTNEF(const Part& part, const entity::MailAttachment* packed, entity::Mail* mail);

  std::shared_ptr<const std::string> raw_;
  const entity::AccountKey account_;
  const std::string parent_folder_;
  std::function<bool(std::string_view header)> is_external_;
  std::function<std::string(std::string_view header)> find_external_;
  int64_t received_date_ = 0;
  bool only_messages_ = false;

  std::string folder_;  // of this mail's attachments; "" until there is one
  shared::ErrorPtr error_;
  std::vector<std::string> unread_files_;
};

}  // namespace mime
