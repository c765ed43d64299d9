#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/system/registry.h"

namespace installer {

// One step that changes the computer and can be taken back. What it replaces lies in a folder of its own below
// `temp_folder` until the step is destroyed; a backup that could not be put back stays, and the log says where. One
// thread at a time.
class WorkItem {
 public:
  virtual ~WorkItem() = default;
  virtual bool Do() = 0;
  virtual void Rollback() = 0;  // at most once, after Do, also when that failed

  void set_log_message(const std::string& text) { log_message_ = text; }
  const std::string& log_message() const { return log_message_; }

  using Pointer = std::unique_ptr<WorkItem>;
  using Root = platform::RegistryRoot;

  enum CallbackPhase { kIdle, kDo, kRollback };
  static Pointer CreateCallback(
      std::function<bool(CallbackPhase phase)> callback);  // its answer to kRollback is unread

  enum CopyMode { kAlways, kIfDifferent = 2, kIfNotPresent, kNewNameIfInUse };
  static Pointer CreateCopyTree(const std::string& source, const std::string& destination,
                                const std::string& temp_folder, CopyMode mode = kAlways,
                                const std::string& alternative = {});  // the new name
  enum DuplicateMode { kAlwaysMove, kCheckDuplicate };  // the same tree is there: it stays, and `source` goes
  static Pointer CreateMoveTree(const std::string& source, const std::string& destination,
                                const std::string& temp_folder, DuplicateMode mode = kAlwaysMove);
  // `key_files` go first, or nothing does: none of them may be a program that runs.
  static Pointer CreateDeleteTree(const std::string& root, const std::string& temp_folder,
                                  const std::vector<std::string>& key_files = {});
  static Pointer CreateCreateDir(const std::string& path);

  static Pointer CreateCreateRegKey(Root root, const std::string& key);
  static Pointer CreateDeleteRegValue(Root root, const std::string& key, const std::string& name);
  static Pointer CreateSetRegValue(Root root, const std::string& key, const std::string& name, const std::string& text,
                                   bool overwrite = true);
  static Pointer CreateSetRegValue(Root root, const std::string& key, const std::string& name, uint32_t number,
                                   bool overwrite = true);
  static Pointer CreateSetRegValue(Root root, const std::string& key, const std::string& name, uint64_t number,
                                   bool overwrite = true);
  static Pointer CreateSetRegValue(Root root, const std::string& key, const std::string& name,
                                   std::function<std::string(const std::string& old)> compute);

 private:
  std::string log_message_;
};

// Steps that are done in order until one fails, and then taken back, the last first, that one too.
class WorkItemList final : public WorkItem {
 public:
  WorkItem* AddWorkItem(Pointer item);  // the same, for its settings
  bool Do() override;                   // once
  void Rollback() override;

 private:
  enum { kAdding, kExecuted, kRolledBack } status_ = kAdding;
  std::vector<Pointer> items_;
  size_t executed_ = 0;
};

}  // namespace installer
