#include "storage/account/vfs.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/flush.h"
#include "platform/files/path.h"

namespace storage {
namespace {

std::string MakeVfsRelativePath(int64_t key) {
  char text[32];
  snprintf(text, sizeof text, "%02X/%lld", static_cast<unsigned>(key & 0xFF), static_cast<long long>(key));
  return text;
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

}  // namespace storage
