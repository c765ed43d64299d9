#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/signature.h"
#include "storage/base/table.h"

namespace storage {

// Rows that are kept in step with the cloud.
class CloudRowProvider {
 public:
  virtual ~CloudRowProvider();
  bool Initialize();
  bool GetByStatus(const std::set<int>& statuses, std::vector<entity::CloudRow>* rows);  // the oldest first
  bool Save(const std::vector<entity::CloudRow>& rows);  // a row that is known keeps its place
  bool SetStatus(const std::vector<std::string>& uids, int status);
  bool Delete(const std::vector<std::string>& uids);

 protected:
  CloudRowProvider(Connection2* connection, std::unique_ptr<SchemaTable> table, bool has_meta);

 private:
  Connection2* const connection_;
  const std::unique_ptr<SchemaTable> table_;
  const bool has_meta_;
};

class SignatureProvider final : public CloudRowProvider {
 public:
  explicit SignatureProvider(Connection2* connection);
};

class MailTemplateProvider final : public CloudRowProvider {
 public:
  MailTemplateProvider(Connection2* connection, int kind);  // 0 custom, 1 common
};

}  // namespace storage
