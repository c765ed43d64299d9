#include "install/work_item.h"
#include "platform/base/log.h"

namespace installer {
namespace {

using platform::Registry;
using platform::RegistryValue;

enum ValueType : uint32_t { kText = 1, kNumber32 = 4, kNumber64 = 11 };

class CreateRegKeyWorkItem final : public WorkItem {
 public:
  CreateRegKeyWorkItem(Root root, std::string key) : root_(root), key_(std::move(key)) {}

  bool Do() override {
    // One key at a time, so that it is known which ones are ours.
    for (size_t end = 0; end < key_.size();) {
      end = std::min(key_.find('\\', end + 1), key_.size());
      const std::string key = key_.substr(0, end);
      const auto created = Registry::GetInstance()->CreateKey(root_, key);
      if (created == Registry::kFailed) {
        LOG(ERROR) << "Failed to create " << key;
        return false;
      }
      if (created == Registry::kNew) created_.push_back(key);
    }
    return true;
  }

  void Rollback() override {
    for (; !created_.empty(); created_.pop_back()) {
      const std::string& key = created_.back();
      const auto values = Registry::GetInstance()->GetValues(root_, key);
      const bool deleted = values && values->empty() && Registry::GetInstance()->DeleteKey(root_, key, false);
      VLOG(1) << (deleted ? "rollback: delete " : "rollback: can not delete ") << key;
    }
  }

 private:
  const Root root_;
  const std::string key_;
  std::vector<std::string> created_;
};

class DeleteRegValueWorkItem final : public WorkItem {
 public:
  DeleteRegValueWorkItem(Root root, std::string key, std::string name)
      : root_(root), key_(std::move(key)), name_(std::move(name)) {}

  bool Do() override {
    const bool read = Registry::GetInstance()->ReadValue(root_, key_, name_, &old_);
    if (read && (!old_ || Registry::GetInstance()->DeleteValue(root_, key_, name_))) return true;
    old_.reset();
    LOG(ERROR) << "Failed to delete value " << name_;
    return false;
  }

  void Rollback() override {
    if (old_ && !Registry::GetInstance()->SetValue(root_, key_, *old_)) LOG(ERROR) << "rollback: restoring " << name_;
  }

 private:
  const Root root_;
  const std::string key_, name_;
  std::optional<RegistryValue> old_;
};

class SetRegValueWorkItem final : public WorkItem {
 public:
  using Compute = std::function<std::string(const std::string& old)>;
  SetRegValueWorkItem(Root root, std::string key, RegistryValue value, bool overwrite, Compute compute = {})
      : root_(root),
        key_(std::move(key)),
        value_(std::move(value)),
        overwrite_(overwrite),
        compute_(std::move(compute)) {}

  bool Do() override {
    if (!Registry::GetInstance()->ReadValue(root_, key_, value_.name, &old_)) return false;
    if (old_ && !overwrite_) return true;
    if (compute_) value_.data = compute_(old_ && old_->type == kText ? old_->data : "");
    written_ = Registry::GetInstance()->SetValue(root_, key_, value_);
    if (!written_) LOG(ERROR) << "Failed to write value " << value_.name << " of " << key_;
    return written_;
  }

  void Rollback() override {
    if (!written_) return;
    const bool done = old_ ? Registry::GetInstance()->SetValue(root_, key_, *old_)
                           : Registry::GetInstance()->DeleteValue(root_, key_, value_.name);
    if (!done) LOG(ERROR) << (old_ ? "rollback: restoring " : "rollback: deleting ") << value_.name;
  }

 private:
  const Root root_;
  const std::string key_;
  RegistryValue value_;
  const bool overwrite_;
  const Compute compute_;
  std::optional<RegistryValue> old_;
  bool written_ = false;
};

template <class T>
std::string ToBytes(T number) {
  std::string bytes;
  for (size_t i = 0; i < sizeof number; ++i) bytes += static_cast<char>(number >> (8 * i));
  return bytes;
}

}  // namespace

WorkItem::Pointer WorkItem::CreateCreateRegKey(Root root, const std::string& key) {
  return std::make_unique<CreateRegKeyWorkItem>(root, key);
}

WorkItem::Pointer WorkItem::CreateDeleteRegValue(Root root, const std::string& key, const std::string& name) {
  return std::make_unique<DeleteRegValueWorkItem>(root, key, name);
}

WorkItem::Pointer WorkItem::CreateSetRegValue(Root root, const std::string& key, const std::string& name,
                                              const std::string& text, bool overwrite) {
  return std::make_unique<SetRegValueWorkItem>(root, key, RegistryValue{name, kText, text}, overwrite);
}

WorkItem::Pointer WorkItem::CreateSetRegValue(Root root, const std::string& key, const std::string& name,
                                              uint32_t number, bool overwrite) {
  return std::make_unique<SetRegValueWorkItem>(root, key, RegistryValue{name, kNumber32, ToBytes(number)}, overwrite);
}

WorkItem::Pointer WorkItem::CreateSetRegValue(Root root, const std::string& key, const std::string& name,
                                              uint64_t number, bool overwrite) {
  return std::make_unique<SetRegValueWorkItem>(root, key, RegistryValue{name, kNumber64, ToBytes(number)}, overwrite);
}

WorkItem::Pointer WorkItem::CreateSetRegValue(Root root, const std::string& key, const std::string& name,
                                              std::function<std::string(const std::string&)> compute) {
  return std::make_unique<SetRegValueWorkItem>(root, key, RegistryValue{name, kText, ""}, true, std::move(compute));
}

}  // namespace installer
