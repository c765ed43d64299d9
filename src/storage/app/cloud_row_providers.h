#pragma once

#include <set>
#include <string>
#include <vector>

#include "entity/signature.h"

namespace storage {

class Connection2;

class CloudRowProvider {
 public:
  virtual ~CloudRowProvider() = default;
  virtual bool Initialize() = 0;
  bool GetByStatus(const std::set<int>& statuses, std::vector<entity::CloudRow>* rows);
  bool Save(const std::vector<entity::CloudRow>& rows);
  bool SetStatus(const std::vector<std::string>& uids, int status);
  bool Delete(const std::vector<std::string>& uids);
};
class SignatureProvider final : public CloudRowProvider {
 public:
  explicit SignatureProvider(Connection2* connection);
  bool Initialize() override;
};
class MailTemplateProvider final : public CloudRowProvider {
 public:
  MailTemplateProvider(Connection2* connection, int kind);  // 0 custom, 1 common
  bool Initialize() override;
};

}  // namespace storage
