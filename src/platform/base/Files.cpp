#include "platform/base/Files.h"

#include "platform/base/DiscImage.h"
#include "platform/base/FileCalls.h"
#include "platform/base/FileMemory.h"
#include "platform/base/FileWatch.h"
#include "platform/base/ReadCancellation.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <mutex>
#include <random>
#include <unordered_map>
#include <utility>

namespace platform {
namespace {

constexpr int64_t kBlockSize = 32 * 1024;  // of a disc: it can be read as a whole or not at all
constexpr int64_t kLongestCall = 1 << 20;  // a slow disk doesn't look like a dead one

int64_t Nanoseconds(const struct statx_timestamp& time) {
    return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

FileInfo::Kind KindOf(uint32_t mode) {
    if (S_ISREG(mode)) return FileInfo::kFile;
    if (S_ISDIR(mode)) return FileInfo::kFolder;
    if (S_ISLNK(mode)) return FileInfo::kLink;
    if (S_ISBLK(mode)) return FileInfo::kDevice;
    return FileInfo::kOther;
}

int GetFileInfoAt(int folder, const char* name, int flags, FileInfo& info) {
    const FileCall call(name);
    struct statx status;
    if (statx(folder, name, flags | AT_NO_AUTOMOUNT, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
        return errno;
    info.kind = KindOf(status.stx_mode);
    info.size = int64_t(status.stx_size);
    info.device = makedev(status.stx_dev_major, status.stx_dev_minor);
    info.number = status.stx_ino;
    info.created = status.stx_mask & STATX_BTIME ? Nanoseconds(status.stx_btime) : 0;
    info.modified = Nanoseconds(status.stx_mtime);
    return 0;
}

std::string FolderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    if (slash == std::string::npos) return ".";
    return slash ? path.substr(0, slash) : "/";
}

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};
using Folder = std::unique_ptr<DIR, CloseFolder>;

bool IsDotOrDotDot(const char* name) {
    return !std::strcmp(name, ".") || !std::strcmp(name, "..");
}

/// Deletes trees by descriptors, so that nobody can put a link in the way meanwhile.
class TreeDeleter {
public:
    explicit TreeDeleter(uint64_t device) : device_(device) {}

    void Delete(int parent, const char* name, int depth = 0) {
        FileInfo info;
        if (int error = GetFileInfoAt(parent, name, AT_SYMLINK_NOFOLLOW, info)) return Note(error);
        if (info.kind != FileInfo::kFolder) return Remove(parent, name, 0);
        if (info.device != device_) return Note(EXDEV);
        if (depth > kMaxDepth) return Note(ELOOP);
        Empty(parent, name, depth);
        Remove(parent, name, AT_REMOVEDIR);
    }

    int GetError() const { return error_; }

private:
    static constexpr int kMaxDepth = 500;  // each level holds a descriptor

    void Note(int error) {
        if (!error_) error_ = error;
    }

    void Remove(int parent, const char* name, int flags) {
        if (unlinkat(parent, name, flags) != 0) Note(errno);
    }

    void Empty(int parent, const char* name, int depth) {
        constexpr int flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
        int descriptor = openat(parent, name, flags);
        if (descriptor < 0 && errno == EACCES && fchmodat(parent, name, S_IRWXU, 0) == 0)
            descriptor = openat(parent, name, flags);
        if (descriptor < 0) return Note(errno);
        Folder folder(fdopendir(descriptor));
        if (!folder) {
            Note(errno);
            close(descriptor);
            return;
        }
        fchmod(descriptor, S_IRWXU);  // what stands in a locked folder can't be deleted
        std::vector<std::string> names;
        while (const dirent* entry = readdir(folder.get()))
            if (!IsDotOrDotDot(entry->d_name)) names.push_back(entry->d_name);
        for (const std::string& child : names) Delete(descriptor, child.c_str(), depth + 1);
    }

    uint64_t device_;
    int error_ = 0;
};

constexpr char kTemporaryPrefix[] = ".kavel-";

/// Short and of its own: the full name may already have the greatest length.
std::string MakeTemporaryName() {
    static std::atomic<unsigned> last = std::random_device()();
    return kTemporaryPrefix + std::to_string(++last);
}

/// Held while a file is written, for all to see who may delete it. The system takes it away with the program.
bool Lock(int descriptor) {
    return flock(descriptor, LOCK_EX | LOCK_NB) == 0;
}

/// What killed programs have left, mostly where files can't be nameless: it is hidden, and may be large. Its
/// age alone says little: a writer may be halted, and a server's clock wrong.
void DeleteLeftovers(const std::string& folder) {
    constexpr int64_t kDay = int64_t(86400) * 1'000'000'000;
    const int64_t now = std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
    std::vector<std::string> names;
    ListFolder(folder, names);
    for (const std::string& name : names) {
        const bool isOurs = name.starts_with(kTemporaryPrefix) &&
                            name.find_first_not_of("0123456789", strlen(kTemporaryPrefix)) == name.npos;
        const std::string path = folder + "/" + name;
        FileInfo info;
        if (isOurs && GetFileInfo(path, info, false) == 0 && info.kind == FileInfo::kFile &&
            info.modified < now - kDay) {
            const int file = open(path.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
            if (file >= 0 && Lock(file)) unlink(path.c_str());
            if (file >= 0) close(file);
        }
    }
}

std::string PathOfDescriptor(int descriptor) {
    return "/proc/self/fd/" + std::to_string(descriptor);
}

bool CanRead(int file, int64_t position) {
    const FileCall call(PathOfDescriptor(file));
    char byte;
    return pread(file, &byte, 1, position) == 1;
}

/// Where much can't be read, as at the edge of a worn disc, ever longer steps look for the end of it, because
/// each try takes seconds. Answers 0 when nothing can be read any more: the disc or the network is gone.
int64_t FindEndOfBadPlace(int file, int64_t start, int64_t end, int64_t limit) {
    const auto isCancelled = ReadCancellation::IsCancelled;
    const auto getBlockEnd = [&](int64_t at) { return std::min((at / kBlockSize + 1) * kBlockSize, limit); };
    posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);  // the system's memory says nothing about the disc
    int64_t next = end;
    while (end < limit && !isCancelled() && !CanRead(file, next)) {
        end = getBlockEnd(next);
        next = std::min(end + (end - start), limit - 1);
    }
    if (end >= limit)
        return CanRead(file, 0) || CanRead(file, start / 2) || FileWatch::CanReadFileBeside(file) ? end : 0;
    while (end < next && !isCancelled()) {
        const int64_t middle = end + (next - end) / 2;
        if (CanRead(file, middle))
            next = middle;
        else
            end = getBlockEnd(middle);
    }
    return end;
}

/// The first path is taken from that folder.
int RenameWithoutReplacingAt(int folder, const std::string& from, const std::string& to) {
    if (renameat2(folder, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return errno;
    // File systems without that call: a second name for the file fails when the place is taken, and those
    // without second names leave only the look beforehand.
    if (linkat(folder, from.c_str(), AT_FDCWD, to.c_str(), 0) == 0)
        return unlinkat(folder, from.c_str(), 0) == 0 ? 0 : errno;
    if (errno == EEXIST) return errno;
    FileInfo info;
    if (GetFileInfo(to, info, false) == 0) return EEXIST;
    return renameat(folder, from.c_str(), AT_FDCWD, to.c_str()) == 0 ? 0 : errno;
}

int CopyContents(const InputFile& in, OutputFile& out) {
    std::vector<uint8_t> block(1 << 20);
    for (int64_t position = 0;;) {
        size_t count = 0;
        if (int error = in.ReadAt(block.data(), block.size(), position, count)) return error;
        if (!count) return 0;
        if (int error = out.Write({block.data(), count})) return error;
        position += int64_t(count);
    }
}

int LookAt(const std::string& path, FileInfo& info, bool followLinks) {
    const int error = GetFileInfoAt(AT_FDCWD, path.c_str(), followLinks ? 0 : AT_SYMLINK_NOFOLLOW, info);
    if (error ? error != ENOTDIR : info.kind != FileInfo::kFile) return error;
    const std::optional<DiscImageItem> item = FindInDiscImage(path);
    if (!item) return error;
    if (error && GetFileInfoAt(AT_FDCWD, item->image.c_str(), 0, info) != 0) return error;
    info.kind = item->isFolder ? FileInfo::kFolder : FileInfo::kFile;
    info.size = item->length;
    if (error) info.number = info.number << 32 | uint64_t(item->offset) >> 11;  // sectors
    return 0;
}

int List(const std::string& path, std::vector<std::string>& names, size_t limit) {
    std::optional<FileCall> call(path);
    const Folder folder(opendir(path.c_str()));
    int error = folder ? 0 : errno;
    call.reset();
    if (error == ENOTDIR) return ListDiscImageFolder(path, names, limit);
    call.emplace(path);
    struct stat status;
    const bool isOpenToAll =
        !error && fstat(dirfd(folder.get()), &status) == 0 && (status.st_mode & 0111) == 0111;
    if (!error && !isOpenToAll && faccessat(dirfd(folder.get()), ".", X_OK, AT_EACCESS) != 0) error = errno;
    if (error) return error;
    names.clear();
    while (names.size() < limit) {
        call.emplace(path);
        errno = 0;
        const dirent* entry = readdir(folder.get());
        error = errno;
        if (!entry) break;
        if (!IsDotOrDotDot(entry->d_name)) names.push_back(entry->d_name);
    }
    std::sort(names.begin(), names.end());
    return error;
}

int Make(const std::string& path) {
    const auto make = [&] {
        const FileCall call(path);
        return mkdir(path.c_str(), 0777) == 0 ? 0 : errno;
    };
    int error = make();
    if (error == ENOENT && path.find('/', 1) != std::string::npos) {
        if (int above = Make(FolderOf(path))) return above;
        error = make();
    }
    FileInfo info;
    if (error && LookAt(path, info, true) == 0 && info.kind == FileInfo::kFolder) return 0;
    return error;
}

constexpr int kNoAnswer = ENODEV;

/// What the disks have told other threads. The main thread takes it when one is slow to tell again.
template <class Answer>
class LastAnswers {
public:
    void Note(const std::string& path, const Answer& answer) {
        constexpr size_t kMany = 20'000;
        const std::lock_guard lock(mutex_);
        if (answers_.size() >= kMany) answers_.clear();
        answers_.insert_or_assign(path, answer);
    }

    template <class Function>
    std::optional<Answer> Ask(const std::string& path, Function ask) {
        const auto answer = AskDisk(path, [this, path, ask] {
            const Answer given = ask();
            if (!IsMainThread()) Note(path, given);
            return given;
        });
        if (answer || IsSilent(FindOtherDisk(path))) return answer;
        const std::lock_guard lock(mutex_);
        const auto last = answers_.find(path);
        return last == answers_.end() ? std::nullopt : std::optional(last->second);
    }

private:
    std::mutex mutex_;
    std::unordered_map<std::string, Answer> answers_;
};

}  // namespace

int GetFileInfo(const std::string& path, FileInfo& info, bool followLinks) {
    using Answers = LastAnswers<std::pair<int, FileInfo>>;
    static Answers &files = *new Answers, &links = *new Answers;  // for threads that may never end
    FileMemory* const memory = FileMemory::Get();
    std::optional<FileMemory::Look> answer = memory ? memory->FindLook(path, followLinks) : std::nullopt;
    if (!answer) {
        answer = (followLinks ? files : links).Ask(path, [=] {
            FileInfo found{};
            const int error = LookAt(path, found, followLinks);
            return std::pair(error, found);
        });
        if (answer && memory && !MayServerBeAway(answer->first)) memory->AddLook(path, followLinks, *answer);
    }
    if (answer && answer->first == 0) info = answer->second;
    return answer ? answer->first : kNoAnswer;
}

int ListFolder(const std::string& path, std::vector<std::string>& names, size_t limit) {
    auto answer = AskDisk(path, [=] {
        std::vector<std::string> found;
        const int error = List(path, found, limit);
        return std::pair(error, std::move(found));
    });
    if (answer) names = std::move(answer->second);
    return answer ? answer->first : kNoAnswer;
}

bool AcceptsNewFiles(const std::string& folder) {
    static auto& folders = *new LastAnswers<bool>;
    const auto ask = [=] {
        const FileCall call(folder);
        return faccessat(AT_FDCWD, folder.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
    };
    return folders.Ask(folder, ask).value_or(false);
}

int MakeFolder(const std::string& path) {
    return AskDisk(path, [=] { return Make(path); }).value_or(kNoAnswer);
}

int DeleteTree(const std::string& path) {
    FileInfo info;
    if (int error = GetFileInfo(path, info, false)) return error;
    TreeDeleter deleter(info.device);
    deleter.Delete(AT_FDCWD, path.c_str());
    return deleter.GetError();
}

int RenameWithoutReplacing(const std::string& from, const std::string& to) {
    return RenameWithoutReplacingAt(AT_FDCWD, from, to);
}

int MoveFile(const std::string& from, const std::string& to) {
    const int error = RenameWithoutReplacing(from, to);
    if (error != EXDEV) return error;
    InputFile in;
    OutputFile out;
    if (int failure = in.Open(from)) return failure;
    if (int failure = out.Create(to)) return failure;
    if (int failure = CopyContents(in, out)) return failure;
    if (int failure = out.Commit(false)) return failure;
    struct stat status;
    if (stat(from.c_str(), &status) == 0) {
        const timespec times[] = {status.st_atim, status.st_mtim};
        utimensat(AT_FDCWD, to.c_str(), times, 0);
        chmod(to.c_str(), status.st_mode & 0777);
    }
    return unlink(from.c_str()) == 0 ? 0 : errno;
}

struct OpenFile {
    OpenFile() = default;
    ~OpenFile() {
        if (descriptor >= 0) close(descriptor);
    }
    OpenFile(const OpenFile&) = delete;

    int Look(FileInfo& now) const { return GetFileInfoAt(descriptor, "", AT_EMPTY_PATH, now); }
    int64_t MeasureUpTo(int64_t end) const { return std::clamp<int64_t>(end - start, 0, maxLength); }
    /// The end of a block device (a disc) is found by going there; its status says 0.
    int64_t Measure() const { return MeasureUpTo(lseek(descriptor, 0, SEEK_END)); }

    int descriptor = -1;
    FileInfo info = {};                        // when it was opened
    int64_t start = 0, maxLength = INT64_MAX;  // of a file inside a disc image
    std::optional<int64_t> length = {};        // for those who work with a FileMemory
};

static int OpenAnew(const std::string& path, OpenFile& file) {
    // Without O_NONBLOCK a pipe that nobody writes to would never open.
    constexpr int kFlags = O_RDONLY | O_CLOEXEC | O_NONBLOCK;
    const auto openAt = [](const std::string& place) {
        const FileCall call(place);
        return open(place.c_str(), kFlags);
    };
    file.descriptor = openAt(path);
    std::optional<DiscImageItem> item;
    if (file.descriptor < 0 && errno == ENOTDIR && (item = FindInDiscImage(path))) {
        if (item->isFolder) return EISDIR;
        file.descriptor = openAt(item->image);
        file.start = item->offset;
        file.maxLength = item->length;
    }
    if (file.descriptor < 0) return errno;
    const FileCall call(path);
    FileMemory* const memory = FileMemory::Get();
    const auto known = memory && !item ? memory->FindLook(path, true) : std::nullopt;
    if (known && known->first == 0 && known->second.kind == FileInfo::kFile)  // images look like folders
        file.info = known->second;
    else if (const int error = file.Look(file.info))
        return error;
    if (file.info.kind == FileInfo::kFolder) return EISDIR;
    if (file.info.kind != FileInfo::kFile && file.info.kind != FileInfo::kDevice) return EINVAL;
    if (!memory) return 0;
    if (file.info.kind == FileInfo::kDevice) {
        file.length = file.Measure();
    } else {
        file.maxLength = std::min(file.maxLength, file.info.size);
        file.length = file.MeasureUpTo(file.info.size);
    }
    return 0;
}

int InputFile::Open(const std::string& path) {
    Close();
    FileMemory* const memory = FileMemory::Get();
    std::shared_ptr<const OpenFile> file = memory ? memory->FindFile(path) : nullptr;
    if (!file) {
        const auto opened = std::make_shared<OpenFile>();
        if (const int error = OpenAnew(path, *opened)) return error;
        file = opened;
        if (memory) memory->AddFile(path, file);
    }
    path_ = path;
    file_ = std::move(file);
    mayRetry_ = true;
    unreadable_ = 0;
    FileWatch::Look(path_, file_->info);
    return 0;
}

void InputFile::Close() {
    if (!file_) return;
    const FileCall call(path_);
    FileInfo info;
    if (!file_->length && FileWatch::IsWatching() && file_->Look(info) == 0) FileWatch::Look(path_, info);
    file_ = nullptr;
}

int64_t InputFile::GetLength() const {
    if (!file_) return 0;
    const FileCall call(path_);
    return file_->length ? *file_->length : file_->Measure();
}

int InputFile::ReadAt(void* buffer, size_t count, int64_t position, size_t& read) const {
    read = 0;
    if (position < 0) return EINVAL;
    if (ReadCancellation::IsCancelled()) return ECANCELED;
    if (unreadable_ == SIZE_MAX) return EIO;  // also where a place was taken for a bad one before
    if (!file_) return EBADF;
    count = size_t(std::clamp<int64_t>(file_->maxLength - position, 0, int64_t(count)));
    bool isRetry = false;
    while (read < count) {
        const int64_t at = position + int64_t(read);
        const FileWatch::BadPlace bad = FileWatch::FindBadPlace(path_, at);
        const int64_t end = bad.start > at ? bad.start : bad.end;
        const size_t wanted = size_t(std::min({int64_t(count - read), end - at, kLongestCall}));
        if (bad.start <= at) {
            std::memset(static_cast<char*>(buffer) + read, 0, wanted);
            read += wanted;
            continue;
        }
        const ssize_t got = [&] {
            const FileCall call(path_);
            return pread(file_->descriptor, static_cast<char*>(buffer) + read, wanted, file_->start + at);
        }();
        if (got == 0) return at < std::min(file_->info.size, file_->maxLength) ? EIO : 0;
        if (got > 0) {
            read += size_t(got);
            isRetry = false;
            unreadable_ = 0;
        } else if (errno != EINTR) {
            if (isRetry) mayRetry_ = false;
            if (errno != EIO) return errno;
            isRetry = mayRetry_;
            if (isRetry) continue;
            constexpr size_t kMuch = 128 * 1024;
            const size_t lost = GetBlockRest(at);
            if (lost == 0 || !FileWatch::NoteUnreadable(path_)) return EIO;
            const int64_t limit = file_->start + std::min(bad.start, GetLength());
            int64_t badEnd = file_->start + at + int64_t(lost);
            const size_t run = unreadable_ += lost;
            if (run > kMuch || badEnd >= limit)
                badEnd = FindEndOfBadPlace(file_->descriptor, badEnd - int64_t(run), badEnd, limit);
            if (ReadCancellation::IsCancelled()) return ECANCELED;
            if (badEnd == 0) {
                unreadable_ = SIZE_MAX;  // the disc or the network is gone
                return EIO;
            }
            FileWatch::NoteBadPlace(path_, {at, badEnd - file_->start});
        }
    }
    return 0;
}

/// How much of a disc's block lies behind this position.
size_t InputFile::GetBlockRest(int64_t position) const {
    const int64_t rest = kBlockSize - (file_->start + position) % kBlockSize;
    return size_t(std::clamp<int64_t>(GetLength() - position, 0, rest));
}

int ReadWholeFile(const std::string& path, std::vector<uint8_t>& bytes, size_t limit) {
    InputFile file;
    if (int error = file.Open(path)) return error;
    const uint64_t length = uint64_t(file.GetLength());
    if (length > limit) return EFBIG;
    bytes.resize(length);
    size_t read = 0;
    const int error = file.ReadAt(bytes.data(), bytes.size(), 0, read);
    bytes.resize(read);
    return error;
}

int OutputFile::Create(const std::string& path) {
    Discard();
    DeleteLeftovers(FolderOf(path));
    path_ = path;
    position_ = sentToDisk_ = 0;
    const FileCall call(path);
    // Whoever may not read the old file must not read the new one while it is written.
    struct stat old;
    const mode_t mode = lstat(path.c_str(), &old) == 0 && S_ISREG(old.st_mode) ? old.st_mode & 0777 : 0666;
    folder_ = open(FolderOf(path).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (folder_ < 0) return errno;
    descriptor_ = openat(folder_, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, mode);
    if (descriptor_ >= 0 && access(PathOfDescriptor(descriptor_).c_str(), F_OK) == 0) {
        Lock(descriptor_);  // it has a name for a moment when it replaces another
        return 0;
    }
    if (descriptor_ >= 0) close(descriptor_);
    do {
        temporaryName_ = MakeTemporaryName();
        descriptor_ = openat(folder_, temporaryName_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    } while (descriptor_ < 0 && errno == EEXIST);
    if (descriptor_ >= 0) {
        Lock(descriptor_);
        return 0;
    }
    temporaryName_.clear();
    return errno;
}

std::string OutputFile::GetPath() const {
    const FileCall call(path_);
    if (access(FolderOf(path_).c_str(), F_OK) == 0) return path_;
    std::error_code error;
    const std::string moved = std::filesystem::read_symlink(PathOfDescriptor(folder_), error);
    return access(moved.c_str(), F_OK) == 0 ? moved + "/" + path_.substr(path_.rfind('/') + 1) : path_;
}

int OutputFile::Write(std::span<const uint8_t> bytes) {
    if (const int error = WriteAt(bytes, position_)) return error;
    position_ += int64_t(bytes.size());
    // Large files go to the disk while they grow, so that Commit doesn't have to wait for gigabytes.
    constexpr int64_t kStep = 16 << 20;
    if (position_ - sentToDisk_ >= kStep) {
        const FileCall call(path_);
        sync_file_range(descriptor_, sentToDisk_, position_ - sentToDisk_, SYNC_FILE_RANGE_WRITE);
        sentToDisk_ = position_;
    }
    return 0;
}

int OutputFile::WriteAt(std::span<const uint8_t> bytes, int64_t position) {
    for (size_t written = 0; written < bytes.size();) {
        const FileCall call(path_);
        const ssize_t count =
            pwrite(descriptor_, &bytes[written], std::min(bytes.size() - written, size_t(kLongestCall)),
                   position + int64_t(written));
        if (count > 0)
            written += size_t(count);
        else if (count == 0 || errno != EINTR)
            return count == 0 ? EIO : errno;
    }
    return 0;
}

int OutputFile::LinkTo(int folder, const std::string& path) const {
    const std::string self = PathOfDescriptor(descriptor_);
    return linkat(AT_FDCWD, self.c_str(), folder, path.c_str(), AT_SYMLINK_FOLLOW) == 0 ? 0 : errno;
}

int OutputFile::TakeName(const std::string& path, bool replace) {
    struct stat old;
    if (!replace || lstat(path.c_str(), &old) != 0 || !S_ISREG(old.st_mode))
        return temporaryName_.empty() ? LinkTo(AT_FDCWD, path)
                                      : RenameWithoutReplacingAt(folder_, temporaryName_, path);
    fchmod(descriptor_, old.st_mode & 0777);
    while (temporaryName_.empty()) {
        const std::string name = MakeTemporaryName();
        const int error = LinkTo(folder_, name);
        if (error && error != EEXIST) return error;
        if (!error) temporaryName_ = name;
    }
    return renameat(folder_, temporaryName_.c_str(), AT_FDCWD, path.c_str()) == 0 ? 0 : errno;
}

int OutputFile::CommitAs(const std::string& path, bool replace) {
    if (descriptor_ < 0) return EBADF;
    const int error = [&] {
        const FileCall call(path, FileCall::kFlush);
        return fsync(descriptor_) == 0 ? TakeName(path, replace) : errno;
    }();
    if (error == EEXIST || (replace && MayTakeOtherName(error))) return error;
    if (!error) temporaryName_.clear();
    Discard();
    if (error) return error;
    const int folder = open(FolderOf(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder >= 0) {
        const FileCall call(path, FileCall::kFlush);
        fsync(folder);
        close(folder);
    }
    return 0;
}

void OutputFile::Discard() {
    const FileCall call(path_);
    if (!temporaryName_.empty()) unlinkat(folder_, temporaryName_.c_str(), 0);
    temporaryName_.clear();
    for (int* const descriptor : {&descriptor_, &folder_})
        if (const int open = std::exchange(*descriptor, -1); open >= 0) close(open);
}

int ReplaceFile(const std::string& path, std::span<const uint8_t> bytes) {
    const std::unique_ptr<char, void (*)(void*)> target(realpath(path.c_str(), nullptr), std::free);
    if (!target && errno == ENOENT) unlink(path.c_str());  // a link that leads nowhere
    OutputFile file;
    if (int error = file.Create(target ? target.get() : path)) return error;
    if (int error = file.Write(bytes)) return error;
    return file.Commit();
}

}  // namespace platform
