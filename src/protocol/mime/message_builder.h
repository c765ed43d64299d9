#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "entity/mail.h"

namespace mime {

enum BuildResult : int { kBuilt = 0, kBuildFailed = 1, kBuildMemory = 2, kBuildFile = 4 };

struct BuildOptions {
  bool without_bcc = false;  // what SMTP transmits; ActiveSync takes its recipients from the header
  std::string only_to;       // separate sending: To is this address, no Cc, no Bcc
};

// Writes a mail as a message. Any thread; the mail must not change meanwhile.
class MessageBuilder {
 public:
  explicit MessageBuilder(const entity::Mail& mail, BuildOptions options = {});
  int Write(std::string* text);              // a BuildResult; text is empty on failure
  int WriteToFile(const std::string& path);  // written beside it and renamed; nothing is left on failure
  int WriteTo(const std::function<bool(std::string_view)>& sink);

 private:
  const entity::Mail& mail_;
  const BuildOptions options_;
};

// Every mail needs an id before it is stored or sent: its copies are recognised by it.
void EnsureMessageId(entity::MailMeta* meta);

}  // namespace mime
