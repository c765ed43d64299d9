/*
 * Tests how the program deals with a Linux desktop: opening addresses and files, desktop entries,
 * autostart, default programs, sounds and facts about the system. The fixture moves the home, the
 * XDG folders and PATH into a temporary folder, where tests put shell scripts in place of real
 * programs. The scripts append their names and arguments to one file, from which the tests read
 * what was started. The environment belongs to the whole process, so these tests cannot run side
 * by side in it. The last two tests ask the real system.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include "platform/base/worker_pool.h"
#include "platform/system/autostart.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/disk_activity.h"
#include "platform/system/mail_reader.h"
#include "platform/system/shell.h"
#include "platform/system/sound.h"
#include "platform/system/system_info.h"
#include "tests/platform/system/bus_service.h"

namespace platform {
namespace {

// A home of its own, and in front of PATH programs that write down what they get.
class DesktopTest : public testing::Test {
 protected:
  void SetUp() override {
    for (const char* folder : {"config", "data/applications", "share/applications", "bin"}) {
      std::filesystem::create_directories(home_ / folder);
    }
    setenv("HOME", home_.path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", (home_ / "config").c_str(), 1);
    setenv("XDG_CONFIG_DIRS", (home_ / "etc").c_str(), 1);
    setenv("XDG_DATA_HOME", (home_ / "data").c_str(), 1);
    // The real /usr/share stays at the end, so the system's own MIME data can still be found.
    setenv("XDG_DATA_DIRS", (home_.path() + "/share:/usr/share").c_str(), 1);
    // Nobody listens there, so no test reaches the file manager of a real session.
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    setenv("LANG", "C.UTF-8", 1);
    // Nothing but this folder: a program exists for a test only after AddProgram.
    setenv("PATH", (home_ / "bin").c_str(), 1);
    unsetenv("XDG_CURRENT_DESKTOP");
  }

  void AddProgram(const std::string& name) {
    test::WriteText(home_ / "bin/" + name, "#!/bin/sh\nprintf '%s|' " + name + " \"$@\" >> " + home_ / "calls" + "\n");
    chmod((home_ / "bin/" + name).c_str(), 0755);
  }
  // What the programs got since the last call.
  std::string TakeCalls(const std::string& last) {
    // The program may still be running when the caller is back, so this waits up to five seconds
    // for the end of the last expected argument. After that it gives what is there, and the
    // comparison shows the difference.
    for (int i = 0; i < 1000 && !test::ReadText(home_ / "calls").ends_with(last + "|"); ++i) usleep(5000);
    const std::string calls = test::ReadText(home_ / "calls");
    // Removed so that the next call begins with an empty record.
    std::filesystem::remove(home_ / "calls");
    return calls;
  }

  test::TemporaryFolder home_;
};

TEST_F(DesktopTest, OpensOnlyWhatCannotRun) {
  EXPECT_FALSE(OpenUrl("https://example.com"));  // nothing here opens it
  AddProgram("xdg-open");
  // Other schemes, an option, nothing, schemes without an address, and a bare path.
  for (const char* url :
       {"file:///etc/passwd", "javascript:1", "--help", "", "https", "http:", "smb://a/b", "/bin/true"}) {
    EXPECT_FALSE(OpenUrl(url)) << url;
  }
  // The scheme may be in capitals. The rest has to arrive as one unchanged argument, which shows
  // that no shell has read it.
  EXPECT_TRUE(OpenUrl("HTTPS://example.com/?a=$(id)&b='1 2'"));
  EXPECT_EQ(TakeCalls("2'"), "xdg-open|HTTPS://example.com/?a=$(id)&b='1 2'|");
  EXPECT_TRUE(OpenUrl("ftp://example.com/a.zip"));
  EXPECT_EQ(TakeCalls("a.zip"), "xdg-open|ftp://example.com/a.zip|");

  // Name, content and mode each can rule a file out. The execute bit alone does not decide: the
  // PDF with 0777 opens, the text with 0700 does not. A harmless name does not help either when
  // the content begins like a program, as in photo.png.
  struct Case {
    const char *name, *content;
    mode_t mode;
    bool opens;
  } cases[] = {
      {"letter.pdf", "%PDF-1.4", 0600, true},
      {"foreign disk.pdf", "%PDF-1.4", 0777, true},
      {"notes", "text", 0600, true},
      {"notes.txt", "text", 0700, false},
      {"script.txt", "#!/bin/sh\n", 0600, false},
      {"script.sh", "true", 0600, false},
      {"picture.jpg",
       "\x7F"
       "ELF",
       0600, false},
      {"setup.exe", "", 0600, false},
      {"photo.png", "MZ\x90", 0600, false},
      {"start.desktop", "[Desktop Entry]", 0600, false},
      {"tool.jar", "PK", 0600, false},
  };
  for (const Case& test : cases) {
    const std::string path = home_ / test.name;
    test::WriteText(path, test.content);
    chmod(path.c_str(), test.mode);
    EXPECT_EQ(OpenDocument(path), test.opens) << test.name;
    if (test.opens) {
      EXPECT_EQ(TakeCalls(path), "xdg-open|" + path + "|");
    }
  }
  EXPECT_FALSE(OpenDocument(home_ / "missing.pdf"));
  EXPECT_FALSE(OpenDocument("letter.pdf"));
}

// As xdg-open does on desktops that it does not know, when no program is there for an address or the type of a file.
TEST_F(DesktopTest, ATextBrowserWithoutATerminalOpensNothing) {
  AddProgram("w3m");
  // Splits the list at its colons and tries the browsers in turn; the first that succeeds ends it
  // with 0, and if none does it ends with 3.
  test::WriteText(home_ / "bin/xdg-open",
                  "#!/bin/sh\nIFS=:\nfor browser in ${BROWSER:-x-www-browser:w3m}; do $browser \"$1\" && exit 0; done\n"
                  "exit 3\n");
  chmod((home_ / "bin/xdg-open").c_str(), 0755);
  const std::string letter = home_ / "letter.pdf", link = "https://example.com";
  test::WriteText(letter, "%PDF-1.4");
  unsetenv("BROWSER");
  // The script alone would report success here, since w3m is there and returns 0. Nobody would see
  // its output without a terminal, so the result has to be false.
  EXPECT_FALSE(OpenDocument(letter));
  EXPECT_FALSE(OpenUrl(link));
  AddProgram("x-www-browser");
  EXPECT_TRUE(OpenDocument(letter));
  EXPECT_TRUE(OpenUrl(link));
  AddProgram("chosen");
  setenv("BROWSER", "chosen", 1);
  EXPECT_TRUE(OpenDocument(letter));
  // All three successful calls in their order. w3m is not among them, so it was not even started
  // for the two that failed.
  EXPECT_EQ(TakeCalls(letter), "x-www-browser|" + letter + "|x-www-browser|" + link + "|chosen|" + letter + "|");
}

TEST_F(DesktopTest, ShowsFilesInTheFileManagerOrTheirFolder) {
  AddProgram("xdg-open");
  test::WriteText(home_ / "a b%.txt", "");
  // Without a bus no file manager answers, and the folder is opened through xdg-open instead.
  EXPECT_TRUE(ShowInFolder({home_ / "a b%.txt"}));
  EXPECT_EQ(TakeCalls(home_.path()), "xdg-open|" + home_.path() + "|");
  EXPECT_FALSE(ShowInFolder({"/nowhere/file"}));
  EXPECT_FALSE(ShowInFolder({}));

  // The bus daemon is a real program and has to be found again.
  setenv("PATH", "/usr/bin:/bin", 1);
  test::OwnBus own_bus;
  std::atomic<bool> shown = false;
  // Written by the service's thread before it sets shown, and read here after that. Both variables
  // are declared before the service, so they outlive its thread.
  std::string urls;
  test::BusService files("org.freedesktop.FileManager1", [&](sd_bus_message* call) {
    const char* url = nullptr;
    sd_bus_message_enter_container(call, 'a', "s");
    while (sd_bus_message_read(call, "s", &url) > 0) urls += std::string(url) + " ";
    shown = true;
    return sd_bus_reply_method_return(call, "");
  });
  EXPECT_TRUE(ShowInFolder({home_ / "a b%.txt", home_ / "c"}));
  for (int i = 0; i < 1000 && !shown; ++i) usleep(5000);
  // The names are escaped for the address: the space becomes %20 and the percent sign %25.
  EXPECT_EQ(urls, "file://" + home_.path() + "/a%20b%25.txt file://" + home_.path() + "/c ");
  EXPECT_TRUE(WorkerPool::Stop(5000));
}

TEST_F(DesktopTest, KnowsTypes) {
  EXPECT_EQ(GetMimeType(".html"), "text/html");
  EXPECT_EQ(GetMimeType(".HTML"), "text/html");
  EXPECT_EQ(GetMimeType(".eml"), "message/rfc822");
  // An unknown extension still gets a general type, whereas an unknown type or name gives an empty
  // string.
  EXPECT_EQ(GetMimeType(".no-such-type"), "application/octet-stream");
  EXPECT_EQ(GetMimeType(""), "application/octet-stream");
  EXPECT_EQ(GetExtension("image/jpeg"), ".jpg");
  EXPECT_EQ(GetExtension("no/such-type"), "");
  EXPECT_EQ(GetTypeName(".pdf"), "PDF document");
  EXPECT_EQ(GetTypeName(".no-such-type"), "");
}

TEST_F(DesktopTest, EntriesComeBackAsWritten) {
  const std::string path = home_ / "entry.desktop";
  // Values that need escaping: a space at the start, a backslash with an n beside a real line
  // break, semicolons inside a list item, quotes, percent signs and an empty argument.
  const DesktopEntry written{.name = " Brief; \\n\n",
                             .comment = "50 % \"more\"",
                             .icon = "/a/b c.png",
                             .command = {"/opt/a b/pro$gram", "--x=\"1\\2\"", "50%", "%%u", "", "%u", "`id`"},
                             .mime_types = {"x-scheme-handler/mailto", "a/b;c"},
                             .no_display = true};
  ASSERT_TRUE(WriteDesktopEntry(path, written, true));
  // Escaped twice: quoting makes \$ of the dollar sign, and the rule for strings in such files
  // then doubles the backslash. The raw literal shows it as it is in the file.
  EXPECT_NE(test::ReadText(path).find(R"(Exec="/opt/a b/pro\\$gram")"), std::string::npos) << test::ReadText(path);
  const std::optional<DesktopEntry> read = ReadDesktopEntry(path);
  ASSERT_TRUE(read);
  EXPECT_EQ(read->name, written.name);
  EXPECT_EQ(read->comment, written.comment);
  EXPECT_EQ(read->icon, written.icon);
  EXPECT_EQ(read->command, written.command);
  EXPECT_EQ(read->mime_types, written.mime_types);
  EXPECT_TRUE(read->no_display && !read->hidden);
  EXPECT_FALSE(ReadDesktopEntry(home_ / "none.desktop"));
}

TEST_F(DesktopTest, AutostartIsAnEntryThatMayBeHidden) {
  EXPECT_FALSE(HasAutostart("Quorvane"));
  ASSERT_TRUE(SetAutostart("Quorvane", "Mail", {"/opt/quorvane", "--auto-run"}));
  EXPECT_TRUE(HasAutostart("Quorvane"));
  const std::string path = home_ / "config/autostart/Quorvane.desktop";
  // The entry stays where it is but no longer counts.
  test::WriteText(path, test::ReadText(path) + "Hidden=true\n");  // as the desktop's settings do it
  EXPECT_FALSE(HasAutostart("Quorvane"));
  EXPECT_TRUE(RemoveAutostart("Quorvane"));
  EXPECT_FALSE(std::filesystem::exists(path));
  // Removing what is not there is a success too.
  EXPECT_TRUE(RemoveAutostart("Quorvane"));
}

TEST_F(DesktopTest, DefaultAppsFollowTheListsInTheirOrder) {
  const char kMailto[] = "x-scheme-handler/mailto";
  const std::string list = home_ / "config/mimeapps.list", shared = home_ / "share/applications/";
  for (const char* name : {"a.desktop", "b.desktop", "c.desktop"}) test::WriteText(shared + name, "[Desktop Entry]\n");
  EXPECT_EQ(GetDefaultApp("no/such-type"), "");
  // With no list yet, the first program in the cache is taken.
  test::WriteText(shared + "mimeinfo.cache", "[MIME Cache]\nx-scheme-handler/mailto=a.desktop;c.desktop;\n");
  EXPECT_EQ(GetDefaultApp(kMailto), shared + "a.desktop");
  // The user's list removes a.desktop for this type, so the next in the cache, c.desktop, follows.
  const std::string kept = "# mine\n[Removed Associations]\nx-scheme-handler/mailto=a.desktop\n\n";
  test::WriteText(list, kept);
  EXPECT_EQ(GetDefaultApp(kMailto), shared + "c.desktop");
  // A default goes before the cache, though only if its entry exists: gone.desktop is passed over
  // and b.desktop taken.
  test::WriteText(shared + "mimeapps.list", "[Default Applications]\nx-scheme-handler/mailto=gone.desktop;b.desktop\n");
  EXPECT_EQ(GetDefaultApp(kMailto), shared + "b.desktop");

  EXPECT_FALSE(SetDefaultApp(kMailto, "gone.desktop"));
  test::WriteText(home_ / "data/applications/quorvane.desktop", "[Desktop Entry]\n");
  EXPECT_TRUE(SetDefaultApp(kMailto, "quorvane.desktop"));
  // Chosen twice for one type: the later choice goes to the front and the earlier one stays behind
  // it, which gives b.desktop;c.desktop.
  EXPECT_TRUE(SetDefaultApp("text/html", "c.desktop"));
  EXPECT_TRUE(SetDefaultApp("text/html", "b.desktop"));
  EXPECT_EQ(GetDefaultApp(kMailto), home_ / "data/applications/quorvane.desktop");
  // The comment and the other group have to survive the change as they were.
  EXPECT_EQ(test::ReadText(list), kept +
                                      "[Default Applications]\nx-scheme-handler/mailto=quorvane.desktop;\n"
                                      "text/html=b.desktop;c.desktop;\n");
}

TEST_F(DesktopTest, AChoiceIsMadeWhereItsDesktopLooks) {
  const char kMailto[] = "x-scheme-handler/mailto";
  setenv("XDG_CURRENT_DESKTOP", "XFCE", 1);
  for (const char* name : {"old", "quorvane"}) {
    test::WriteText(home_ / "data/applications/" + name + ".desktop", "[Desktop Entry]\n");
  }
  // XFCE's own list is looked at before the general one. A choice written only to mimeapps.list
  // would leave old.desktop in force.
  test::WriteText(home_ / "config/xfce-mimeapps.list", "[Default Applications]\nx-scheme-handler/mailto=old.desktop\n");
  EXPECT_TRUE(SetDefaultApp(kMailto, "quorvane.desktop"));
  EXPECT_EQ(GetDefaultApp(kMailto), home_ / "data/applications/quorvane.desktop");

  const std::string choices = home_ / "config/xfce4/helpers.rc";
  const DesktopEntry program = {.name = "Quorvane", .command = {"/opt/my mail/quorvane", "%u"}};
  // No line at all, a last line without a line break, and a line between others that must stay.
  for (const char* old : {"", "MailReader=old", "WebBrowser=a\nMailReader=old\nFileManager=b\n"}) {
    std::filesystem::create_directories(home_ / "config/xfce4");
    test::WriteText(choices, old);
    // False although the program already has the mailto type: under XFCE the choice in helpers.rc
    // counts as well.
    EXPECT_FALSE(IsMailReader("quorvane"));
    EXPECT_TRUE(SetMailReader("quorvane", program));
    EXPECT_TRUE(IsMailReader("quorvane"));
  }
  EXPECT_EQ(test::ReadText(choices), "WebBrowser=a\nMailReader=quorvane\nFileManager=b\n");
  setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
  // Another desktop has to find the same choice in the places where it looks.
  EXPECT_TRUE(IsMailReader("quorvane"));
}

TEST_F(DesktopTest, TheFirstPlayerPlays) {
  test::WriteText(home_ / "new.wav", "RIFF");
  // The file is there, but no player yet.
  EXPECT_FALSE(PlaySoundFile(home_ / "new.wav"));
  AddProgram("aplay");
  AddProgram("paplay");
  EXPECT_FALSE(PlaySoundFile(home_ / "none.wav"));
  EXPECT_TRUE(PlaySoundFile(home_ / "new.wav"));
  // Both players exist and one call is recorded: paplay goes first, and the missing file started
  // neither.
  EXPECT_EQ(TakeCalls(home_ / "new.wav"), "paplay|" + home_ / "new.wav" + "|");
}

TEST(DiskActivityTest, StaysInItsRange) {
  DiskActivity activity;
  // Gives the measurement some time to cover. Sample may have no answer, and then there is nothing
  // to check.
  usleep(20000);
  if (const std::optional<int> busy = activity.Sample()) {
    EXPECT_GE(*busy, 0);
    EXPECT_LE(*busy, 100);
  }
}

TEST(SystemInfoTest, TellsWhatTheSystemSays) {
  EXPECT_GE(GetOsVersion().major, 12);
  EXPECT_NE(GetOsName().find("Debian"), std::string::npos);
  // 1 << 28 bytes are 256 MiB.
  EXPECT_GT(GetPhysicalMemory(), int64_t{1} << 28);
  EXPECT_EQ(GetUserIdentity(), GetUserIdentity());
  // The machine's id has 32 characters; the line break after it is cut off.
  const std::string identity = GetUserIdentity(), machine = test::ReadText("/etc/machine-id").substr(0, 32);
  if (!identity.empty()) {
    // Has the form of a Windows security identifier and ends with the user's number: for user 1000
    // that is "-1000". The machine's id itself must not show in it.
    EXPECT_TRUE(identity.starts_with("S-1-5-") && identity.ends_with("-" + std::to_string(geteuid()))) << identity;
    EXPECT_EQ(identity.find(machine), std::string::npos);
    EXPECT_NE(GetUserMark(), identity);
  }
}

}  // namespace
}  // namespace platform
