/*
 * Checks the addresses under which the client serves its own pages, mail parts and cached images.
 * Addresses are made from ids, names or paths and then parsed back, and hand-written or altered
 * ones must give no result. A last test covers which errors count as a failed sign-in.
 */
#include "shared/scheme_url.h"

#include <gtest/gtest.h>

#include "shared/error.h"
#include "shared/paths.h"

namespace qx {
namespace {

TEST(SchemeUrlTest, ReadsWhatItMakes) {
  // The id is 2^53 + 1, the first whole number a double cannot hold, so a detour through floating
  // point would change it.
  const std::string url = MakeSchemeResourceUrl(SchemeUrlKind::kMailPart, 7, 9007199254740993, "a b/中?.png", 300);
  EXPECT_TRUE(url.starts_with("quorvane://webui/mailpart/7/9007199254740993/")) << url;
  // A slash or question mark inside the name is escaped, else it would start a new path segment or
  // the query.
  EXPECT_TRUE(url.ends_with("/a%20b%2F%E4%B8%AD%3F.png?size=300")) << url;
  const auto part =
      ParseSchemeUrl(MakeSchemeResourceUrl(SchemeUrlKind::kMailPart, 7, 9007199254740993, "中?.png", 300));
  ASSERT_TRUE(part);
  EXPECT_EQ(part->kind, SchemeUrlKind::kMailPart);
  EXPECT_EQ(part->account_id, 7);
  EXPECT_EQ(part->id, 9007199254740993);
  EXPECT_EQ(part->name, "中?.png");
  EXPECT_EQ(part->image_size, 300);

  // A parameter that the parser does not need must not spoil the address.
  const auto body = ParseSchemeUrl(MakeSchemeResourceUrl(SchemeUrlKind::kMailContent, 1, 2) + "?time=5");
  ASSERT_TRUE(body);
  EXPECT_EQ(body->kind, SchemeUrlKind::kMailContent);
  EXPECT_EQ(body->id, 2);
  EXPECT_EQ(ParseSchemeUrl(MakeMailViewerUrl(1, 2, true))->name, "/pages/mailViewer/mailViewer.html");
  EXPECT_EQ(ParseSchemeUrl(MakeSchemeResourceUrl(SchemeUrlKind::kVirtualPart, 0, -3))->id, -3);
}

// Strangers write addresses into their mails, and wait for an answer that takes the files along.
TEST(SchemeUrlTest, AFileIsNamedOnlyByWhoGotItsAddress) {
  const std::string images = shared::GetPath(shared::paths::DIR_IMAGES) + "/heads/";
  // The made address has a further segment between the id and the name. It belongs to exactly
  // these values, so the variants below fail when it is left out or when the id, account or file
  // name is changed around it.
  const std::string part = MakeSchemeResourceUrl(SchemeUrlKind::kMailPart, 7, 12, "a.png"),
                    photo = MakeImageCacheUrl(images + "li.png");
  for (const std::string& url : {part, photo}) EXPECT_TRUE(ParseSchemeUrl(url)) << url;
  // The address is taken by value, so each variant starts from the unaltered one. The old piece
  // must occur in it, as replace throws on npos.
  const auto replace = [](std::string url, std::string_view old, std::string_view with) {
    return url.replace(url.find(old), old.size(), with);
  };
  for (const std::string& url :
       {std::string("quorvane://webui/mailpart/7/12/a.png"), replace(part, "/12/", "/13/"), replace(part, "/7/", "/8/"),
        replace(photo, "li.png", "wang.png"), std::string("quorvane://webui/.images/heads/li.png")}) {
    EXPECT_FALSE(ParseSchemeUrl(url)) << url;
  }
}

TEST(SchemeUrlTest, NothingLeavesItsFolder) {
  // Among the cases are dots and backslashes hidden by percent escapes, an escaped null byte, ids
  // that are absent or no numbers, and one of twenty digits that overflows 64 bits.
  for (const char* url :
       {"https://webui/pages/x", "quorvane://webui", "quorvane://webuix/pages/x", "quorvane://webui/etc/passwd",
        "quorvane://webui/pages/../x", "quorvane://webui/.images/%2e%2E/app.db", "quorvane://webui/.images/a%5C..%5Cb",
        "quorvane://webui/pages/a%00b", "quorvane://webui/mailpart/1/x", "quorvane://webui/mailpart/1/x/y",
        "quorvane://webui/mailpart/1/2/a%2Fb", "quorvane://webui/mailpart/99999999999999999999/2/a", ""}) {
    EXPECT_FALSE(ParseSchemeUrl(url)) << url;
  }
  const std::string images = shared::GetPath(shared::paths::DIR_IMAGES);
  EXPECT_EQ(ParseSchemeUrl(MakeImageCacheUrl(images + "/heads/li wei.png"))->name, "heads/li wei.png");
  // The folder itself is no image, and a sibling whose name merely begins like the folder does not
  // lie in it.
  for (const std::string& path : {std::string(), images, images + "x/a", std::string("/etc/passwd")}) {
    EXPECT_EQ(MakeImageCacheUrl(path), "") << path;
  }
}

TEST(SignInErrorTest, OnlyThoseOfMailSessions) {
  EXPECT_TRUE(shared::IsSignInError(shared::MakeNetError(5, "IMAP", "")));
  EXPECT_FALSE(shared::IsSignInError(shared::MakeNetError(1, "IMAP", "")));
  // The code 5 alone does not decide: the same number in a database error is no sign-in error.
  EXPECT_FALSE(shared::IsSignInError(shared::MakeDatabaseError(5, "storage.sqlite", "busy")));
  EXPECT_FALSE(shared::IsSignInError(nullptr));
}

}  // namespace
}  // namespace qx
