#pragma once

#include <string>

namespace installer {

// Keeps what a step replaces, for as long as the step lives.
class BackupFolder {
 public:
  BackupFolder() = default;
  ~BackupFolder();
  BackupFolder(const BackupFolder&) = delete;

  bool Create(const std::string& parent);
  std::string PathFor(const std::string& original) const;  // its place here
  bool Holds(const std::string& original) const;
  // What could not be put back is all that is left of it: it outlives this object and the temporary folder.
  void Keep();

 private:
  std::string path_;
};

}  // namespace installer
