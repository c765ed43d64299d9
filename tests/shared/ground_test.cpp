/*
 * Exercises the basic helpers on real files: encryption, paths, ini and profile files, file names,
 * opening of documents, buffered writing, compression, versions and error texts. Tests that need
 * the data folder point XDG_DATA_HOME at a temporary one first. The environment, the encryptor
 * settings, the path provider and the version getter belong to the whole process, so what one test
 * sets stays for the next unless it is set again.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <regex>

#include "platform/base/command_line.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/buffered_file_writer.h"
#include "shared/error.h"
#include "shared/file_util.h"
#include "shared/ini_file.h"
#include "shared/paths.h"
#include "shared/profile.h"
#include "shared/security.h"
#include "shared/version.h"
#include "shared/win.h"
#include "shared/zlib.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

// Works with the encryptor settings that are in force when it begins, and leaves empty ones
// behind.
TEST(SecurityTest, WhatWasSealedOpensWithItsOwnKey) {
  const test::TemporaryFolder home;  // a computer without an id keeps its secret there
  setenv("XDG_DATA_HOME", home.path().c_str(), 1);
  // The length is given because the text has a NUL inside, where a plain literal would end.
  const std::string plain("p\0ss\xFF", 5);
  for (size_t size : {0, 1, 15, 16, 1000}) {
    const std::string text(size, 'x');
    EXPECT_EQ(DecryptWithFixedKey(EncryptWithFixedKey(text)), text);
    // Padding adds 1 to 16 bytes, so a multiple of 16 grows by a whole block: 15 bytes become 16,
    // 16 become 32 and 1000 become 1008.
    EXPECT_EQ(EncryptWithMachineKey(text).size(), size / 16 * 16 + 16);
  }
  EXPECT_EQ(DecryptWithMachineKey(EncryptWithMachineKey(plain)), plain);
  EXPECT_NE(DecryptWithFixedKey(EncryptWithMachineKey(plain)), plain);
  // 15 bytes are no whole block, so there is nothing to decrypt and the result is empty.
  EXPECT_EQ(DecryptWithFixedKey("fifteen bytes.."), "");
  // Made with openssl: data that is stored already must open.
  EXPECT_EQ(DecryptWithFixedKey(std::string("\xe1\xee\x4e\xbb\xe0\x18\x81\xe6\x3c\x35\x26\x8f\x38\xd8\xa2\xc4", 16)),
            "abc");
  SetEncryptorSettings({});
  EXPECT_EQ(EncryptWithFixedKey(plain), "");  // never sealed with an empty key
}

TEST(SecurityTest, AComputerWithoutAnIdHasASecretOfItsOwn) {
  test::TemporaryFolder home;
  setenv("XDG_DATA_HOME", home.path().c_str(), 1);
  // The last field is the computer's id. Left empty, it makes the machine key depend on a secret
  // kept in a file.
  const EncryptorSettings without_id{"salt", "password", "0123456789ABCDEF", ""};
  SetEncryptorSettings(without_id);
  const std::string old = EncryptWithFixedKey("old"), sealed = EncryptWithMachineKey("new");
  EXPECT_NE(DecryptWithFixedKey(sealed), "new");
  // Setting the same values again must find the stored secret and not make a new one, or all that
  // was sealed before would be lost.
  SetEncryptorSettings(without_id);  // the next start
  EXPECT_EQ(DecryptWithMachineKey(sealed), "new");
  // Text sealed with the fixed key opens here as well, so data from before the machine key stays
  // readable. The reverse does not hold, as the check above shows.
  EXPECT_EQ(DecryptWithMachineKey(old), "old");
  const std::string file = home / "Brellin/Quorvane/secret";
  // Only the owner may read the secret.
  EXPECT_EQ(platform::GetFileInfo(file)->mode & 0777, 0600);
  SetEncryptorSettings({"salt", "password", "0123456789ABCDEF", "S-1-5-now-it-has-one"});
  // Once the computer has an id, data sealed with the secret must still open, so the file keeps
  // its use.
  EXPECT_EQ(DecryptWithMachineKey(sealed), "new");
  // With the file gone the sealed text no longer opens, which shows that its key came from there.
  platform::DeletePath(file, false);
  SetEncryptorSettings(without_id);
  EXPECT_NE(DecryptWithMachineKey(sealed), "new");
}

TEST(PathsTest, TheDataFolderMayLieElsewhere) {
  test::TemporaryFolder home;
  setenv("XDG_DATA_HOME", home.path().c_str(), 1);
  const std::string root = home / "Brellin/Quorvane";
  EXPECT_EQ(GetPath(paths::FILE_APP_DB), root + "/data/app.db");
  EXPECT_EQ(GetPath(paths::DIR_WEB_USER_DATA), root + "/web/userdata");
  RegisterPathProvider("/elsewhere");
  // The provider's folder replaces the data folder itself, so no "data" part comes between. The
  // logs stay under the root.
  EXPECT_EQ(GetPath(paths::FILE_APP_DB), "/elsewhere/app.db");
  EXPECT_EQ(GetPath(paths::FILE_APP_LOG), root + "/logs/app.log");
  EXPECT_EQ(GetLogFilePath(platform::CommandLine::Parse("x --log-file=/tmp/y")), "/tmp/y");
  // The provider outlives this test, so the override is ended here for the tests that follow.
  RegisterPathProvider("");
}

TEST(ProfileTest, AFolderThatHasLostItsDiskIsMissingButANewOneIsNot) {
  test::TemporaryFolder home;
  setenv("XDG_DATA_HOME", home.path().c_str(), 1);
  const std::string profile = GetPath(paths::FILE_PROFILE_INI), disk = home / "disk";
  ASSERT_TRUE(platform::CreateFolder(platform::FolderOf(profile)) && platform::CreateFolder(disk));
  test::WriteText(profile, "DataPath=" + disk);
  // The folder is empty and has no disk of its own mounted on it, so it counts as new and not as
  // lost.
  RememberDataDisk();
  EXPECT_EQ(ReadDataPathFromProfile(), disk);
  EXPECT_EQ(FindMissingDataPath(), "");
  test::WriteText(profile, "DataPath=/proc");  // a disk is mounted there
  RememberDataDisk();
  EXPECT_EQ(ReadDataPathFromProfile(), "/proc");
  // Puts the plain folder where the notes say /proc. The profile then claims that a disk was
  // mounted there, while none is, just as if the disk had been unplugged.
  std::string remembered = test::ReadText(profile);
  while (remembered.contains("/proc")) remembered.replace(remembered.find("/proc"), 5, disk);
  test::WriteText(profile, remembered);
  EXPECT_EQ(ReadDataPathFromProfile(), "");
  EXPECT_EQ(FindMissingDataPath(), disk);
  // A folder that holds the database is accepted even without the remembered disk.
  test::WriteText(disk + "/app.db", "");
  EXPECT_EQ(ReadDataPathFromProfile(), disk);
}

TEST(IniFileTest, KeysOfAllSectionsAndWhatASaveKeeps) {
  test::TemporaryFolder folder;
  const std::string path = folder / "profile.ini";
  // The text mixes all three kinds of line end and stops without one. The key " #d" starts with a
  // blank, so its line is no comment.
  test::WriteText(path, "# DataPath=no\r[a]\nDataPath=/x=y \r\n;c\n #d=1\nno value\nspaced = 1\n[b]\nDataPath=/z");
  IniFile file;
  ASSERT_TRUE(file.Load(path));
  // Sections are not told apart, so the later DataPath wins over the one in [a].
  EXPECT_EQ(file.GetValue("DataPath"), "/z");
  EXPECT_EQ(file.GetValue("spaced"), "");
  // Blanks around the equals sign belong to the key and to the value.
  EXPECT_EQ(file.GetValue("spaced "), " 1");
  const std::string before = test::ReadText(path);
  // Without a change a save leaves the file as it is, byte for byte.
  EXPECT_TRUE(file.Save());
  EXPECT_EQ(test::ReadText(path), before);
  file.SetValue("A", "1");
  EXPECT_TRUE(file.Save());
  // After a change the file is written anew from the keys: sorted by bytes, with CRLF, and without
  // comments, sections and lines that have no value.
  EXPECT_EQ(test::ReadText(path), " #d=1\r\nA=1\r\nDataPath=/z\r\nspaced = 1\r\n");
  EXPECT_FALSE(IniFile().Load(folder / "missing"));
}

TEST(FileUtilTest, NamesFromOutsideAreSafe) {
  // Separators and NUL become dashes, and a name with a leading dot gets an underscore in front,
  // so it is not hidden. U+202E turns the reading direction and would show fdp.exe as exe.pdf, so
  // it is dropped. A byte that is not UTF-8 becomes U+FFFD.
  const std::pair<std::string, std::string> cases[] = {{"a:b?c", "a-b-c"},
                                                       {"../../etc/passwd", "_..-..-etc-passwd"},
                                                       {".profile", "_.profile"},
                                                       {"..", "-"},
                                                       {".", "-"},
                                                       {"", "-"},
                                                       {"报告.pdf", "报告.pdf"},
                                                       {"\u202Efdp.exe", "fdp.exe"},
                                                       {std::string("a\0b", 3), "a-b"},
                                                       {"a\xFF", "a\uFFFD"}};
  for (const auto& [name, safe] : cases) EXPECT_EQ(SanitizeFileName(name), safe);
  std::string long_name;
  // 200 characters of 3 bytes make 600, far over the 255 that a file name may have. The cut must
  // fall between characters and spare the extension.
  for (int i = 0; i < 100; ++i) long_name += "名字";
  const std::string cut = SanitizeFileName(long_name + ".docx");
  EXPECT_LE(cut.size(), 255u);
  EXPECT_TRUE(cut.ends_with("字.docx") || cut.ends_with("名.docx")) << cut;
}

TEST(FileUtilTest, TellsWhatWouldRun) {
  // Case does not count, nor do dots and blanks at the end, which Windows drops from a name.
  const std::pair<const char*, bool> cases[] = {{"a.EXE", true},     {"a.JS", true},    {"a.bat", true},
                                                {"a.desktop", true}, {"a.exe. ", true}, {"a.pdf", false}};
  for (const auto& [name, dangerous] : cases) EXPECT_EQ(HasDangerousName(name), dangerous) << name;
}

TEST(ShellOpenFileTest, OpensDocumentsAndShowsTheFolderOfWhatWouldRun) {
  test::TemporaryFolder folder;
  const std::string opened = folder / "opened";
  test::WriteText(folder / "xdg-open",
                  "#!/bin/sh\nprintf %s \"$1\" > " + opened + ".new\nmv " + opened + ".new " + opened);
  chmod((folder / "xdg-open").c_str(), 0755);
  setenv("PATH", (folder.path() + ":/usr/bin:/bin").c_str(), 1);
  // Without a session bus no desktop service can take the request, so it has to reach the script.
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  struct Case {
    std::string name, content;
    mode_t mode;
    // The execute bit alone does not stop a document, since some disks set it on every file.
    // Content that starts with #!, a script's extension, or the bit on a file without an extension
    // does.
    bool opens;
  } cases[] = {{"on a foreign disk.pdf", "%PDF-1.4", 0777, true},
               {"script.txt", "#!/bin/sh\n", 0600, false},
               {"script.pl", "1;", 0600, false},
               {"tool", "x", 0700, false}};
  for (const auto& [name, content, mode, opens] : cases) {
    const std::string path = folder / name;
    test::WriteText(path, content);
    chmod(path.c_str(), mode);
    EXPECT_TRUE(win::ShellOpenFile(path)) << name;
    // The opener runs on its own, so this waits up to 1000 times 5 ms, that is 5 seconds.
    for (int i = 0; i < 1000 && !platform::PathExists(opened); ++i) usleep(5000);
    EXPECT_EQ(test::ReadText(opened), opens ? path : folder.path()) << name;
    platform::DeletePath(opened, false);
  }
  EXPECT_FALSE(win::ShellOpenFile(folder / "missing.pdf"));
}

TEST(FileUtilTest, FindsAFreeNameAndTheMarkOfAText) {
  test::TemporaryFolder folder;
  for (const char* name : {"a.txt", "a (1).txt", "b"}) test::WriteText(folder / name, "x");
  EXPECT_EQ(MakeUniqueFilePath(folder / "a.txt"), folder / "a (2).txt");
  EXPECT_EQ(MakeUniqueFilePath(folder / "b"), folder / "b (1)");
  EXPECT_EQ(MakeUniqueFilePath(folder / "c"), folder / "c");
  std::string letters;
  // 83 characters of 3 bytes and the 6 bytes of "ab.txt" make exactly 255.
  for (int i = 0; i < 83; ++i) letters += "长";
  const std::string longest = letters + "ab.txt";
  ASSERT_EQ(longest.size(), 255u);
  test::WriteText(folder / longest, "first");
  const std::string second = MakeUniqueFilePath(folder / longest);
  // " (1)" and ".txt" take 8 of the 255 bytes and leave 247. 83 characters would need 249, so 82
  // stay and the name has 254 bytes.
  EXPECT_EQ(second, folder / letters.substr(0, 82 * 3) + " (1).txt");
  test::WriteText(second, "second");
  EXPECT_EQ(test::ReadText(second), "second");
}

TEST(BufferedFileWriterTest, CollectsAndReportsWhatWasNotWritten) {
  test::TemporaryFolder folder;
  BufferedFileWriter writer(16);
  ASSERT_TRUE(writer.Initialize(folder / "new/file"));
  std::string all;
  for (const char* piece : {"0123456789", "abcde", "x", "a piece that is longer than the buffer", "end"}) {
    EXPECT_TRUE(writer.Write(piece));
    all += piece;
    // After 10 and 5 bytes the buffer of 16 is not yet full, so the file must still be empty.
    if (all.size() == 15) {
      EXPECT_EQ(test::ReadText(folder / "new/file"), "");
    }
  }
  EXPECT_TRUE(writer.Close());
  EXPECT_EQ(test::ReadText(folder / "new/file"), all);

  BufferedFileWriter full(4);
  // On Linux every write to /dev/full fails for lack of space. Close must report the loss again,
  // for callers that check nothing else.
  ASSERT_TRUE(full.Initialize("/dev/full"));
  EXPECT_FALSE(full.Write("does not fit anywhere"));
  EXPECT_FALSE(full.Close());

  BufferedFileWriter nowhere(16);
  // A file stands where the folder would have to be. Writing after the failure must do no harm,
  // and Close must still tell of it.
  EXPECT_FALSE(nowhere.Initialize(folder / "new/file/below"));
  nowhere.Write("lost");
  EXPECT_FALSE(nowhere.Close());
}

TEST(ZlibTest, UnpacksWhatItPackedWithinALimit) {
  std::string random, packed, again;
  // Random bytes hardly shrink, so the packed form may be larger than the text.
  for (int i = 0; i < 100000; ++i) random += static_cast<char>(rand());
  for (const std::string& text : {std::string(1 << 20, 'x'), random, std::string("a")}) {
    ASSERT_TRUE(zlib::CompressString(text, &packed));
    ASSERT_TRUE(zlib::UncompressString(packed, &again));
    EXPECT_EQ(again, text);
    EXPECT_TRUE(zlib::UncompressString(packed, &again, text.size()));
    // The limit is inclusive. For "a" it is 0 here, which must mean no bytes at all and not "no
    // limit".
    EXPECT_FALSE(zlib::UncompressString(packed, &again, text.size() - 1));
    // One byte short, the stream has no proper end. The output is emptied so that nobody uses half
    // a text.
    EXPECT_FALSE(zlib::UncompressString(packed.substr(0, packed.size() - 1), &again));
    EXPECT_EQ(again, "");
  }
  EXPECT_FALSE(zlib::CompressString("", &packed));
  EXPECT_FALSE(zlib::UncompressString("no stream", &again));

  test::TemporaryFolder folder;
  test::WriteText(folder / "log", random);
  ASSERT_TRUE(zlib::GzipFile(folder / "log", folder / "log.gz"));
  // gunzip and cmp judge the file, so it is tested against another reader than our own.
  EXPECT_EQ(system(("gunzip " + (folder / "log.gz") + " -c | cmp - " + (folder / "log")).c_str()), 0);
}

TEST(VersionTest, NumbersAndUserAgent) {
  const std::pair<std::string, uint64_t> cases[] = {{"5.6.7.8", 50060070008},
                                                    {"1.2.3.9999", 10020039999},
                                                    {"5.6.7", 9999999999999},
                                                    {"0.1.2.3", 9999999999999},
                                                    {"1.1000.0.0", 9999999999999}};
  for (const auto& [text, number] : cases) {
    SetAppVersionGetter([&] { return text; });
    EXPECT_EQ(GetAppVersionNumber(), number) << text;
  }
  // Also replaces the getter that refers to the loop's text, which is gone by now.
  SetAppVersionGetter([] { return "5.6.7.8"; });
  EXPECT_EQ(GetAppShortVersion(), "5.6.7");
  EXPECT_TRUE(std::regex_match(MakeClientId(), std::regex("[0-9A-F]{32}")));
  EXPECT_TRUE(std::regex_match(CurrentModuleVersionGetter(), std::regex(R"(\d+\.\d+\.\d+\.\d+)")));
}

TEST(ErrorTest, Texts) {
  EXPECT_EQ(ToText(ErrorPtr()), "{Error: null}");
  EXPECT_EQ(ToText(MakeNetError(7, "x", "")), "{Category: Net, Code: 7, Domain: x, Description: }");
  // Only the last part of the path is printed.
  EXPECT_EQ(FormatLocation("src/a/b.cpp", "Do", 3), "Do@b.cpp:3");
}

}  // namespace
}  // namespace shared
