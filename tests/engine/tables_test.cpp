/*
 * Looks up sample keys in the tables for mailbox types, provider icons and contact columns. Keys
 * without an entry of their own are tried as well, and give an empty text, -1, the icon "other" or
 * kNoField.
 */
#include <gtest/gtest.h>

#include "engine/contacts/contact_fields.h"
#include "model/lookup/mail_provider_icons.h"
#include "model/lookup/mailbox_types.h"
#include "shared/service_settings.h"

namespace qx {
namespace {

TEST(TablesTest, FoldersHaveTheirNamesAndPlaces) {
  EXPECT_EQ(GetMailboxTypeTextId(-10), "STRID_MAILBOX_OUTBOX");
  EXPECT_EQ(GetMailboxTypeTextId(20), "");
  EXPECT_EQ(GetMailboxTypePosition(1), 0);
  EXPECT_EQ(GetMailboxTypePosition(4), 9);
  // The loop goes on after a failure, so the type is printed to tell which one it was.
  for (const int type : {6, 15, 0, -22}) EXPECT_EQ(GetMailboxTypePosition(type), -1) << type;
}

TEST(TablesTest, ServicesHaveTheirPictures) {
  // corp.example gets its icon through the corporate_mail domain that is set here.
  shared::SetServiceSettings(shared::JsonRead(R"({"corporate_mail": {"domain": "corp.example"}})"));
  for (const auto& [domain, icon] : {std::pair{"GMail.com", "gmail"},
                                     {"vip.ferrow.example", "vip"},
                                     {"vip.calder.example", "vip"},
                                     {"corp.example", "corp"},
                                     {"", "other"}}) {
    EXPECT_EQ(GetMailProviderIcon(domain), std::string("../public/email/") + icon + ".svg");
  }
  // The settings are shared by the whole process, so they are emptied again for the tests that
  // follow.
  shared::SetServiceSettings({});
}

TEST(TablesTest, HeadersTellWhatAColumnHolds) {
  for (const auto& [header, field] : {std::pair{"E-Mail Address", kEmailField},
                                      {"邮件地址", kEmailField},
                                      {"Full NAME", kNameField},
                                      {"手机号码", kTelephoneField},
                                      {"家庭地址", kAddressField},
                                      {"公司", kCompanyField},
                                      {"Birthday", kNoField},
                                      {"", kNoField}}) {
    // A header may be longer than its key word or differ in case: "Full NAME" still gives
    // kNameField.
    EXPECT_EQ(GuessContactField(header), field) << header;
  }
  EXPECT_EQ(GetContactFieldName(kNoteField), "备注");
  EXPECT_EQ(GetContactFieldName(9), "");
}

}  // namespace
}  // namespace qx
