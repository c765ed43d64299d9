/*
 * Takes the hidden recipients out of mail files before others get them, either in the file itself
 * or in a copy. HideRecipients reads the whole message and writes it back only when something was
 * removed. GetFileForOthers works on the start of an .eml and streams what follows in pieces, so a
 * large mail is not held in memory at once.
 */
#include "engine/care/mail_for_others.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/mime/message_header.h"
#include "shared/paths.h"

namespace qx {
namespace {

bool CopyRest(platform::File* from, int64_t begin, platform::File* to) {
  std::string piece(4 << 20, '\0');
  // ReadAt may give less than a full piece, so just the bytes that came are written and counted. 0
  // ends the copy, a negative count fails it.
  for (int64_t read = 0; (read = from->ReadAt(begin, piece.data(), static_cast<int64_t>(piece.size()))) != 0;) {
    if (read < 0 || !to->Write(std::string_view(piece).substr(0, read))) return false;
    begin += read;
  }
  return true;
}

}  // namespace

bool HideRecipients(const std::string& path) {
  constexpr int64_t kLongest = int64_t{3} << 30;  // no window takes a larger file
  std::optional<std::string> message = platform::ReadFile(path, kLongest);
  return message && (!mime::RemoveHiddenRecipients(&*message) || platform::WriteFile(path, *message));
}

std::string GetFileForOthers(const std::string& path) {
  if (!platform::EqualsIgnoringCase(platform::ExtensionOf(path), ".eml")) return path;
  constexpr int64_t kLongestHeader = 16 << 20;  // what comes behind it may be large, and has nothing to hide
  platform::File message, written;
  if (!message.Open(path, platform::File::kRead)) return path;
  std::string start(std::clamp<int64_t>(message.size(), 0, kLongestHeader), '\0');
  const int64_t copied = message.ReadAt(0, start.data(), static_cast<int64_t>(start.size()));
  start.resize(std::max<int64_t>(copied, 0));
  if (!mime::RemoveHiddenRecipients(&start)) return path;
  const std::string parent = shared::GetPath(shared::paths::DIR_TMP);
  const std::string folder =
      platform::CreateFolder(parent) ? platform::CreateTemporaryFolder(parent, "attach-") : std::string();
  const std::string copy = platform::JoinPath(folder, platform::NameOf(path));
  // The rest begins at copied, the offset in the original, as start may have shrunk by now. Of a
  // 20 MiB mail, 16 MiB go through start and 4 MiB through CopyRest.
  const bool is_whole = !folder.empty() && written.Open(copy, platform::File::kCreate) && written.Write(start) &&
                        CopyRest(&message, copied, &written) && written.Close();
  return is_whole ? copy : "";
}

}  // namespace qx
