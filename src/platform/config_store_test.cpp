/*
 * Checks the store through real files: what it reads from hand-written text, and which bytes its
 * changes leave behind. The fixture points PIXORA_REGISTRY at a path of its own, so the store and
 * the helpers Fill and Content work on the same file. Until Fill or a write creates it, that file
 * is missing.
 */
#include "platform/config_store.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace pixora::platform {
namespace {

constexpr char kKey[] = R"(HKEY_LOCAL_MACHINE\SOFTWARE\Engine)";

// The step of 2 passes both the new return and its line feed, which would otherwise be found again
// without end: in "a\nb" the feed is at 1, and the search goes on at 3.
std::string WithReturns(std::string text) {
    for (size_t i = 0; (i = text.find('\n', i)) != std::string::npos; i += 2) text.insert(i, 1, '\r');
    return text;
}

class ConfigStore : public testing::Test {
protected:
    ConfigStore() { setenv("PIXORA_REGISTRY", m_file.c_str(), 1); }
    ~ConfigStore() override {
        unsetenv("PIXORA_REGISTRY");
        std::filesystem::remove_all(m_folder);
    }

    void Fill(std::string_view content) {
        std::filesystem::create_directories(m_file.parent_path());
        std::ofstream(m_file, std::ios::binary) << content;
    }
    std::string Content() const {
        std::ifstream file(m_file, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // The process id keeps test programs that run at once apart. This member must stay before
    // m_file, which is built from it.
    const std::filesystem::path m_folder =
        std::filesystem::temp_directory_path() / ("config_store_test." + std::to_string(getpid()));
    const std::filesystem::path m_file = m_folder / "deeper/registry.reg";
};

TEST_F(ConfigStore, ReadsWhatPeopleAndEditorsWrite) {
    const std::string plain = R"(Windows Registry Editor Version 5.00

[hkey_local_machine\software\ENGINE\]
; "Off"=dword:00000005
"On"=dword:00000001
  "Low" = dword:FFFFFFFE
"Path"="C:\\a \"b\""
@="first"
@="last"
"Bad"=dword:12x
"Open"="no end\"
"Long"=hex:01,\
  02
[HKEY_LOCAL_MACHINE\SOFTWARE\Engine\Below]
"Elsewhere"=dword:00000001
)";
    std::string utf16 = "\xFF\xFE";
    // Each ASCII character becomes its own byte and a zero, which is little-endian UTF-16 after
    // the mark FF FE.
    for (const char c : plain) utf16 += {c, '\0'};
    for (const std::string& content : {plain, "\xEF\xBB\xBF" + WithReturns(plain), utf16}) {
        Fill(content);
        EXPECT_EQ(ReadConfigNumber(kKey, "oN"), 1);
        EXPECT_EQ(ReadConfigNumber(std::string(kKey) + '\\', "Low"), -2);
        EXPECT_EQ(ReadConfigText(kKey, "Path"), R"(C:\a "b")");
        EXPECT_EQ(ReadConfigText(kKey, ""), "last");
        // In turn: commented out, a text, a digit that is not hexadecimal, another type, a value
        // of the key below, and a default that is text.
        for (const char* name : {"Off", "Path", "Bad", "Long", "Elsewhere", ""}) {
            EXPECT_EQ(ReadConfigNumber(kKey, name), std::nullopt) << name;
        }
        // "Open" has no end, because its last quote is escaped by the backslash before it.
        for (const char* name : {"On", "Open", "Long", "Missing"}) {
            EXPECT_EQ(ReadConfigText(kKey, name), std::nullopt) << name;
        }
    }
}

TEST_F(ConfigStore, MissingFileIsAnEmptyStore) {
    EXPECT_EQ(ReadConfigNumber(kKey, "On"), std::nullopt);
    EXPECT_EQ(DeleteConfigKey(kKey), S_OK);
    EXPECT_FALSE(std::filesystem::exists(m_folder)) << "a missing key needs no file";
    // The final backslash must be escaped in the file, or it would swallow the closing quote when
    // read back.
    EXPECT_EQ(WriteConfigText(kKey, "Path", R"(\\host\"quoted"\)"), S_OK);
    EXPECT_EQ(ReadConfigText(kKey, "Path"), R"(\\host\"quoted"\)");
}

TEST_F(ConfigStore, ChangesLeaveAllOtherLinesAlone) {
    Fill(WithReturns(R"([A]
"x"=hex:01,\
  02
"y"=hex(7):00

[A\B]
@="b"
; about AB
[AB]
odd)"));
    // The new line replaces both lines of the continued value and takes the caller's spelling of
    // the name.
    EXPECT_EQ(WriteConfigText("A", "X", "new"), S_OK);
    EXPECT_EQ(WriteConfigText("a\\", "", "default"), S_OK);
    // A new value goes right after the key's last one, before the comment that belongs to the next
    // key.
    EXPECT_EQ(WriteConfigText("A\\B", "z", "1"), S_OK);
    EXPECT_EQ(WriteConfigText("C", "", "c"), S_OK);
    EXPECT_EQ(Content(), WithReturns(R"([A]
"X"="new"
"y"=hex(7):00
@="default"

[A\B]
@="b"
"z"="1"
; about AB
[AB]
odd

[C]
@="c"
)"));
    // [A\B] goes along as a key below, while [AB] only shares the first letter and stays with its
    // comment.
    EXPECT_EQ(DeleteConfigKey("a"), S_OK);
    EXPECT_EQ(Content(), WithReturns(R"(; about AB
[AB]
odd

[C]
@="c"
)"));
}

TEST_F(ConfigStore, RefusesWhatWouldBreakTheFile) {
    Fill("[A]\n");
    EXPECT_EQ(WriteConfigText("A", "x", "a\n[B]"), E_INVALIDARG);
    EXPECT_EQ(WriteConfigText("A", "x\r", "a"), E_INVALIDARG);
    // Written as it stands, this key would open a second section.
    EXPECT_EQ(WriteConfigText("A]\n[B", "x", "a"), E_INVALIDARG);
    EXPECT_TRUE(FAILED(DeleteConfigKey("")));
    EXPECT_EQ(Content(), "[A]\n");

    std::filesystem::remove(m_file);
    std::filesystem::create_directory(m_file);
    EXPECT_TRUE(FAILED(WriteConfigText("A", "x", "a"))) << "a folder stands in the file's place";
}

TEST_F(ConfigStore, TwoProcessesLoseNothing) {
    Fill("[Hand]\n\"mask\"=hex:01,02\n");
    const auto writeKeys = [](const std::string& prefix) {
        bool good = true;
        for (int i = 0; i < 500; ++i) {
            good &= WriteConfigText(prefix + std::to_string(i), "n", prefix) == S_OK;
        }
        return good;
    };
    const pid_t other = fork();
    // The child must end here: if it returned from the test, its fixture would delete the folder
    // that the parent still uses.
    if (other == 0) _exit(writeKeys("Other") ? 0 : 1);
    EXPECT_TRUE(writeKeys("Own"));
    // No exit status of a good child, so the check below also fails when waitpid does.
    int status = -1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    for (int i = 0; i < 500; ++i) {
        for (const std::string prefix : {"Own", "Other"}) {
            EXPECT_EQ(ReadConfigText(prefix + std::to_string(i), "n"), prefix) << i;
        }
    }
    EXPECT_NE(Content().find("\"mask\"=hex:01,02\n"), std::string::npos);
}

}  // namespace
}  // namespace pixora::platform
