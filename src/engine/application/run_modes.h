#pragma once

#include <optional>
#include <string>

#include "platform/base/command_line.h"
#include "storage/app/relocation_storage.h"

// Jobs that need the databases closed: the client starts anew for them, with a switch that names the job.
namespace qx {

// Where the data shall move. "": nowhere, or to a place that cannot take it.
std::string GetRelocationDestination(const platform::CommandLine& line);
storage::RelocationInfo QueryRelocation();  // QX_DB; without accounts when it fails
storage::RelocationInfo ReadLook();         // QX_DB. Skin and scale; the databases stay closed
bool CanRelocate(const storage::RelocationInfo& info, const std::string& destination);

struct DBOptimization {
  enum Kind { kAll, kAccount, kSpecial } kind = kAll;
  std::string value;  // which account, or what is special
};
std::optional<DBOptimization> GetDBOptimization(const platform::CommandLine& line);  // none: a normal start

}  // namespace qx
