/*
 * Checks that FolderRefusalOf judges an error code together with the command or domain it belongs
 * to.
 */
#include "protocol/base/folder_refusal.h"

#include <gtest/gtest.h>

#include "protocol/exchange/exchange_utils.h"
#include "protocol/rorav/mail_response.h"

namespace mail {
namespace {

// The same number says something else to another command.
TEST(FolderRefusalTest, EachServerSaysWhyInNumbersOfItsOwn) {
  using as::StatusOf;
  // The number 4 means kGone after kFolderUpdate but kOther after kSync. Likewise kFolderExists
  // counts as kNameExists in the mail domain only, not in the login domain.
  const std::pair<shared::ErrorPtr, FolderRefusal> cases[] = {
      {as::CreateStatusError(StatusOf::kFolderCreate, 2), FolderRefusal::kNameExists},
      {as::CreateStatusError(StatusOf::kFolderUpdate, 4), FolderRefusal::kGone},
      {as::CreateStatusError(StatusOf::kSync, 4), FolderRefusal::kOther},
      {shared::MakeNetError(rorav::kFolderExists, rorav::kMailErrorDomain, ""), FolderRefusal::kNameExists},
      {shared::MakeNetError(rorav::kFolderExists, rorav::kLoginErrorDomain, ""), FolderRefusal::kOther},
  };
  for (const auto& [error, refusal] : cases) EXPECT_EQ(FolderRefusalOf(*error), refusal) << shared::ToText(error);
}

}  // namespace
}  // namespace mail
