#include "engine/care/mail_for_others.h"

#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/mime/message_header.h"
#include "shared/paths.h"

namespace qx {
namespace {

std::optional<std::string> ReadMessage(const std::string& path) {
  constexpr int64_t kLongest = int64_t{3} << 30;  // no window takes a larger file
  return platform::ReadFile(path, kLongest);
}

}  // namespace

bool HideRecipients(const std::string& path) {
  std::optional<std::string> message = ReadMessage(path);
  return message && (!mime::RemoveHiddenRecipients(&*message) || platform::WriteFile(path, *message));
}

std::string GetFileForOthers(const std::string& path) {
  if (!platform::EqualsIgnoringCase(platform::ExtensionOf(path), ".eml")) return path;
  std::optional<std::string> message = ReadMessage(path);
  if (!message || !mime::RemoveHiddenRecipients(&*message)) return path;
  const std::string parent = shared::GetPath(shared::paths::DIR_TMP);
  const std::string folder =
      platform::CreateFolder(parent) ? platform::CreateTemporaryFolder(parent, "attach-") : std::string();
  const std::string copy = platform::JoinPath(folder, platform::NameOf(path));
  return !folder.empty() && platform::WriteFile(copy, *message) ? copy : "";
}

}  // namespace qx
