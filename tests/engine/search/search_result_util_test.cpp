/*
 * Checks how hits in the texts and addresses of a mail become plain and highlighted pieces, which
 * ToText writes as one line with brackets around the highlighted ones.
 */
#include "engine/search/search_result_util.h"

#include <gtest/gtest.h>

namespace qx {
namespace {

std::string ToText(const std::vector<cache::SearchTextPiece>& pieces) {
  std::string text;
  for (const cache::SearchTextPiece& piece : pieces) {
    text += piece.highlighted ? "[" + piece.text + "]" : piece.text;
  }
  return text;
}

TEST(SearchResultTest, MarksWhatMatched) {
  SearchMailHit hit;
  // "port" lies within "report", and the two hits have to become one piece. Upper and lower case
  // match alike.
  hit.Subject = FindKeywordHits("the REPORT and the report", {"report", "port", "the"});
  // Counted with the two leading spaces, position 4 is the "o". The length 99 is cut at the end of
  // the text, which leaves "ort", and the hits at 50 and -3 lie outside and are dropped.
  hit.Content = {.text = "  short", .hits = {{.pos = 4, .len = 99}, {.pos = 50, .len = 2}, {.pos = -3, .len = 1}}};
  // The hit begins at position 20 and the text shown at 12, eight characters before it, with
  // "name".
  hit.Attachments = {FindKeywordHits("a long file name of 2026.pdf", {"2026"})};
  cache::SearchResultEntity result;
  FillTextRuns(hit, &result);
  EXPECT_EQ(ToText(result.subject), "[the] [REPORT] and [the] [report]");
  EXPECT_EQ(ToText(result.content), "sh[ort]");
  EXPECT_EQ(ToText(result.attachment), "...name of [2026].pdf");
}

TEST(SearchResultTest, ShowsWhoMatched) {
  const auto show = [](const std::string& name, const std::string& address) {
    SearchMailHit hit;
    hit.Tos = {{name, address, FindKeywordHits(name, {"ann"}), FindKeywordHits(address, {"ann"})}};
    cache::SearchResultEntity result;
    FillAddressRuns(hit, &result);
    EXPECT_EQ(result.matched_field, 1);
    return ToText(result.person);
  };
  EXPECT_EQ(show("Ann Lee", "lee@x"), "[Ann] Lee <lee@x>");
  EXPECT_EQ(show("Mum", "ann@x"), "Mum <[ann]@x>");
  // A name that only repeats the part before the @ is left out, as an empty one is.
  EXPECT_EQ(show("ann", "ann@x"), "[ann]@x");
  EXPECT_EQ(show("", "ann@x"), "[ann]@x");
  cache::SearchResultEntity nobody;
  FillAddressRuns({}, &nobody);
  EXPECT_TRUE(nobody.person.empty());
}

}  // namespace
}  // namespace qx
