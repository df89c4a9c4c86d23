/*
 * Keeps settings in a text file laid out like a Windows registry export and looks values up by key
 * and name. Reads load the whole file without a lock. Writes and deletions go through ChangeLines,
 * which takes a lock, reads the lines afresh, lets a callback edit them and has WriteLines put a
 * finished file in place of the old one. Lines keep their ends and whatever else they contain, so
 * parts that a change does not touch survive it. Nothing is cached between calls.
 */
#include "platform/config_store.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <locale>
#include <vector>

namespace pixora::platform {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view kFirstLine = "Windows Registry Editor Version 5.00";
constexpr mode_t kReadableByAll = 0644;

using Lines = std::vector<std::string>;  // each with its line end

class File {
public:
    // O_CLOEXEC keeps the descriptor out of programs that this process starts; one that inherited
    // the lock file would go on holding the lock.
    File(const fs::path& path, int flags, mode_t mode = 0)
        : m_nFile(open(path.c_str(), flags | O_CLOEXEC, mode)) {}
    ~File() {
        if (m_nFile >= 0) close(m_nFile);
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    explicit operator bool() const { return m_nFile >= 0; }
    int Handle() const { return m_nFile; }

private:
    int m_nFile;
};

// Empty when the user has no configuration folder.
fs::path StorePath() {
    const auto variable = [](const char* name) {
        const char* value = std::getenv(name);
        return fs::path(value ? value : "");
    };
    // This variable names the file itself and may be relative, while the folders below are passed
    // over unless they are absolute.
    if (fs::path path = variable("PIXORA_REGISTRY"); !path.empty()) return path;
    fs::path folder = variable("XDG_CONFIG_HOME");
    if (!folder.is_absolute()) {
        folder = variable("HOME");
        if (!folder.is_absolute()) return {};
        folder /= ".config";
    }
    return folder / "pixora/registry.reg";
}

// Registry editors write UTF-16 with the lower byte first.
bool ToUtf8(std::string& content) {
    // The caller has seen the two-byte mark, so the size is at least 2 and the subtraction cannot
    // wrap. 10 bytes give 10 / 2 - 1 = 4 units.
    std::u16string units(content.size() / 2 - 1, u'\0');
    std::memcpy(units.data(), content.data() + 2, units.size() * 2);
    // Three bytes for each unit are enough: a single unit needs at most 3 in UTF-8, and a
    // surrogate pair 4 for its two units.
    std::u8string text(units.size() * 3, u8'\0');
    const auto& converter =
        std::use_facet<std::codecvt<char16_t, char8_t, std::mbstate_t>>(std::locale::classic());
    std::mbstate_t state{};
    const char16_t* read = nullptr;
    char8_t* written = nullptr;
    const auto result = converter.out(state, units.data(), units.data() + units.size(), read, text.data(),
                                      text.data() + text.size(), written);
    content.assign(text.data(), written);
    return result == std::codecvt_base::ok;
}

// Answers errno, and 0 with no lines for a missing file.
int ReadLines(const fs::path& path, Lines& lines) {
    const File file(path, O_RDONLY);
    // A first write can thus start from no lines. The empty path from StorePath ends here as well,
    // since opening it gives ENOENT.
    if (!file) return errno == ENOENT ? 0 : errno;
    std::string content;
    char buffer[4096];
    ssize_t count;
    while ((count = read(file.Handle(), buffer, sizeof(buffer))) > 0) content.append(buffer, count);
    if (count < 0) return errno;

    // Failing here also stops ChangeLines, so a file that cannot be decoded is not replaced. A
    // decoded one is written back as UTF-8 by the next change.
    if (content.starts_with("\xFF\xFE") && !ToUtf8(content)) return EILSEQ;
    if (content.starts_with(kByteOrderMark)) content.erase(0, kByteOrderMark.size());
    for (size_t begin = 0; begin < content.size();) {
        // Without another line feed, find gives npos and min picks the last byte: "a\nbc" is split
        // into "a\n" and "bc".
        const size_t end = std::min(content.find('\n', begin), content.size() - 1) + 1;
        lines.push_back(content.substr(begin, end - begin));
        begin = end;
    }
    return 0;
}

std::string_view Trim(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    const size_t begin = text.find_first_not_of(kBlanks);
    if (begin == std::string_view::npos) return {};
    return text.substr(begin, text.find_last_not_of(kBlanks) - begin + 1);
}

bool SameName(std::string_view a, std::string_view b) {
    // Folds A to Z alone, whatever the locale; other letters have to match byte for byte.
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::string_view WithoutFinalBackslash(std::string_view key) {
    if (key.ends_with('\\')) key.remove_suffix(1);
    return key;
}

// The key that a line such as [HKEY_CURRENT_USER\Name] opens.
std::optional<std::string_view> KeyOf(std::string_view line) {
    line = Trim(line);
    if (!line.starts_with('[') || !line.ends_with(']')) return std::nullopt;
    return WithoutFinalBackslash(line.substr(1, line.size() - 2));
}

// TakeQuoted undoes this: C:\a is stored as "C:\\a".
std::string Quote(std::string_view text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '\\' || c == '"') quoted += '\\';
        quoted += c;
    }
    return quoted + '"';
}

// Takes a quoted text off the front.
std::optional<std::string> TakeQuoted(std::string_view& from) {
    if (!from.starts_with('"')) return std::nullopt;
    std::string text;
    for (size_t i = 1; i < from.size(); ++i) {
        if (from[i] == '"') {
            from = Trim(from.substr(i + 1));
            return text;
        }
        // The character behind a backslash is taken as it stands, so \" does not end the text. A
        // backslash at the very end leaves the quotes open, which counts as no text.
        if (from[i] == '\\' && ++i == from.size()) break;
        text += from[i];
    }
    return std::nullopt;
}

// What stands behind the equals sign, if the line holds the value of this name.
std::optional<std::string_view> DataOf(std::string_view line, std::string_view name) {
    line = Trim(line);
    if (line.starts_with('@')) {
        // The sign @ marks the value without a name, which callers ask for with an empty name.
        if (!name.empty()) return std::nullopt;
        line = Trim(line.substr(1));
    } else {
        // TakeQuoted also shortens line, which then has to begin with the equals sign.
        const auto quoted = TakeQuoted(line);
        if (!quoted || name.empty() || !SameName(*quoted, name)) return std::nullopt;
    }
    if (!line.starts_with('=')) return std::nullopt;
    return Trim(line.substr(1));
}

struct Place {
    std::optional<size_t> value;   // the value's line
    std::optional<size_t> behind;  // where a new value of the key goes
};

// As when the file is imported, the last of several equal values counts.
Place Find(const Lines& lines, std::string_view key, std::string_view name) {
    Place place;
    bool inside = false;
    for (size_t i = 0; i < lines.size(); ++i) {
        if (const auto opened = KeyOf(lines[i])) inside = SameName(*opened, WithoutFinalBackslash(key));
        const std::string_view line = Trim(lines[i]);
        if (!inside || line.empty() || line.starts_with(';'))
            continue;  // a comment may belong to the next key
        // The key's own line counts too, so a key without values still has a place. For [A],
        // "x"="1", an empty line and [B], behind is 2 and a new value of A lands above the empty
        // line.
        place.behind = i + 1;
        if (DataOf(lines[i], name)) place.value = i;
    }
    return place;
}

std::optional<std::string> ReadData(std::string_view key, std::string_view name) {
    Lines lines;
    // Works without the lock, since rename swaps whole files and a reader gets the old or the new
    // one. A store that cannot be read counts as one without the value.
    if (ReadLines(StorePath(), lines) != 0) return std::nullopt;
    const Place place = Find(lines, key, name);
    if (!place.value) return std::nullopt;
    return std::string(*DataOf(lines[*place.value], name));
}

// The caller holds the lock, so two changes cannot meet at the .new name. The store stays as it
// was until the rename, whatever fails before.
int WriteLines(const fs::path& path, const Lines& lines) {
    struct stat earlier;
    const bool exists = stat(path.c_str(), &earlier) == 0;
    const fs::path finished = path.native() + ".new";
    unlink(finished.c_str());  // left by a writer that was killed
    {
        const File file(finished, O_WRONLY | O_CREAT | O_EXCL, kReadableByAll);
        if (!file) return errno;
        // Carries the old permissions over, which the umask may have cut at creation; the mask
        // drops the file type from st_mode.
        if (exists && fchmod(file.Handle(), earlier.st_mode & 07777) != 0) return errno;
        std::string content;
        for (const std::string& line : lines) content += line;
        // One write may take fewer bytes than it is given, so it goes on from where the last one
        // ended.
        for (size_t done = 0; done < content.size();) {
            const ssize_t count = write(file.Handle(), content.data() + done, content.size() - done);
            if (count < 0) return errno;
            done += static_cast<size_t>(count);
        }
        // The bytes must reach the disk before the store's name points to them, or a power cut
        // could leave an empty or partial store.
        if (fsync(file.Handle()) != 0) return errno;
    }
    return std::rename(finished.c_str(), path.c_str()) == 0 ? 0 : errno;
}

// Runs the change on the file's lines while no other process can change them. Answers errno.
template <class Change>
int ChangeLines(Change change) {
    fs::path path = StorePath();
    if (path.empty()) return ENOENT;
    std::error_code error;
    if (fs::exists(path, error)) path = fs::canonical(path, error);  // replace the file, not a link to it
    if (!error && path.has_parent_path()) fs::create_directories(path.parent_path(), error);
    if (error) return error.value();
    // The store itself cannot carry the lock, because each change puts another file in its place.
    const File lock(path.native() + ".lock", O_RDWR | O_CREAT, kReadableByAll);
    if (!lock) return errno;
    // The lock is held until its File is destroyed on return, after the new store is in place. A
    // signal can interrupt the wait, hence the retry on EINTR.
    while (flock(lock.Handle(), LOCK_EX) != 0) {
        if (errno != EINTR) return errno;
    }
    Lines lines;
    // Has to be read under the lock, so that the change builds on what the last writer left.
    if (const int failure = ReadLines(path, lines)) return failure;
    return change(lines) ? WriteLines(path, lines) : 0;
}

HRESULT ToResult(int error) {
    if (error == 0) return S_OK;
    // Other errors share the second code, among them ENOENT for a user without a configuration
    // folder and EILSEQ for text that cannot be decoded.
    const bool denied = error == EACCES || error == EPERM || error == EROFS;
    return MakeResult(denied ? 0x80070005 : 0x8007001D);
}

bool FitsOneLine(std::string_view text) {
    // The explicit length keeps the zero byte in the set, where it would otherwise end the string.
    return text.find_first_of({"\r\n\0", 3}) == std::string_view::npos;
}

}  // namespace

std::optional<int32_t> ReadConfigNumber(std::string_view key, std::string_view name) {
    constexpr std::string_view kType = "dword:";
    const auto data = ReadData(key, name);
    if (!data || !SameName(data->substr(0, kType.size()), kType)) return std::nullopt;
    uint32_t number = 0;
    const char* end = data->data() + data->size();
    // Hexadecimal digits without a prefix: dword:000000ff gives 255, and dword:ffffffff gives -1
    // after the cast. A number beyond 32 bits or text behind the digits gives no result.
    const auto [rest, error] = std::from_chars(data->data() + kType.size(), end, number, 16);
    if (error != std::errc{} || rest != end) return std::nullopt;
    return static_cast<int32_t>(number);
}

std::optional<std::string> ReadConfigText(std::string_view key, std::string_view name) {
    const auto data = ReadData(key, name);
    if (!data) return std::nullopt;
    std::string_view rest = *data;
    auto text = TakeQuoted(rest);
    // After TakeQuoted, rest holds what follows the closing quote; anything there means that the
    // data is not a plain text.
    return rest.empty() ? text : std::nullopt;
}

HRESULT WriteConfigText(std::string_view key, std::string_view name, std::string_view text) {
    if (!FitsOneLine(key) || !FitsOneLine(name) || !FitsOneLine(text)) return E_INVALIDARG;
    return ToResult(ChangeLines([&](Lines& lines) {
        const std::string end = !lines.empty() && lines[0].ends_with("\r\n") ? "\r\n" : "\n";
        if (lines.empty()) lines.push_back(std::string(kFirstLine) + end);
        // A last line without its end would run together with the line added behind it.
        if (!lines.back().ends_with('\n')) lines.back() += end;

        const std::string value = (name.empty() ? "@" : Quote(name)) + '=' + Quote(text) + end;
        const Place place = Find(lines, key, name);
        if (place.value) {
            // A long hex value goes on in the next line after a backslash.
            size_t last = *place.value;
            while (Trim(lines[last]).ends_with('\\') && last + 1 < lines.size()) ++last;
            lines.erase(lines.begin() + *place.value, lines.begin() + last);
            lines[*place.value] = value;
        } else if (place.behind) {
            lines.insert(lines.begin() + *place.behind, value);
        } else {
            if (!Trim(lines.back()).empty()) lines.push_back(end);
            lines.push_back('[' + std::string(WithoutFinalBackslash(key)) + ']' + end);
            lines.push_back(value);
        }
        return true;
    }));
}

HRESULT DeleteConfigKey(std::string_view key) {
    key = WithoutFinalBackslash(key);
    if (key.empty()) return E_FAIL;
    const auto erase = [key](Lines& lines) {
        bool inside = false;
        return std::erase_if(lines, [&](const std::string& line) {
                   if (const auto opened = KeyOf(line)) {
                       // Takes the key and the keys below it: A\B matches [A\B] and [A\B\C], but
                       // not [A\BC], where no backslash follows.
                       inside = SameName(opened->substr(0, key.size()), key) &&
                                (opened->size() == key.size() || (*opened)[key.size()] == '\\');
                   }
                   return inside && !Trim(line).starts_with(';');
               }) > 0;
    };
    // Where nothing has to go, nothing may need to be writable.
    Lines lines;
    // This trial edits a copy of its own, and the real change searches again under the lock. If
    // reading fails, ChangeLines runs into the error and reports it.
    if (ReadLines(StorePath(), lines) == 0 && !erase(lines)) return S_OK;
    return ToResult(ChangeLines(erase));
}

}  // namespace pixora::platform
