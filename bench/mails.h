/*
 * Builds whole mail messages, header and body, from a running number. The last digit of the number
 * selects the form, and Make joins the header with a plain text, an alternative of text and HTML,
 * or a mixed container that holds this alternative and an attachment. The filler comes from one
 * generator with a fixed seed, so a message also depends on what the same object made before.
 */
#pragma once

#include <array>
#include <random>
#include <string>
#include <vector>

#include "platform/crypto/crypto.h"

namespace bench {

// Messages like those of a busy inbox, 20 KB on average: short notes, newsletters in two forms, attachments.
class MailMaker {
 public:
  std::string Make(int number) {
    const std::string id = std::to_string(number);
    const std::string header = MakeHeader(id);
    // Of ten numbers in a row, digits 0 and 1 give a plain note, 2 to 5 the smaller alternative, 6
    // the larger one, and 7 to 9 the larger one with an attachment. So 26 ends at the second
    // return with 8,000 characters of HTML text.
    if (number % 10 < 2) return header + "Content-Type: text/plain; charset=utf-8\r\n\r\n" + MakeText(3000);
    const std::string alternative = MakeAlternative(id, number % 10 < 6 ? 4000 : 8000);
    if (number % 10 < 7) return header + alternative;
    constexpr std::array<int, 3> kSizes = {10'000, 30'000, 50'000};
    // The prefix keeps the outer boundary apart from the one nested in it: for id 17, "--mixed-17"
    // opens a part and only "--mixed-17--" ends the message.
    return header + "Content-Type: multipart/mixed; boundary=\"mixed-" + id + "\"\r\n\r\n--mixed-" + id + "\r\n" +
           alternative + "\r\n--mixed-" + id +
           "\r\nContent-Type: application/pdf; name=\"report.pdf\"\r\nContent-Disposition: attachment; "
           "filename=\"report.pdf\"\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           MakeBase64(MakeBytes(kSizes[random_() % 3])) + "\r\n--mixed-" + id + "--\r\n";
  }

 private:
  std::string MakeHeader(const std::string& id) {
    std::string header;
    for (int hop = 0; hop < 3; ++hop) {
      header += "Received: from mx" + id + ".example.com (mx" + id +
                ".example.com [10.0.0.1])\r\n\tby mail.example.com with ESMTPS id 4XkQ" + id +
                "\r\n\tfor <user@example.com>; Tue, 1 Jul 2025 09:05:00 +0800 (CST)\r\n";
    }
    // 45 bytes encode to 60 characters without padding, so the two pieces can be read as one
    // value. Lines that begin with a tab continue the field above.
    return header + "DKIM-Signature: v=1; a=rsa-sha256; d=example.com; s=key;\r\n\tb=" +
           platform::crypto::Base64Encode(MakeBytes(45)) + "\r\n\t " + platform::crypto::Base64Encode(MakeBytes(45)) +
           "\r\nFrom: =?UTF-8?B?5byg5LiJ?= <sender" + id + "@example.com>\r\n" +
           "To: User <user@example.com>, \"Other, One\" <other@example.com>\r\n"
           "Subject: =?UTF-8?B?5Lya6K6u57qq6KaB77yM6K+35p+l5pS2?= " +
           id + "\r\nDate: Tue, 1 Jul 2025 09:05:00 +0800\r\nMessage-ID: <" + id +
           "@example.com>\r\nMIME-Version: 1.0\r\n";
  }

  std::string MakeAlternative(const std::string& id, size_t size) {
    // In UTF-8 the sentence takes 27 bytes, so the loop stops after 67 of them, at 1,809 bytes.
    std::string chinese;
    while (chinese.size() < 1800) chinese += "会议纪要，请查收。";
    return "Content-Type: multipart/alternative; boundary=\"alternative-" + id + "\"\r\n\r\n--alternative-" + id +
           "\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           MakeBase64(chinese) + "\r\n--alternative-" + id +
           "\r\nContent-Type: text/html; charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n" +
           "<html><body><p style=3D\"margin:0\">" + MakeText(size) + "=\r\n</p></body></html>\r\n--alternative-" + id +
           "--\r\n";
  }

  std::string MakeText(size_t size) {
    std::string text;
    // Words have 2 to 9 letters. A line breaks once it has passed 65 characters, so it holds at
    // most 74, which suits the 76 that quoted-printable allows. The text ends up to ten bytes
    // beyond `size`, as the last word is not cut.
    for (size_t line = 0; text.size() < size;) {
      const size_t word = 2 + random_() % 8;
      for (size_t i = 0; i < word; ++i) text += static_cast<char>('a' + random_() % 26);
      line += word + 1;
      text += line > 65 ? "\r\n" : " ";
      if (line > 65) line = 0;
    }
    return text;
  }

  std::string MakeBytes(size_t size) {
    std::string bytes(size, '\0');
    for (char& c : bytes) c = static_cast<char>(random_());
    return bytes;
  }

  static std::string MakeBase64(const std::string& bytes) {
    const std::string encoded = platform::crypto::Base64Encode(bytes);
    std::string lines;
    // Every line gets its line end, the last and shorter one too; empty input gives no line.
    for (size_t at = 0; at < encoded.size(); at += 76) lines += encoded.substr(at, 76) + "\r\n";
    return lines;
  }

  std::mt19937 random_{1};
};

}  // namespace bench
