/*
 * Checks that the steps of an installation can be undone: a test does them, rolls them back and
 * compares what is there with what was there before. For files the fixture turns a whole tree into
 * one string, and for the registry a lambda does the same with a key, so a single comparison
 * covers names, contents and kinds. Items are tried one by one and in a WorkItemList, which does
 * them in order and takes them back in reverse. Backups go to a folder apart from the files, so
 * that leftovers can be seen.
 */
#include "install/work_item.h"

#include <gtest/gtest.h>

#include "install/delete_later.h"
#include "platform/base/exit_manager.h"
#include "platform/files/files.h"
#include "tests/install/package.h"

namespace installer {
namespace {

using platform::Registry;
using platform::RegistryRoot;

class WorkItemTest : public testing::Test {
 protected:
  WorkItemTest() { std::filesystem::create_directories(temp_); }

  // Names and contents of all that is there.
  std::string Show() const {
    std::string text;
    std::vector<platform::FileInfo> files = platform::ListFolder(home_ / "files", true);
    std::ranges::sort(files, {}, &platform::FileInfo::name);
    for (const auto& file : files) text += file.name + (file.folder ? "/ " : "=" + Read(file.name) + " ");
    return text;
  }
  std::string Read(const std::string& name) const { return test::ReadText(home_ / "files/" + name); }
  void Write(const std::string& name, const std::string& text) const {
    std::filesystem::create_directories(std::filesystem::path(home_ / "files/" + name).parent_path());
    test::WriteText(home_ / "files/" + name, text);
  }
  std::string Path(const std::string& name) const { return home_ / "files/" + name; }

  // Declared first because temp_ is made from it. Members go in reverse order, so the exit manager
  // ends while the home and its environment are still there.
  const Home home_;
  const platform::ExitManager exit_manager_;
  const std::string temp_ = home_ / "temp";
};

TEST_F(WorkItemTest, AListStopsAtTheFirstFailureAndGoesBackFromThere) {
  std::string calls;
  WorkItemList list;
  for (const char name : {'a', 'b', 'c', 'd'}) {
    list.AddWorkItem(WorkItem::CreateCallback([&calls, name](WorkItem::CallbackPhase phase) {
      // Small letters record a do and capitals a rollback: 'c' - 'a' + 'A' is 'C'.
      calls += phase == WorkItem::kDo ? name : static_cast<char>(name - 'a' + 'A');
      // c answers false in both phases, so the rollback has to go on to b and a even after a step
      // of it has failed.
      return name != 'c';
    }));
  }
  EXPECT_FALSE(list.Do());
  EXPECT_FALSE(list.Do());
  list.Rollback();
  list.Rollback();
  // d never runs. The failed c is rolled back too, since it may have done a part of its work, and
  // the second Do and the second Rollback call nothing.
  EXPECT_EQ(calls, "abcCBA");
}

TEST_F(WorkItemTest, WhatIsTakenBackIsAsBefore) {
  struct Case {
    const char* what;
    // A function, so that the item is made only when the files of its round are in place.
    std::function<WorkItem::Pointer()> make;
    const char* after;
  };
  const std::string file = Path("file"), other = Path("other"), folder = Path("folder"), copy = Path("copy");
  // Every case starts from file=1, folder/in=3 and other=2, and the last text is the tree after
  // Do. The target names the copy itself, so a copied folder gives copy/in and not copy/folder/in.
  // With kIfNotPresent an existing target stays as it is, and Do still succeeds.
  const Case cases[] = {
      {"a file over another one", [&] { return WorkItem::CreateCopyTree(file, other, temp_); },
       "file=1 folder/ folder/in=3 other=1 "},
      {"a new folder", [&] { return WorkItem::CreateCopyTree(folder, copy, temp_); },
       "copy/ copy/in=3 file=1 folder/ folder/in=3 other=2 "},
      {"a folder over a file", [&] { return WorkItem::CreateCopyTree(folder, other, temp_); },
       "file=1 folder/ folder/in=3 other/ other/in=3 "},
      {"a file that is there already",
       [&] { return WorkItem::CreateCopyTree(file, other, temp_, WorkItem::kIfNotPresent); },
       "file=1 folder/ folder/in=3 other=2 "},
      {"a move over a folder", [&] { return WorkItem::CreateMoveTree(file, folder, temp_); }, "folder=1 other=2 "},
      {"a move to a new place", [&] { return WorkItem::CreateMoveTree(folder, copy, temp_); },
       "copy/ copy/in=3 file=1 other=2 "},
      {"a deleted folder", [&] { return WorkItem::CreateDeleteTree(folder, temp_); }, "file=1 other=2 "},
      {"new folders", [&] { return WorkItem::CreateCreateDir(Path("a/b")); },
       "a/ a/b/ file=1 folder/ folder/in=3 other=2 "},
  };
  for (const Case& test : cases) {
    std::filesystem::remove_all(home_ / "files");
    for (const auto& [name, text] : {std::pair("file", "1"), {"other", "2"}, {"folder/in", "3"}}) Write(name, text);
    const std::string before = Show();
    {
      // The scope ends the item before temp_ is checked, since a backup may last as long as its
      // item.
      const WorkItem::Pointer item = test.make();
      EXPECT_TRUE(item->Do()) << test.what;
      EXPECT_EQ(Show(), test.after) << test.what;
      item->Rollback();
    }
    EXPECT_EQ(Show(), before) << test.what;
    EXPECT_TRUE(platform::ListFolder(temp_).empty()) << test.what;
  }
}

TEST_F(WorkItemTest, ABackupThatCannotGoBackIsKept) {
  // In the first round the backup can move out of the temporary folder; in the second its place
  // there is taken.
  for (const bool can_leave : {true, false}) {
    Write("folder/file", "mine");
    SelfCleaningTempDir temp;
    ASSERT_TRUE(temp.Initialize(home_ / "there", "Temp"));
    {
      const WorkItem::Pointer item = WorkItem::CreateDeleteTree(Path("folder/file"), temp.path());
      EXPECT_TRUE(item->Do());
      for (const auto& backup : platform::ListFolder(temp.path())) {
        // Puts a folder that isn't empty where the backup would go, under the same name one level
        // up.
        if (backup.folder && !can_leave) std::filesystem::create_directories(home_ / "there/" + backup.name + "/taken");
      }
      // The deletion has emptied this folder, so remove succeeds, and without it the rollback has
      // nowhere to put the file.
      std::filesystem::remove(Path("folder"));
      item->Rollback();
    }
    EXPECT_TRUE(temp.Delete());
    std::string found;
    for (const auto& file : platform::ListFolder(home_ / "there", true)) {
      if (file.name.ends_with("/file")) found = file.name;
    }
    // The names are relative to "there": one that starts with scoped_dir_ lies directly below it,
    // any other is still inside the temporary folder. Delete must spare the file in both cases.
    EXPECT_EQ(found.starts_with("scoped_dir_"), can_leave) << found;
    EXPECT_EQ(test::ReadText(home_ / "there/" + found), "mine") << found;
    std::filesystem::remove_all(home_ / "there");
  }
}

TEST_F(WorkItemTest, TheRegistryIsAsBefore) {
  constexpr RegistryRoot kRoot = RegistryRoot::kCurrentUser;
  Registry* const registry = Registry::GetInstance();
  // Both results are dereferenced unchecked, so the key has to exist.
  const auto show = [&](const char* key) {
    std::string text;
    const auto values = registry->GetValues(kRoot, key);
    const auto subkeys = registry->GetSubkeys(kRoot, key);
    for (const auto& value : *values) text += value.name + ":" + std::to_string(value.type) + ":" + value.data + " ";
    for (const std::string& name : *subkeys) text += name + " ";
    return text;
  };
  registry->CreateKey(kRoot, "A\\B\\C");
  // The length is given because the data starts with a zero byte, which would otherwise end the
  // string.
  registry->SetValue(kRoot, "A", {"old", 3, std::string("\0\1", 2)});
  registry->SetValue(kRoot, "A\\B\\C", {"", 1, ""});
  const std::string before = show("A") + show("A\\B\\C");
  WorkItemList list;
  list.AddWorkItem(WorkItem::CreateCreateRegKey(kRoot, "A\\X\\Y"));
  list.AddWorkItem(WorkItem::CreateSetRegValue(kRoot, "A\\X\\Y", "new", "text"));
  list.AddWorkItem(WorkItem::CreateSetRegValue(kRoot, "A", "old", uint32_t{258}));
  // The last argument forbids overwriting: the number from the step before stays, and the step
  // still counts as done.
  list.AddWorkItem(WorkItem::CreateSetRegValue(kRoot, "A", "old", "not this", false));
  list.AddWorkItem(WorkItem::CreateDeleteRegValue(kRoot, "A\\B\\C", ""));
  EXPECT_TRUE(list.Do());
  // 258 is 0x102, stored with the lowest byte first as 2, 1, 0, 0. The length is 6 for "old:4:", 4
  // for the data, 1 for the space and 4 for the two subkeys.
  EXPECT_EQ(show("A"), std::string("old:4:\2\1\0\0 B X ", 15));
  list.Rollback();
  EXPECT_EQ(show("A") + show("A\\B\\C"), before);
}

}  // namespace
}  // namespace installer
