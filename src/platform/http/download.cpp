/*
 * Lets a file grow under a temporary name in the target's folder and moves it to its place once it
 * is complete.
 */
#include "platform/http/download.h"

#include "platform/files/files.h"
#include "platform/files/path.h"

namespace platform::http {

Download::Download(std::string path)
    : path_(std::move(path)), growing_path_(CreateTemporaryFile(FolderOf(path_), NameOf(path_), ".part")) {
  open_ = !growing_path_.empty() && file_.Open(growing_path_, File::kCreate);
}

Download::~Download() {
  file_.Close();
  if (!growing_path_.empty() && PathExists(growing_path_)) DeletePath(growing_path_, false);
}

bool Download::Write(std::string_view data) {
  return open_ && file_.Write(data);
}

bool Download::Complete() {
  // Closing may take long, so abandoned_ is asked again before the move.
  return open_ && !abandoned_ && file_.Close(true) && !abandoned_ && MovePath(growing_path_, path_);
}

}  // namespace platform::http
