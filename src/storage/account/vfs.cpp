#include "storage/account/vfs.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/flush.h"
#include "platform/files/path.h"
#include "shared/file_util.h"
#include "shared/thread_manager.h"

namespace storage {
namespace {

std::string MakeVfsRelativePath(int64_t key) {
  char text[32];
  snprintf(text, sizeof text, "%02X/%lld", static_cast<unsigned>(key & 0xFF), static_cast<long long>(key));
  return text;
}

using Copy = std::pair<std::string, std::string>;  // from a path, under a name

bool CopyFiles(const std::vector<Copy>& copies, const std::string& folder) {
  if (!platform::CreateFolder(folder)) return false;
  for (const auto& [path, name] : copies) {
    if (platform::PathExists(path)) continue;
    LOG(ERROR) << "File not exits, file is " << path;
    return false;
  }
  for (const auto& [path, name] : copies) {
    const std::string target = shared::MakeUniqueFilePath(platform::JoinPath(folder, shared::SanitizeFileName(name)));
    if (platform::CopyPath(path, target)) continue;
    LOG(ERROR) << "Copy from `" << path << "` to `" << target << "` failed.";
    return false;
  }
  return true;
}

}  // namespace

Vfs::~Vfs() {
  LOG(INFO) << "Vfs closed, path: " << root_;
}

bool Vfs::Initialize() {
  const std::string probe = platform::FolderOf(PathOf(0));
  if (!platform::CreateFolder(root_)) {
    LOG(ERROR) << "Could not create the vfs dir: " << root_;
  } else if (!platform::CreateFolder(probe)) {
    LOG(ERROR) << "Could not create sub dir: " << probe;
  } else if (!platform::CanCreateIn(probe)) {
    LOG(ERROR) << "Path is not writable: " << probe;
  } else {
    return true;
  }
  return false;
}

std::string Vfs::PathOf(int64_t key) const {
  return platform::JoinPath(root_, MakeVfsRelativePath(key));
}

std::string Vfs::MessagePathOf(int64_t mail) const {
  return PathOf(mail) + ".eml";
}

bool Vfs::Put(int64_t key, const std::string& source) {
  return MoveHere(source, PathOf(key));
}

bool Vfs::PutMessage(int64_t mail, const std::string& source) {
  // Whoever finds the name takes the message for whole, also after a cut of power.
  return platform::FlushPaths({source}) && MoveHere(source, MessagePathOf(mail));
}

bool Vfs::MoveHere(const std::string& source, const std::string& path) {
  const std::string folder = platform::FolderOf(path);
  if (!platform::IsFolder(folder)) unflushed_.insert(root_);
  if (!platform::CreateFolder(folder) || !platform::MovePath(source, path)) {
    LOG(ERROR) << "Vfs::Put failed";
    return false;
  }
  files_.Add(path);
  unflushed_.insert(folder);
  return true;
}

bool Vfs::Flush() {
  for (const std::string& folder : std::exchange(unflushed_, {})) files_.Add(folder);
  return files_.Wait();
}

bool Vfs::Delete(int64_t key) {
  return platform::DeletePath(PathOf(key), false);
}

bool Vfs::DeleteMessage(int64_t mail) {
  return platform::DeletePath(MessagePathOf(mail), false);
}

void Vfs::CopyAsync(const std::vector<Item>& items, const std::string& folder, std::function<void(bool)> callback,
                    std::shared_ptr<platform::TaskRunner> runner) const {
  std::vector<Copy> copies;
  for (const Item& item : items) copies.emplace_back(PathOf(item.key), item.name);
  const bool posted = shared::PostTaskToFile([copies = std::move(copies), folder, callback, runner] {
    runner->Post([callback, copied = CopyFiles(copies, folder)] { callback(copied); });
  });
  if (!posted) runner->Post([callback] { callback(false); });
}

}  // namespace storage
