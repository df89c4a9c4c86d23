// The sample host as its users meet it: by its command line and the files that it leaves.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "picture.h"

// Takes the place of the system's.
static int g_syncError = 0;
// The linker prefers this definition for code inside the test program, such as WritePicture called
// directly. It flushes nothing and answers what g_syncError asks for. The render program is a
// process of its own and keeps the real one.
extern "C" int fsync(int) {
    errno = g_syncError;
    return g_syncError == 0 ? 0 : -1;
}

namespace {

// Binary mode keeps every byte. A file that cannot be opened reads as an empty string.
std::string ReadText(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Each test starts with a folder that holds nothing but portrait.jpg. Most then run the program
// with Render or call WritePicture and ReadPicture directly, and compare Files() before and after,
// which shows any file that was added, lost or changed.
class RenderTest : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::create_directories(m_folder);
        std::filesystem::copy_file(SAMPLES_FOLDER "portrait.jpg", m_folder / "portrait.jpg");
    }
    void TearDown() override { std::filesystem::remove_all(m_folder); }

    // Runs the program in the test's folder and answers its exit code; m_errors holds what it complained
    // about.
    int Render(const std::string& arguments, const std::string& program = "'" RENDER_PROGRAM "'") {
        // The complaints go into a file beside the folder and not inside it, or Files() would find
        // one more file.
        const std::string errors = m_folder.string() + ".errors";
        // The program is pasted in as shell text, so a caller can put limits or variables before
        // it and has to add the quotes itself. In a chain with && the redirections belong to the
        // last command.
        const std::string command = "cd '" + m_folder.string() + "' && " + program + " " + arguments +
                                    " >/dev/null 2>'" + errors + "'";
        const int status = std::system(command.c_str());
        m_errors = ReadText(errors);
        std::filesystem::remove(errors);
        // An answer of -1 means that a signal ended the shell, so it cannot be mistaken for an
        // exit code.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    std::map<std::string, std::string> Files() const {
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator(m_folder))
            files[entry.path().filename()] = ReadText(entry);
        return files;
    }

    std::string Path(const char* name) const { return m_folder / name; }

    // The process number keeps test programs that run at the same time apart. Tests within one
    // process use the same path one after another, which is why TearDown has to empty it.
    const std::filesystem::path m_folder =
        std::filesystem::temp_directory_path() / ("pixora_render_test." + std::to_string(getpid()));
    std::string m_errors;
};

// Every pixel differs from its neighbours, and no 16-bit sample is a repeated byte.
Picture MakePicture(int width, int height, int bits) {
    // Samples four bytes apart, one pixel to the next, differ by 148 or 149 modulo 256. The two
    // bytes of a 16-bit sample differ by 37 or 38. The term i / 251 keeps the pattern from
    // repeating every 256 bytes. Alpha gets the same noise, so callers that need opaque pixels
    // have to fill them.
    Picture picture;
    picture.width = width;
    picture.height = height;
    picture.bits = bits;
    picture.hasAlpha = true;
    picture.Allocate();
    for (size_t i = 0; i < picture.pixels.size(); ++i)
        picture.pixels[i] = static_cast<uint8_t>(i * 37 + i / 251);
    return picture;
}

// Overwrites four bytes and does not lengthen the string, so it must reach to at + 4. A value of
// 70'000 becomes 00 01 11 70.
void PutBigEndian(std::string& bytes, size_t at, uint32_t value) {
    for (int i = 0; i < 4; ++i) bytes[at + i] = static_cast<char>(value >> (24 - 8 * i));
}

// A valid header without tags, and more bytes than one JPEG segment holds.
std::string MakeProfile(const char* space) {
    std::string profile(70'000, 0);
    // The header takes 128 bytes, and the four zeros behind it are the count of tags. Noise starts
    // after them, from a default seed, so two profiles of the same space are equal.
    std::generate(profile.begin() + 132, profile.end(), std::minstd_rand());
    PutBigEndian(profile, 0, profile.size());
    // Three fields of four letters lie side by side here, so the space needs exactly four, as in
    // "RGB " with its blank. The signature at 36 is what makes the header valid.
    profile.replace(12, 12, std::string("mntr") + space + "XYZ ").replace(36, 4, "acsp");
    return profile;
}

TEST_F(RenderTest, BadCallsGiveOneLineAndLeaveAllFilesAlone) {
    std::ofstream(m_folder / "text.jpg") << "no picture\n";
    std::ofstream(m_folder / "older.jpg") << "an older result\n";
    std::ofstream(m_folder / "cut.jpg", std::ios::binary)
        << ReadText(m_folder / "portrait.jpg").substr(0, 50000);
    Picture picture = MakePicture(64, 64, 8);
    WritePicture(Path("whole.png"), picture);
    std::ofstream(m_folder / "cut.png", std::ios::binary) << ReadText(m_folder / "whole.png").substr(0, 500);

    // Taken after all the damaged files are in place, so that any difference comes from the calls.
    const auto files = Files();
    for (const char* arguments :
         {"", "portrait.jpg", "portrait.jpg older.jpg colour=1", "portrait.jpg older.jpg exposure",
          "portrait.jpg older.jpg exposure=", "portrait.jpg older.jpg exposure=9",
          "portrait.jpg older.jpg exposure=1x", "portrait.jpg older.jpg exposure=nan",
          "portrait.jpg older.jpg whites=1.5", "portrait.jpg older.jpg crop=1,2,3",
          "portrait.jpg older.jpg crop=0,0,513,512", "portrait.jpg older.jpg crop=-1,0,10,10",
          "portrait.jpg older.jpg crop=0,0,400,400 angle=10", "missing.jpg older.jpg", "text.jpg older.jpg",
          "cut.jpg older.jpg", "cut.png older.jpg", "portrait.jpg missing/new.jpg", "portrait.jpg new.tif"}) {
        // The loop goes on after a failure, and the arguments in the message tell which call it
        // was.
        EXPECT_EQ(Render(arguments), 2) << arguments;
        // The pattern has to match the whole text, so a second line or an empty complaint fails as
        // well.
        EXPECT_THAT(m_errors, testing::MatchesRegex("render: [^\n]+\n")) << arguments;
        EXPECT_TRUE(Files() == files) << arguments;
    }
}

// The first is the list of a file itself. The second belongs to a folder, and files created in it
// inherit their list from it.
constexpr char kList[] = "system.posix_acl_access", kListOfNewFiles[] = "system.posix_acl_default";

// All may read and write, but user 7 has these rights. Not every disk keeps such a list.
bool ListUser7(const std::string& path, const char* list, uint16_t rights) {
    // The kernel takes the list as plain bytes: a header with the version, then entries in
    // ascending order of their tags. The number 7 is the user's id. Rights are the usual bits, so
    // 4 lets him read and 0 shuts him out, while the mask of 6 takes nothing away.
    const struct {
        posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
        posix_acl_xattr_entry entries[5];
    } all{.entries = {
              {ACL_USER_OBJ, 6}, {ACL_USER, rights, 7}, {ACL_GROUP_OBJ, 6}, {ACL_MASK, 6}, {ACL_OTHER, 6}}};
    return setxattr(path.c_str(), list, &all, sizeof(all), 0) == 0;
}

// Mode, owner, group and list.
std::tuple<mode_t, uid_t, gid_t, std::string> Rights(const std::string& path) {
    struct stat file;
    char list[256];
    EXPECT_EQ(0, stat(path.c_str(), &file));
    // Without a list the size is -1, which becomes an empty string below. The list of ListUser7
    // needs 4 + 5 * 8 = 44 bytes, so the buffer has room.
    const ssize_t size = getxattr(path.c_str(), kList, list, sizeof(list));
    return {file.st_mode & 0777, file.st_uid, file.st_gid, std::string(list, std::max<ssize_t>(0, size))};
}

// Root may write to any file and give it to any group; a thread can give that up for itself.
void AsUser(const std::function<void()>& work) {
    // The raw system call changes the calling thread alone, so the rest of the test keeps its
    // powers. The user id stays what it was, and files still belong to the same owner. Joining
    // before the return keeps what the work refers to alive.
    std::thread([&] {
        __user_cap_header_struct self{_LINUX_CAPABILITY_VERSION_3, 0};
        // This version of the call spreads the capabilities over two records, so both have to be
        // empty.
        const __user_cap_data_struct none[2] = {};
        // A failure here leaves the thread's function, so the work does not run with root's powers
        // by mistake.
        ASSERT_EQ(0, syscall(SYS_capset, &self, none));
        work();
    }).join();
}

TEST_F(RenderTest, AnOlderFileKeepsItsProtection) {
    const std::string photo = Path("portrait.jpg"), link = Path("link.jpg");
    std::filesystem::create_symlink("portrait.jpg", link);
    Picture picture = MakePicture(16, 16, 8);
    const auto files = Files();
    // Even the owner may not write now. Root could all the same, which is why the attempt runs
    // through AsUser.
    ASSERT_EQ(0, chmod(photo.c_str(), 0444));
    AsUser([&] {
        EXPECT_THAT([&] { WritePicture(photo, picture); },
                    testing::ThrowsMessage<std::runtime_error>(photo + ": " + std::strerror(EACCES)));
    });
    EXPECT_TRUE(Files() == files);

    // Only root can give the photo away, and in some containers is then one of the others.
    ListUser7(m_folder, kListOfNewFiles, 6);
    // An unusual mode, with nothing for the group, which a new file would hardly get by chance.
    ASSERT_EQ(0, chmod(photo.c_str(), 0606));
    std::ignore = chown(photo.c_str(), 1234, 1234);
    for (const bool hasList : {false, true}) {
        if (hasList) ListUser7(photo, kList, 4);
        const auto older = Rights(photo);
        // Written through the link, but the checks look at the photo it points to: its rights have
        // to be the same and its picture the new one. A link replaced by a file would leave the
        // photo at its old size.
        WritePicture(link, picture);
        EXPECT_TRUE(Rights(photo) == older) << hasList;
        EXPECT_EQ(ReadPicture(photo).width, 16);
    }
}

TEST_F(RenderTest, WhereTheGroupCannotStayNobodyGetsMoreThanEverybodyHad) {
    const std::string photo = Path("portrait.jpg");
    Picture picture = MakePicture(16, 16, 8);
    ListUser7(m_folder, kListOfNewFiles, 6);
    // The new file has the writer's group and no list, so people who had rights of their own now
    // count among the others. With 0604 the group was shut out, and its members would read as
    // others, so the others lose that right too: 0600. With 0666 and a user 7 who may only read,
    // everyone but the owner is left with reading: 0644. If he had no rights, nothing is left:
    // 0600.
    const struct {
        mode_t older, newer;
        int user7 = -1;  // without a list
    } cases[] = {{0644, 0644}, {0640, 0600}, {0604, 0600}, {0666, 0644, 4}, {0666, 0600, 0}};
    for (const auto& [older, newer, user7] : cases) {
        ASSERT_EQ(0, chmod(photo.c_str(), older));
        // A disk that keeps no lists cannot show this case, so it is passed over.
        if (user7 >= 0 && !ListUser7(photo, kList, user7)) continue;
        // The owner stays, as -1 means no change. Group 1234 is one that the writer without
        // capabilities cannot give to the new file.
        if (chown(photo.c_str(), -1, 1234) != 0) GTEST_SKIP() << "only root can give a photo to any group";
        AsUser([&] { WritePicture(photo, picture); });
        // The empty string demands that the folder's list has not reached the new file either.
        EXPECT_EQ(Rights(photo), std::tuple(newer, geteuid(), getegid(), "")) << std::oct << older;
    }
}

TEST_F(RenderTest, SeveralMayWriteTheSameFile) {
    Picture picture = MakePicture(500, 500, 8);
    std::vector<std::thread> writers;
    // All four write the same picture, so it does not matter who comes last; what counts is that
    // none fails and the file is whole.
    for (int i = 0; i < 4; ++i)
        writers.emplace_back([&] { EXPECT_NO_THROW(WritePicture(Path("portrait.jpg"), picture)); });
    for (std::thread& writer : writers) writer.join();
    EXPECT_EQ(ReadPicture(Path("portrait.jpg")).width, 500);
    // Nothing but the photo may remain, so no writer has left a file of its own behind.
    EXPECT_EQ(Files().size(), 1u);
}

TEST_F(RenderTest, APhotoMayHaveTheLongestName) {
    // The name has 251 + 4 = 255 characters, the most that the usual Linux file systems take. A
    // longer temporary name made out of it could not be created.
    EXPECT_EQ(Render("portrait.jpg " + std::string(251, 'x') + ".jpg"), 0) << m_errors;
    EXPECT_EQ(Files().size(), 2u);
}

TEST_F(RenderTest, AFullDiskIsNamed) {
    for (const char* arguments : {"portrait.jpg new.png", "portrait.jpg new.jpg"}) {
        // The limit of a few kilobytes stands in for the full disk. Going beyond it normally ends
        // a program by a signal; an ignored signal stays ignored in the programs that the shell
        // starts, so the write fails with EFBIG and the program can report it.
        EXPECT_EQ(Render(arguments, "trap '' XFSZ && ulimit -f 8 && '" RENDER_PROGRAM "'"), 2);
        EXPECT_THAT(m_errors, testing::HasSubstr(std::strerror(EFBIG)));
    }
}

TEST_F(RenderTest, AnOlderFileStaysUntilTheDiskHasTheNewOne) {
    Picture picture = MakePicture(16, 16, 8);
    const auto files = Files();
    // With EIO the disk has failed to keep the data, so the write has to fail and the older photo
    // has to stay. EINVAL merely says that this disk has no such service, and the write goes
    // through.
    g_syncError = EIO;
    EXPECT_THROW(WritePicture(Path("portrait.jpg"), picture), std::runtime_error);
    EXPECT_TRUE(Files() == files);
    g_syncError = EINVAL;  // the disk cannot be asked
    EXPECT_NO_THROW(WritePicture(Path("portrait.jpg"), picture));
    // The variable is shared by the whole process, so later tests would otherwise inherit the
    // error.
    g_syncError = 0;
}

// The system stops it in the middle of the file, as Ctrl-C might.
TEST_F(RenderTest, AStoppedProgramLeavesNoHalfFile) {
    // Asks the disk for a file without a name, which vanishes when its program ends. Where that is
    // refused there is nothing to test.
    const int nameless = open(m_folder.c_str(), O_WRONLY | O_TMPFILE, 0600);
    if (nameless < 0) GTEST_SKIP() << "this disk has no files without a name";
    close(nameless);
    const auto files = Files();
    for (const char* output : {"new.png", "new.jpg", "portrait.jpg"}) {
        // Here the signal of the limit is not ignored and ends the program in the middle of
        // writing. A limit of 0 for core files keeps a dump from turning up in the folder.
        Render(std::string("portrait.jpg ") + output, "ulimit -c 0 && ulimit -f 8 && '" RENDER_PROGRAM "'");
        // A complaint of its own would mean that the program noticed an error and could tidy up,
        // which is not the case meant here.
        EXPECT_EQ(m_errors.find("render: "), std::string::npos) << "not stopped, but refused";
        EXPECT_TRUE(Files() == files) << output;
    }
}

// The program finds the module in the folder above its own, and the module its kernels beside itself.
TEST_F(RenderTest, ACopyOfTheModuleRendersOnADevice) {
    namespace fs = std::filesystem;
    // The program lies in build/host, so two steps up lead to the build folder. The blank in the
    // copy's name tests paths with blanks as well.
    const fs::path build = fs::path(RENDER_PROGRAM).parent_path().parent_path(), copy = m_folder / "a copy";
    fs::create_directories(copy / "host");
    // For a folder, copy takes the files directly inside it and does not go deeper.
    for (const char* name : {"host/render", "libpixora.so", "OCLKernels"})
        fs::copy(build / name, copy / name);
    // The shell expands $PWD after it has changed into the test's folder, so the compiled programs
    // are kept there and go away with it. The variables stand before the program and hold for this
    // call alone.
    const auto renderOnDevice = [&](const std::string& device = "0",
                                    const std::string& home = "POCL_CACHE_DIR=\"$PWD/programs\"") {
        return Render(
            "portrait.jpg device.png contrast=30 opencl=" + device,
            "OCL_ICD_VENDORS=pocl.icd LSAN_OPTIONS=detect_leaks=0 " + home + " 'a copy/host/render'");
    };
    ASSERT_EQ(Render("portrait.jpg processor.png contrast=30"), 0);
    ASSERT_EQ(renderOnDevice(), 0) << m_errors;
    // The files are compared byte by byte, so device and processor have to agree in every pixel.
    EXPECT_TRUE(ReadText(m_folder / "device.png") == ReadText(m_folder / "processor.png"));

    for (const char* device : {"1", "5"}) {
        EXPECT_EQ(renderOnDevice(device), 2);
        EXPECT_THAT(m_errors, testing::HasSubstr("the last OpenCL device here is 0"));
    }
    // With its own variable unset and the general cache folder set to something that is no folder,
    // no place is left for the compiled programs.
    EXPECT_EQ(renderOnDevice("0", "env -u POCL_CACHE_DIR XDG_CACHE_HOME=/dev/null"), 2);
    EXPECT_THAT(m_errors, testing::HasSubstr("no home folder"));

    const fs::path kernels = copy / "OCLKernels/mapping.ecl";
    // The damages build on one another, so their order matters: the file is cut by 20 bytes, then
    // emptied, then removed, and the first two need it to exist. They touch the copy and not the
    // build.
    const std::function<void()> damages[] = {[&] { fs::resize_file(kernels, fs::file_size(kernels) - 20); },
                                             [&] { fs::resize_file(kernels, 0); },
                                             [&] { fs::remove(kernels); }};
    for (const auto& damage : damages) {
        damage();
        EXPECT_EQ(renderOnDevice(), 2);
        EXPECT_THAT(m_errors, testing::HasSubstr("81000001"));
    }
}

TEST_F(RenderTest, EveryNameDoesWhatItSays) {
    // The stripes cover columns 0 to 29, 30 to 59 and 60 to 89. Dark, bright and orange are read
    // in the middle of a stripe or near it; kEdge is the last dark column, where sharpening shows.
    constexpr int kWidth = 30, kDark = 10, kEdge = 29, kBright = 45, kOrange = 75;  // columns
    // Samples are in the order blue, green, red, alpha, so the last stripe with 60, 110, 180 is
    // orange.
    const uint8_t stripes[3][4] = {{60, 60, 60, 255}, {190, 190, 190, 255}, {60, 110, 180, 255}};
    Picture source = MakePicture(3 * kWidth, 40, 8);
    // The byte's pixel gives the column, and the column the stripe: byte 500 is pixel 125, which
    // is column 35 and lies in stripe 1.
    for (size_t i = 0; i < source.pixels.size(); ++i)
        source.pixels[i] = stripes[i / 4 % source.width / kWidth][i % 4];
    WritePicture(Path("stripes.png"), source);

    Picture edited;
    // These read row 20 of whatever edited holds when they are called, so one table serves all
    // results. Each result therefore needs at least 21 rows.
    const auto blue = [&](int column) { return edited.Row(20)[column * 4]; };
    const auto green = [&](int column) { return edited.Row(20)[column * 4 + 1]; };
    const auto red = [&](int column) { return edited.Row(20)[column * 4 + 2]; };
    // Most bounds lie around the unedited green of 60 and 190. Geometry is exact: crop=20,5,40,30
    // puts source column 30, the first bright one, at column 10. Turned by 90 degrees, columns
    // become rows from the top, so the crop of columns 10 to 30 shows column 30 in its last row,
    // 20. Turned by 180 degrees, columns 25 to 34 run backwards, with 30 at column 4 and 29 at
    // column 5.
    const std::pair<const char*, std::function<bool()>> cases[] = {
        {"exposure=+0.5", [&] { return green(kDark) > 65 && green(kBright) > 200; }},
        {"exposure=-0.5", [&] { return green(kDark) < 55 && green(kBright) < 180; }},
        {"whites=50", [&] { return green(kDark) < 65 && green(kBright) > 195; }},
        {"blacks=50", [&] { return green(kDark) < 55 && green(kBright) > 185; }},
        {"brightness=50", [&] { return green(kDark) > 65 && green(kBright) > 200; }},
        {"contrast=50", [&] { return green(kDark) < 55 && green(kBright) > 195; }},
        {"temperature=7000", [&] { return red(kBright) > blue(kBright) + 20; }},
        {"tint=50", [&] { return green(kBright) < std::min(red(kBright), blue(kBright)) - 5; }},
        {"saturation=-100", [&] { return std::abs(red(kOrange) - blue(kOrange)) < 5; }},
        {"master_saturation=60", [&] { return blue(kOrange) < 50 && green(kDark) == 60; }},
        {"hue=180", [&] { return blue(kOrange) > red(kOrange) + 50; }},
        {"mono=1", [&] { return std::abs(red(kOrange) - blue(kOrange)) <= 1; }},
        {"mono=0", [&] { return red(kOrange) == 180 && blue(kOrange) == 60; }},
        {"sharpness=50", [&] { return green(kEdge) < 55 && green(kDark) == 60; }},
        {"distortion=50", [&] { return edited.width < 85 && edited.height < 38; }},
        {"vertical=30 crop=0,0,90,40", [&] { return edited.width == 90; }},
        {"vignette=-100", [&] { return green(0) < 50 && green(45) > 170; }},
        {"grain=50", [&] { return green(kBright) != green(kBright + 1); }},
        {"crop=20,5,40,30", [&] { return edited.width == 40 && green(9) == 60 && green(10) == 190; }},
        {"angle=90", [&] { return edited.width == 40 && edited.height == 90 && green(20) == 60; }},
        {"crop=10,5,21,10 angle=90",
         [&] { return edited.width == 10 && edited.height == 21 && green(5) == 190; }},
        {"crop=25,5,10,30 angle=180", [&] { return green(4) == 190 && green(5) == 60; }},
    };
    for (const auto& [edits, isRight] : cases) {
        // The program has to succeed before its file is read, or the picture of the case before
        // would be judged again.
        ASSERT_EQ(Render(std::string("stripes.png edited.png ") + edits), 0) << m_errors;
        edited = ReadPicture(Path("edited.png"));
        EXPECT_TRUE(isRight()) << edits;
    }
}

TEST_F(RenderTest, ATurnedPhotoShowsNoCornerThatTheLensLeftEmpty) {
    Picture white = MakePicture(120, 80, 8);
    // White and opaque throughout, so an empty corner shows as a smaller value in some sample, be
    // it colour or alpha.
    std::ranges::fill(white.pixels, 255);
    WritePicture(Path("white.png"), white);
    ASSERT_EQ(Render("white.png edited.png distortion=30 vertical=20 angle=3"), 0) << m_errors;
    const Picture edited = ReadPicture(Path("edited.png"));
    // Cutting nearly everything away would also remove the corners, so at least half the width has
    // to remain.
    EXPECT_GT(edited.width, 60);
    EXPECT_GE(std::ranges::min(edited.pixels), 254);
}

TEST_F(RenderTest, AutoLeavesTheWhiteBalanceAndNamedSlidersAlone) {
    Picture source = MakePicture(64, 64, 8);
    // A row has 256 bytes, so i / 256 is the row. Row 32 has blue 32, green 40 and red 48: a dark
    // picture with a warm cast of 16.
    for (size_t i = 0; i < source.pixels.size(); ++i)
        source.pixels[i] = i % 4 == 3 ? 255 : i / 256 + i % 4 * 8;
    WritePicture(Path("dark.png"), source);
    // Answers the green in the middle row, for brightness, and red minus blue, for the cast.
    const auto middle = [&](const std::string& edits) {
        EXPECT_EQ(Render("dark.png out.png " + edits), 0) << m_errors;
        Picture result = ReadPicture(Path("out.png"));
        return std::pair<int, int>(result.Row(32)[1], result.Row(32)[2] - result.Row(32)[0]);
    };
    const auto [green, cast] = middle("auto");
    EXPECT_GT(green, 60);
    // A slider named by the user keeps its value even if auto comes after it, so the picture stays
    // darker than with auto alone.
    EXPECT_LT(middle("exposure=0 auto").first, green - 10);
    EXPECT_LT(middle("saturation=0 auto").second, cast);
    EXPECT_GT(cast, middle("auto temperature=auto").second + 5);
    // Of two values for the same name the later one holds: 5000 and 0 undo the automatic white
    // balance, and the cast is that of auto alone.
    EXPECT_EQ(cast, middle("auto temperature=auto temperature=5000 tint=0").second);
}

TEST_F(RenderTest, AutoJudgesACutOutByWhatIsSeen) {
    // Gives the pixels outside a circle of radius 200 the colour beneath, almost transparent, and
    // answers what auto makes of the middle. As the middle is the same in both calls, the results
    // have to be equal, whether black or white lies around it.
    const auto shown = [&](int beneath) {
        Picture source = ReadPicture(Path("portrait.jpg"));
        source.hasAlpha = true;
        for (int y = 0; y < source.height; ++y) {
            for (int x = 0; x < source.width; ++x) {
                // fill_n answers the place behind the three colours it has written, and that is
                // the pixel's alpha.
                if (std::hypot(x - 256, y - 256) > 200)
                    std::fill_n(source.Row(y) + 4 * x, 3, beneath)[0] = 60;
            }
        }
        WritePicture(Path("cut_out.png"), source);
        EXPECT_EQ(Render("cut_out.png out.png auto"), 0) << m_errors;
        Picture result = ReadPicture(Path("out.png"));
        // Columns 100 to 399 of row 256 lie well inside the circle, which spans 56 to 456.
        return std::vector(result.Row(256) + 4 * 100, result.Row(256) + 4 * 400);
    };
    EXPECT_TRUE(shown(0) == shown(255));
}

TEST_F(RenderTest, AutoTakesNoTextureOfACutOutForNoise) {
    constexpr int kDark = 100, kBright = 130;
    Picture source = MakePicture(256, 256, 8);
    for (int y = 0; y < source.height; ++y) {
        for (int x = 0; x < source.width; ++x) {
            // Checks of two columns by three rows fill the visible circle. Around it everything is
            // an even 115 with alpha 0, and a judgement that counted those pixels would see a
            // smooth picture with noise in it.
            const bool isHidden = std::hypot(x - 128, y - 128) > 100, isBright = (x / 2 + y / 3) % 2;
            const int value = isHidden ? (kDark + kBright) / 2 : isBright ? kBright : kDark;
            std::fill_n(source.Row(y) + 4 * x, 3, value)[0] = isHidden ? 0 : 255;
        }
    }
    WritePicture(Path("fur.png"), source);
    ASSERT_EQ(Render("fur.png out.png auto"), 0) << m_errors;
    Picture result = ReadPicture(Path("out.png"));
    // In row 128, column 130 is bright (65 + 42 is odd) and column 128 dark (64 + 42 is even).
    // They start 30 apart, and smoothing would bring them together.
    EXPECT_GT(result.Row(128)[4 * 130], result.Row(128)[4 * 128] + 20);
}

TEST_F(RenderTest, PicturesKeepTheirDepthAndAlpha) {
    Picture source = MakePicture(45, 31, 8);
    WritePicture(Path("8.png"), source);
    EXPECT_EQ(Render("8.png 8_out.png"), 0) << m_errors;
    const Picture same = ReadPicture(Path("8_out.png"));
    EXPECT_TRUE(same.hasAlpha);
    EXPECT_EQ(same.bits, 8);
    // Without edits, eight bits pass through unchanged, the colours beneath transparent pixels
    // included.
    EXPECT_EQ(same.pixels, source.pixels);

    source = MakePicture(45, 31, 16);
    WritePicture(Path("16.png"), source);
    EXPECT_EQ(Render("16.png 16_out.png"), 0) << m_errors;
    EXPECT_EQ(ReadPicture(Path("16_out.png")).bits, 16);
    EXPECT_EQ(Render("16.png 16_out.jpg"), 0) << m_errors;
    // The call succeeds and still says that the alpha is lost, since a JPEG has none.
    EXPECT_THAT(m_errors, testing::HasSubstr("transparency"));
    EXPECT_EQ(ReadPicture(Path("16_out.jpg")).width, 45);
}

TEST_F(RenderTest, EverySliderOfTheHelpTakesBothEndsOfItsRange) {
    // The list of sliders comes from the help itself, so a new slider is tested as soon as it is
    // described there.
    ASSERT_EQ(0, std::system(("'" RENDER_PROGRAM "' --help >'" + Path("help") + "'").c_str()));
    std::ifstream help(Path("help"));
    std::string lowest, highest;
    for (std::string line; std::getline(help, line);) {
        char name[32], from[16], to[16];
        const size_t range = line.find("number from");
        if (range == std::string::npos) continue;
        // One item from the first scan and two from the second make 3. The widths are one less
        // than the arrays, which leaves room for the closing zero.
        ASSERT_EQ(3, std::sscanf(line.c_str(), "%31s", name) +
                         std::sscanf(&line[range], "number from %15s to %15s", from, to));
        lowest += std::string(" ") + name + "=" + from;
        highest += std::string(" ") + name + "=" + to;
    }
    // Proves that names and numbers were really found. Two empty lists would render without a
    // complaint too.
    EXPECT_THAT(lowest, testing::HasSubstr(" exposure=-5 whites=-100"));
    EXPECT_EQ(Render("portrait.jpg out.jpg" + lowest), 0) << m_errors;
    EXPECT_EQ(Render("portrait.jpg out.jpg" + highest), 0) << m_errors;
}

// A directory of Exif data, with the high byte first or the low one. Each tag has one value, of two bytes or
// four.
struct Tag {
    // The bytes are 2 or 4 and decide the type that MakeDirectory writes as well as the room for
    // the value.
    uint32_t name, bytes, value;
};
std::string MakeDirectory(bool lowFirst, const std::vector<Tag>& tags, uint32_t next = 0) {
    std::string directory;
    // Writes the number byte by byte: 0x0112 in two bytes becomes 12 01 with the low byte first
    // and 01 12 otherwise.
    const auto add = [&](uint32_t number, int bytes) {
        for (int i = 0; i < bytes; ++i)
            directory += static_cast<char>(number >> 8 * (lowFirst ? i : bytes - 1 - i));
    };
    add(tags.size(), 2);
    for (const auto& [name, bytes, value] : tags) {
        add(name, 2);
        add(bytes == 2 ? 3 : 4, 2);
        add(1, 4);
        add(value, bytes);
        // The value has a field of four bytes, so a short one is filled up with zeros behind it.
        // An entry thus has 12 bytes, and a directory 2 + 12 * tags + 4.
        add(0, 4 - bytes);
    }
    add(next, 4);
    return directory;
}

std::string MakeExif(int orientation, bool lowFirst, uint32_t nextDirectory = 0) {
    // The length of 8 is given because the header contains zeros, at which a plain literal would
    // end. The header says that the first directory starts at 8. With its one tag it ends at 8 +
    // 18 = 26, where a second one may follow.
    return std::string(lowFirst ? "II*\0\10\0\0\0" : "MM\0*\0\0\0\10", 8) +
           MakeDirectory(lowFirst, {{0x0112, 2, static_cast<uint32_t>(orientation)}}, nextDirectory);
}

TEST_F(RenderTest, PhotosAreUprightHoweverTheCameraWasHeld) {
    // The side of the scene that the first row and the first column of the file show, by orientation.
    constexpr char kFirstRow[] = " TTBBLRRL", kFirstColumn[] = " LRRLTTBB";
    constexpr int kWidth = 45, kHeight = 31;
    for (const int bits : {8, 16}) {
        Picture scene = MakePicture(kWidth, kHeight, bits);
        for (int orientation = 1; orientation <= 8; ++orientation) {
            // From orientation 5 on, rows and columns are exchanged, and the file of a 45 by 31
            // scene is 31 wide. The byte order varies with the depth, so both orders get tested.
            const bool isSideways = orientation >= 5, lowFirst = bits == 8;
            Picture stored = MakePicture(isSideways ? kHeight : kWidth, isSideways ? kWidth : kHeight, bits);
            // Four samples of bits / 8 bytes each make one pixel.
            const size_t bytes = bits / 2;
            for (int row = 0; row < stored.height; ++row) {
                for (int column = 0; column < stored.width; ++column) {
                    int x = 0, y = 0;
                    // The row is the distance from the side in kFirstRow and the column that from
                    // the side in kFirstColumn. In orientation 6 these are right and top, so row
                    // 2, column 3 of the file holds the scene's pixel x = 45 - 1 - 2 = 42, y = 3.
                    for (const auto& [side, distance] :
                         {std::pair(kFirstRow[orientation], row), {kFirstColumn[orientation], column}}) {
                        if (side == 'T') y = distance;
                        if (side == 'B') y = kHeight - 1 - distance;
                        if (side == 'L') x = distance;
                        if (side == 'R') x = kWidth - 1 - distance;
                    }
                    std::copy_n(scene.Row(y) + x * bytes, bytes, stored.Row(row) + column * bytes);
                }
            }
            stored.metadata.exif = MakeExif(orientation, lowFirst);
            WritePicture(Path("stored.png"), stored);
            const Picture photo = ReadPicture(Path("stored.png"));
            EXPECT_EQ(photo.width, kWidth);
            EXPECT_TRUE(photo.pixels == scene.pixels) << bits << " bits, orientation " << orientation;
            // The pixels are upright after reading, so the tag has to say 1, or the next program
            // would turn them again.
            EXPECT_EQ(photo.metadata.exif, MakeExif(1, lowFirst));
        }
    }
}

TEST_F(RenderTest, AJpegThatIsSavedOftenStaysAsItIs) {
    const Picture first = ReadPicture(Path("portrait.jpg"));
    Picture last = first;
    // Each round writes what the round before has read, so losses would add up. The worst sample
    // counts and not the mean, which would hide a few bad places.
    for (int i = 0; i < 20; ++i) {
        WritePicture(Path("again.jpg"), last);
        last = ReadPicture(Path("again.jpg"));
    }
    int nWorst = 0;
    for (size_t i = 0; i < first.pixels.size(); ++i)
        nWorst = std::max(nWorst, std::abs(first.pixels[i] - last.pixels[i]));
    EXPECT_LT(nWorst, 20);
}

TEST_F(RenderTest, ExifDataAndProfileReachEveryKindOfFile) {
    Picture photo = MakePicture(45, 31, 8);
    photo.metadata = {MakeExif(6, false), MakeProfile("RGB ")};
    WritePicture(Path("a.jpg"), photo);
    // The first reading turns the photo upright, so from then on orientation 1 is expected. The 45
    // by 31 picture becomes 31 wide.
    photo.metadata.exif = MakeExif(1, false);
    // Each file comes from the one before, so the data pass from JPEG to JPEG, to PNG, to PNG and
    // back to JPEG. The first call overwrites its own source.
    for (const auto& [from, to] :
         {std::pair{"a.jpg ", "a.jpg"}, {"a.jpg ", "b.png"}, {"b.png ", "c.png"}, {"c.png ", "d.jpg"}}) {
        ASSERT_EQ(Render(std::string(from) + to + " exposure=1"), 0) << m_errors;
        const Picture result = ReadPicture(Path(to));
        EXPECT_TRUE(result.metadata == photo.metadata) << from << to;
        EXPECT_EQ(result.width, 31);
    }

    // The result is in colour, and a profile for grey would not fit it, so none may be written.
    photo.metadata.profile = MakeProfile("GRAY");
    WritePicture(Path("grey.jpg"), photo);
    ASSERT_EQ(Render("grey.jpg colour.jpg"), 0) << m_errors;
    EXPECT_EQ(ReadText(m_folder / "colour.jpg").find("ICC_PROFILE"), std::string::npos);
}

TEST_F(RenderTest, TheCamerasSmallCopiesDoNotOutliveTheEdit) {
    Picture photo = MakePicture(16, 16, 8);
    WritePicture(Path("small.jpg"), photo);
    photo.metadata.exif = ReadText(m_folder / "small.jpg");  // larger copies have one of their own
    WritePicture(Path("larger.jpg"), photo);
    // The extra FF behind the start marker is a fill byte, which JPEG allows before a marker; a
    // search for the usual first bytes alone has to cope with it.
    const std::string larger = ReadText(m_folder / "larger.jpg").insert(2, "\xFF"), pixels(300, 'p');
    // The first directory ends at 26, where the second begins. With two tags that one takes 2 + 24
    // + 4 = 30 bytes, so the strip of 300 bytes lies at 56.
    constexpr uint32_t kSecond = 26, kStrip = 56;
    for (const bool lowFirst : {true, false}) {
        const auto exif = [&](uint32_t second, const std::string& strip, const std::string& jpeg) {
            return MakeExif(1, lowFirst, second) +
                   MakeDirectory(lowFirst, {{0x0111, 4, kStrip}, {0x0117, 2, 300}}) + strip +
                   "\xFF\xD8\xFF notes" + jpeg + "more notes" + jpeg + "the last";
        };
        photo.metadata.exif = exif(kSecond, pixels, larger);
        WritePicture(Path("camera.jpg"), photo);
        // The small copies are overwritten with zeros of the same length, so nothing behind them
        // moves and the offsets stay right. The link to the second directory becomes 0. The notes
        // stay, even those after three bytes that look like the start of a JPEG.
        EXPECT_TRUE(ReadPicture(Path("camera.jpg")).metadata.exif ==
                    exif(0, std::string(pixels.size(), 0), std::string(larger.size(), 0)));
    }
}

TEST_F(RenderTest, ExifDataTellTheSizeOfTheResult) {
    // The first directory starts at 8 and has three tags: 8 + 2 + 36 + 4 = 50.
    constexpr uint32_t kExposure = 50;
    const auto exif = [](uint32_t width, uint32_t height) {
        // Width and height stand in both directories, once in two bytes and once in four, so both
        // lengths have to be rewritten.
        return std::string("MM\0*\0\0\0\10", 8) +
               MakeDirectory(false, {{0x0100, 2, width}, {0x0101, 4, height}, {0x8769, 4, kExposure}}) +
               MakeDirectory(false, {{0xA002, 4, width}, {0xA003, 2, height}});
    };
    Picture photo = MakePicture(45, 31, 8);
    // The data claim a size a hundred times that of the picture, as they would after an edit
    // elsewhere.
    photo.metadata.exif = exif(4500, 3100);
    WritePicture(Path("photo.png"), photo);
    EXPECT_EQ(ReadPicture(Path("photo.png")).metadata.exif, exif(45, 31));
    ASSERT_EQ(Render("photo.png photo.jpg crop=5,5,20,10"), 0) << m_errors;
    EXPECT_EQ(ReadPicture(Path("photo.jpg")).metadata.exif, exif(20, 10));
}

TEST_F(RenderTest, DamagedExifDataAreNoDanger) {
    // The default seed makes the same 300 cases in each run, so a failure can be repeated.
    std::minstd_rand random;
    Picture photo = MakePicture(2, 2, 8);
    for (int i = 0; i < 300; ++i) {
        std::string& exif = photo.metadata.exif;
        // Damaged even before the noise: one tag leads back to the directory at 8 that holds the
        // chain's start, and the strip of 99 bytes at 56 goes beyond the end. A reader has to
        // survive loops and lengths that are too large.
        exif = MakeExif(6, i % 2, 26) +
               MakeDirectory(i % 2, {{0x8769, 4, 8}, {0x0111, 4, 56}, {0x0117, 4, 99}}) +
               "\xFF\xD8\xFF\xE0\xFF\xD8\xFF\xDA";
        // Three bytes change, about one in three of them to 255, which makes large numbers and
        // JPEG markers likelier.
        for (int k = 0; k < 3; ++k) exif[random() % exif.size()] = random() % 3 ? random() : 255;
        // The new length is anything from 0 to the full one, so the data may also be empty or end
        // within a tag.
        exif.resize(random() % (exif.size() + 1));
        WritePicture(Path("photo.png"), photo);
        EXPECT_EQ(ReadPicture(Path("photo.png")).pixels.size(), photo.pixels.size());
    }
}

TEST_F(RenderTest, OnlyLinearValuesAreBrightened) {
    Picture grey = MakePicture(16, 16, 8);
    std::ranges::fill(grey.pixels, 55);
    WritePicture(Path("grey.png"), grey);
    const std::string file = ReadText(m_folder / "grey.png");
    // Eight bytes of signature and 25 of the header chunk. The chunks to be tested go right behind
    // it, before the pixels.
    constexpr size_t kBehindHeader = 33;
    const std::string isSRGB("\0\0\0\1sRGB\0\xAE\xCE\x1C\xE9", 13);
    // The chunk holds gamma times 100'000, so the first case is linear, and 55 becomes 255 * (55 /
    // 255) ^ (1 / 2.2) = 127. An sRGB chunk overrules the gamma, and 51'000 is close enough to the
    // usual one: both leave 55 alone.
    for (const auto& [gamma, before, expected] :
         {std::tuple(100'000, std::string(), 127), {100'000, isSRGB, 55}, {51'000, "", 55}}) {
        std::string chunk("\0\0\0\4gAMA\0\0\0\0\0\0\0\0", 16);
        PutBigEndian(chunk, 8, gamma);
        // The checksum covers the chunk's type and value, eight bytes from 4 on, so the value has
        // to be written first.
        PutBigEndian(chunk, 12, crc32(0, reinterpret_cast<const Bytef*>(&chunk[4]), 8));
        std::ofstream(m_folder / "linear.png", std::ios::binary)
            << std::string(file).insert(kBehindHeader, before + chunk);
        const Picture photo = ReadPicture(Path("linear.png"));
        EXPECT_EQ(photo.pixels[0], expected);
        EXPECT_EQ(photo.pixels[3], 55) << "alpha";
    }
}

TEST_F(RenderTest, HabitsOfPhonesAndCamerasAreNoDamage) {
    std::string file = ReadText(m_folder / "portrait.jpg");
    // The two bytes behind "JFIF" and its zero are the revision. In the scan header, marker,
    // length, count and three colours take 2 + 2 + 1 + 6 = 11 bytes, and the three behind them are
    // the range of frequencies.
    const size_t revision = file.find("JFIF") + 5, scan = file.find("\xFF\xDA"), frequencies = scan + 11;
    file.replace(revision, 2, 2, 0).replace(frequencies, 3, 3, 0);
    // The zeros and the text go before the last two bytes, which are the end marker.
    file.insert(file.size() - 2, std::string(2000, 0) + "maker's data");
    std::ofstream(m_folder / "phone.jpg", std::ios::binary) << file;
    EXPECT_TRUE(ReadPicture(Path("phone.jpg")).pixels == ReadPicture(Path("portrait.jpg")).pixels);

    // Cut in the picture, cut before the end marker, with a lost cluster of the disk, and without the restart
    // markers that the file promises: all behind the first is then bytes before the end marker.
    const std::string promise("\xFF\xDD\0\4\0\x40", 6);
    for (const std::string& damaged :
         {file.substr(0, 50000), file.substr(0, file.size() - 2),
          std::string(file).replace(40960, 4096, 4096, 0), std::string(file).insert(scan, promise)}) {
        std::ofstream(m_folder / "phone.jpg", std::ios::binary) << damaged;
        EXPECT_THROW(ReadPicture(Path("phone.jpg")), std::runtime_error) << damaged.size();
    }
}

TEST_F(RenderTest, OddFilesAreRefusedInPlainWordsAndLittleMemory) {
    Picture picture = MakePicture(16, 16, 8);
    WritePicture(Path("small.png"), picture);
    WritePicture(Path("small.jpg"), picture);
    const auto pngClaiming = [&](uint32_t side) {
        std::string file = ReadText(m_folder / "small.png");
        // Width and height follow the signature, the length and the type, at 16 and 20. The
        // checksum at 29 has to be renewed over the 17 bytes of type and header, or the file would
        // be refused for that and not for its size.
        PutBigEndian(file, 16, side);
        PutBigEndian(file, 20, side);
        PutBigEndian(file, 29, crc32(0, reinterpret_cast<const Bytef*>(&file[12]), 17));
        return file;
    };
    std::string jpeg = ReadText(m_folder / "small.jpg"), cmyk = jpeg;
    // Both strings are still equal here, so the one position serves for changing either of them.
    const size_t header = jpeg.find("\xFF\xC0");
    // Marker, length and depth take five bytes; then come height and width with two bytes each, so
    // one number of four bytes sets both.
    PutBigEndian(jpeg, header + 5, 20'000 << 16 | 20'000);

    // The header names three colours in 17 bytes; this adds a fourth.
    cmyk.replace(header + 3, 1, 1, 20).replace(header + 9, 1, 1, 4).insert(header + 19, "\4\x11", 3);

    // A side of 20'000 is a size that a photo may have, so that file is refused because its pixels
    // are missing. A side of a million is refused for the size itself.
    const std::pair<std::string, const char*> cases[] = {{pngClaiming(20'000), "damaged"},
                                                         {pngClaiming(1'000'000), "too large"},
                                                         {jpeg, "damaged"},
                                                         {cmyk, "CMYK"}};
    for (const auto& [file, words] : cases) {
        // The name has no ending, so the program has to tell the kind of file by its contents.
        std::ofstream(m_folder / "odd", std::ios::binary) << file;
        EXPECT_EQ(Render("odd out.png"), 2) << words;
        EXPECT_THAT(m_errors, testing::HasSubstr(words));
    }
    rusage usage;
    // This gives the largest memory of any child so far, in kilobytes. A picture of 20'000 by
    // 20'000 would need 1.6 million with four bytes a pixel, so it must not be allocated in full
    // before the damage is found.
    getrusage(RUSAGE_CHILDREN, &usage);
    EXPECT_LT(usage.ru_maxrss, 800'000) << "kilobytes; half of what the files claim";
}

// A build that takes a moment, and fails beside another one in the same folder.
TEST_F(RenderTest, SeveralCallsInAFreshCheckoutBuildOneAfterAnother) {
    namespace fs = std::filesystem;
    fs::create_directory(m_folder / "tools");
    // The real scripts are copied, and the tools they call are replaced by the small ones below,
    // so nothing is really built.
    for (const char* script : {"render", "tools/build"})
        fs::copy(SAMPLES_FOLDER "../" + std::string(script), m_folder / script);
    std::ofstream(m_folder / "tools/install") << "#!/bin/sh\n";
    // The folder busy can be made by one at a time, so a second build that overlaps fails at once.
    // A build that succeeds leaves a link to a program that does nothing and reports success.
    std::ofstream(m_folder / "tools/cmake") << "#!/bin/sh\n"
                                               "mkdir busy && sleep 0.1 && rmdir busy && mkdir -p build/host "
                                               "&& ln -sf /bin/true build/host/render\n";
    for (const char* script : {"tools/install", "tools/cmake"})
        ASSERT_EQ(0, chmod(Path(script).c_str(), 0755));
    // The first call runs in the background, and wait hands on its exit code, so both have to
    // succeed. The parentheses let the redirections of Render hold for both calls.
    const char both[] =
        "(export PIXORA_BUILD=build PATH=$PWD/tools:$PATH; ./render a b & ./render a b && wait $!)";
    EXPECT_EQ(Render("", both), 0) << m_errors;
}

}  // namespace
