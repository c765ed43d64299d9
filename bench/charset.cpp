// Detecting the charset of 100 MB of mail texts and reading them, against ICU's conversion alone, which is told the
// charset.
// Links: shared icuuc
#include <unicode/ucnv.h>

#include <random>
#include <string>
#include <vector>

#include "bench/support.h"
#include "shared/charset.h"

namespace {

// Makes somewhat over 100 MB of texts in several charsets and turns all of them into UTF-8 in two
// ways. Our function gets the bytes alone and has to find the charset, while ICU gets the name
// that is kept beside them. The sizes of both results are summed and printed, so the two can be
// compared.
struct Text {
  const char* charset;
  std::string bytes;
};

constexpr const char* kSentences[] = {
    "各位同事：下周一上午十点在三楼会议室召开部门例会，请准时参加。", "您好，附件是本周的会议纪要，请查收。谢谢！",
    "Thank you for your order, it will be delivered on Monday. ",     "<p style=\"margin:0;font-size:14px\">",
    "<div class=\"text\"><a href=\"https://www.example.com/\">",      "请在本月底之前完成项目报告，并发送给客户。"};

std::vector<Text> MakeTexts() {
  // As mail is in China: mostly UTF-8, then the national charsets, then the others.
  constexpr const char* kCharsets[] = {"UTF-8", "UTF-8", "UTF-8",   "UTF-8", "UTF-8",
                                       "GBK",   "GBK",   "gb18030", "Big5",  "windows-1252"};
  // A fixed seed, so that each run of the program measures the same texts.
  std::mt19937 random(1);
  const auto pick = [&random](int below) { return std::uniform_int_distribution<int>(0, below - 1)(random); };
  std::vector<Text> texts;
  // Counts the bytes after conversion. The text that passes the limit is still kept.
  for (size_t total = 0; total < 100'000'000;) {
    const char* charset = kCharsets[pick(std::size(kCharsets))];
    const bool western = charset == std::string("windows-1252");
    std::string utf8;
    // The shift gives 1, 2, 4 up to 512, and as zero is included, a text has 2 to 513 sentences.
    // Short texts are as frequent as long ones.
    for (int i = 1 << pick(10); i >= 0; --i) {
      // windows-1252 has no Chinese characters, so its texts get a sentence that it can hold.
      utf8 += western ? "Schöne Grüße, le résumé est prêt. " : kSentences[pick(std::size(kSentences))];
    }
    Text text{charset, utf8};
    if (charset != std::string("UTF-8")) shared::ConvertUtf8ToCharset(utf8, charset, &text.bytes);
    total += text.bytes.size();
    texts.push_back(std::move(text));
  }
  return texts;
}

}  // namespace

int main() {
  const std::vector<Text> texts = MakeTexts();
  size_t ours = 0, other = 0;
  std::string buffer;
  const auto times = bench::Compare(
      7,
      [&] {
        // Reset in each round, so that the printed sum is that of one pass.
        ours = 0;
        for (const Text& text : texts) ours += shared::ConvertCharsetToUtf8(text.bytes).size();
      },
      [&] {
        other = 0;
        for (const Text& text : texts) {
          UErrorCode status = U_ZERO_ERROR;
          // Three bytes for one are enough: the euro sign grows from one byte in windows-1252 to
          // three, a GBK character from two to three.
          buffer.resize(text.bytes.size() * 3);
          other += ucnv_convert("UTF-8", text.charset, buffer.data(), static_cast<int32_t>(buffer.size()),
                                text.bytes.data(), static_cast<int32_t>(text.bytes.size()), &status);
        }
      });
  printf("%zu texts, %.1f MB read by us, %.1f MB by ICU\n", texts.size(), ours / 1e6, other / 1e6);
  bench::Report("charset", 2.5, times, 1e3, "ms");
}
