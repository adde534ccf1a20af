// The beginning of the AppImage: mounts the squashfs image behind this executable, or unpacks it once into the user's
// cache where FUSE is missing, and becomes the image's AppRun.
#define _GNU_SOURCE
#include <squashfuse/config.h>  // tells the others the version of FUSE

#include <dirent.h>
#include <elf.h>
#include <errno.h>
#include <fcntl.h>
#include <fuse3/fuse_lowlevel.h>
#include <limits.h>
#include <poll.h>
#include <pthread.h>
#include <squashfuse/ll.h>
#include <squashfuse/squashfuse.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zstd.h>

// The image is packed with zstd. Defining the library's table of codecs here keeps four others out of the executable.
static sqfs_err unzstd(void* in, size_t size, void* out, size_t* out_size) {
    // *out_size comes in as the room in `out` and leaves as the number of bytes unpacked.
    const size_t got = ZSTD_decompress(out, *out_size, in, size);
    if (ZSTD_isError(got)) return SQFS_ERR;
    *out_size = got;
    return SQFS_OK;
}
sqfs_decompressor sqfs_decompressor_get(sqfs_compression_type type) { return type == ZSTD_COMPRESSION ? unzstd : NULL; }
char* sqfs_compression_name(sqfs_compression_type type) { return type == ZSTD_COMPRESSION ? "zstd" : "?"; }
void sqfs_compression_supported(sqfs_compression_type* types) { types[0] = ZSTD_COMPRESSION; }

static const char own_path[] = "/proc/self/exe";
// Set once in main, before any fork or thread; zero means that the size could not be read.
static size_t image_offset;

// The image begins where the executable ends.
static size_t executable_size(void) {
    // Takes the table of section headers to be the last thing in the executable: a table at
    // 100,000 with 30 entries of 64 bytes puts the image at 101,920. A failed or short read gives
    // zero, and main stops on it.
    Elf64_Ehdr header;
    const int fd = open(own_path, O_RDONLY | O_CLOEXEC);
    if (fd < 0) return 0;
    const ssize_t got = read(fd, &header, sizeof header);
    close(fd);
    return got == sizeof header ? header.e_shoff + (size_t)header.e_shentsize * header.e_shnum : 0;
}

// What the application holds open while it runs: the pipe to the mount's server, or the lock of the unpacked folder.
static void hand_over(int fd) {
    // The number is of use only if the descriptor outlives execv, so those passed here are opened
    // without close-on-exec.
    char number[16];
    snprintf(number, sizeof number, "%d", fd);
    setenv("SORVELA_PACKAGE_FD", number, 1);
}

// ---- mounted ----

// libsquashfuse is not made for threads, but its inode numbers hold no state: every thread has a handle of its own.
enum { thread_count = 6, kept_blocks = 64 };
static int image_fd;
// Filled by answer_requests at the start of each thread, before it takes a request.
static _Thread_local sqfs_ll handle;
// The linker's --wrap option sends calls of fuse_req_userdata to this name. So the library's
// operations get the handle of the thread they run in, and the session itself needs no user data.
void* __wrap_fuse_req_userdata(fuse_req_t request) {
    (void)request;
    return &handle;
}

// Libraries are read in small pieces, by many processes: a block is unpacked once for all of them.
static struct block {
    // Zero marks a slot that is empty or whose reading failed; FUSE gives no file that number.
    fuse_ino_t inode;
    // `number` is the block's place in its file; `used` is the value of `uses` when it was last
    // taken.
    uint64_t number, used;
    size_t size;
    char* data;
    // A slot is not given to another block while it has readers. It can be found before it is
    // ready; whoever finds it then waits.
    int ready, readers;
} blocks[kept_blocks];
static uint64_t uses;
// Guards the slots' fields and `uses`. The bytes are copied without it: the count of readers keeps
// them in place.
static pthread_mutex_t blocks_lock = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t blocks_changed = PTHREAD_COND_INITIALIZER;

// Answers a slot with the caller already counted among its readers, and the caller must take
// itself off. On failure the slot has size 0, so there is always something to return.
static struct block* take_block(fuse_ino_t number, sqfs_inode* inode, uint64_t index) {
    pthread_mutex_lock(&blocks_lock);
    struct block* oldest = NULL;
    for (struct block* at = blocks; at < blocks + kept_blocks; at++) {
        if (at->inode == number && at->number == index) {
            // Counted before the wait, so that the slot cannot be given away in the meantime.
            at->readers++;
            at->used = ++uses;
            while (!at->ready) pthread_cond_wait(&blocks_changed, &blocks_lock);
            pthread_mutex_unlock(&blocks_lock);
            return at;
        }
        // Of the slots nobody reads, the one taken longest ago is used again.
        if (at->readers == 0 && (!oldest || at->used < oldest->used)) oldest = at;
    }
    // There are more blocks than threads, so one was free.
    const size_t block_size = handle.fs.sb.block_size;
    // A slot's memory is allocated at its first use and then kept. If that fails, the block counts
    // as unreadable, and a later use of the slot tries again.
    if (!oldest->data) oldest->data = malloc(block_size);
    *oldest = (struct block){number, index, ++uses, 0, oldest->data, 0, 1};
    // The unpacking runs without the lock, so threads that need other blocks go on. Those that
    // want this one find it marked as not ready.
    pthread_mutex_unlock(&blocks_lock);

    sqfs_off_t size = block_size;
    const sqfs_err error =
        oldest->data ? sqfs_read_range(&handle.fs, inode, index * block_size, &size, oldest->data) : SQFS_ERR;

    pthread_mutex_lock(&blocks_lock);
    // The last block of a file is usually shorter than the rest, so the size is kept with it.
    oldest->size = error ? 0 : size;
    // The next request then tries again instead of finding the failure. Threads already waiting
    // keep their pointer and see size 0.
    if (error) oldest->inode = 0;
    oldest->ready = 1;
    // Wakes all, since the waiting threads may want different blocks; each looks again at its own.
    pthread_cond_broadcast(&blocks_changed);
    pthread_mutex_unlock(&blocks_lock);
    return oldest;
}

static void read_file(fuse_req_t request, fuse_ino_t number, size_t size, off_t offset, struct fuse_file_info* file) {
    sqfs_inode* inode = (sqfs_inode*)(intptr_t)file->fh;
    const uint64_t end = inode->xtra.reg.file_size, block_size = handle.fs.sb.block_size;
    // A request is cut at the end of the file: 8,192 bytes at 299,000 in a file of 300,000 become
    // 1,000. At or past the end the answer is empty, not an error.
    if ((uint64_t)offset >= end)
        size = 0;
    else if (size > end - offset)
        size = end - offset;
    // One byte more, so that an empty answer isn't taken for a failed malloc.
    char* answer = malloc(size + 1);
    size_t done = 0;
    while (answer && done < size) {
        // A request may cross blocks: with blocks of 131,072 bytes, 4,096 bytes at 130,000 are
        // 1,072 from block 0 and 3,024 from block 1.
        const uint64_t at = offset + done, within = at % block_size;
        struct block* block = take_block(number, inode, at / block_size);
        const size_t left = block->size > within ? block->size - within : 0;
        const size_t part = left < size - done ? left : size - done;
        memcpy(answer + done, block->data + within, part);
        pthread_mutex_lock(&blocks_lock);
        block->readers--;
        pthread_mutex_unlock(&blocks_lock);
        // The block failed or is shorter than it should be. Leaving here keeps `done` below
        // `size`, which is answered with EIO.
        if (part == 0) break;
        done += part;
    }
    if (!answer || done < size)
        fuse_reply_err(request, EIO);
    else
        fuse_reply_buf(request, answer, size);
    free(answer);
}

// An open folder remembers the handle of the thread that opened it.
static void read_folder(fuse_req_t request, fuse_ino_t number, size_t size, off_t offset, struct fuse_file_info* file) {
    ((sqfs_ll_i*)(intptr_t)file->fh)->ll = &handle;
    // Any of the threads may get the next request for an open folder, so the handle is set before
    // each reading.
    sqfs_ll_op_readdir(request, number, size, offset, file);
}

// Each thread opens the image for itself over the shared descriptor. If one cannot, the whole
// server ends, and main then finds no AppRun in the mount.
static void* answer_requests(void* session) {
    if (sqfs_init(&handle.fs, image_fd, image_offset) != SQFS_OK || sqfs_ll_init(&handle) != SQFS_OK) _exit(1);
    struct fuse_buf buffer = {0};
    for (;;) {
        const int got = fuse_session_receive_buf(session, &buffer);
        if (got == -EINTR || got == -EAGAIN) continue;
        if (got <= 0) return NULL;  // unmounted, and the last file closed
        fuse_session_process_buf(session, &buffer);
    }
}

// Answers its exit status; `comm` is where it sends the descriptor of a new mount.
static int run_fusermount(char* const arguments[], int comm) {
    static const char* const names[] = {"fusermount3", "fusermount"};
    const pid_t child = fork();
    // The variable and the redirected output are set in the child alone. execvp comes back only
    // when it fails, so the second name is tried just where the first won't start.
    if (child == 0) {
        char number[16];
        snprintf(number, sizeof number, "%d", comm);
        if (comm >= 0) setenv("_FUSE_COMMFD", number, 1);
        const int quiet = open("/dev/null", O_RDWR);
        dup2(quiet, 1);
        dup2(quiet, 2);
        for (unsigned i = 0; i < 2; i++) execvp(names[i], arguments);
        _exit(127);
    }
    // Stays -1 when fork fails, so callers need only compare with zero.
    int status = -1;
    if (child > 0) waitpid(child, &status, 0);
    return status;
}

static int mount_fuse(const char* folder) {
    int pair[2];
    if (access("/dev/fuse", F_OK) != 0 || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0) return -1;
    // fusermount must inherit this end; the other one stays close-on-exec.
    fcntl(pair[0], F_SETFD, 0);
    char* const arguments[] = {"fusermount", "-o",          "ro,nosuid,nodev,fsname=sorvela,subtype=appimage",
                               "--",         (char*)folder, NULL};
    const int status = run_fusermount(arguments, pair[0]);
    // Closed before the reading: with no writer left, recvmsg returns at once if fusermount has
    // sent nothing.
    close(pair[0]);
    int fd = -1;
    if (status == 0) {
        // The descriptor travels as control data beside one ordinary byte.
        char byte, control[CMSG_SPACE(sizeof fd)];
        struct iovec part = {&byte, 1};
        struct msghdr message = {
            .msg_iov = &part, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
        if (recvmsg(pair[1], &message, MSG_CMSG_CLOEXEC) > 0 && CMSG_FIRSTHDR(&message))
            memcpy(&fd, CMSG_DATA(CMSG_FIRSTHDR(&message)), sizeof fd);
    }
    close(pair[1]);
    return fd;
}

// mkdtemp writes the real name over the X's. The server has the same name in its copy of the
// memory and unmounts by it.
static char mount_folder[64] = "/tmp/.mount_sorvelaXXXXXX";
static int alive[2];  // the application holds the writing end; when it is gone, so is the mount

static void* unmount_at_end(void* unused) {
    (void)unused;
    // No events are asked for: poll reports a hang-up anyway, and nothing is ever written to this
    // pipe.
    struct pollfd end = {alive[0], 0, 0};
    while (poll(&end, 1, -1) < 0 && errno == EINTR) {
    }
    // With -z the folder is detached at once, even while files in it are open.
    char* const arguments[] = {"fusermount", "-u", "-z", "-q", "--", mount_folder, NULL};
    // Eleven attempts with a second between them.
    for (int attempt = 0; run_fusermount(arguments, -1) != 0; attempt++) {
        if (attempt == 10) _exit(1);  // the kernel ends a mount whose server is gone
        sleep(1);
    }
    // Only after the unmounting, for a mount point cannot be removed.
    rmdir(mount_folder);
    return NULL;  // the requests end when the last file is closed
}

// The body of the server process; it does not return. It leaves the terminal's session, the
// application's output and the current folder, so that it holds none of them.
static void serve(int fuse_fd) {
    setsid();
    const int quiet = open("/dev/null", O_RDWR);
    for (int i = 0; i < 3; i++) dup2(quiet, i);
    if (chdir("/")) _exit(1);
    static const struct fuse_lowlevel_ops operations = {
        .getattr = sqfs_ll_op_getattr,
        .opendir = sqfs_ll_op_opendir,
        .releasedir = sqfs_ll_op_releasedir,
        .readdir = read_folder,
        .lookup = sqfs_ll_op_lookup,
        .open = sqfs_ll_op_open,
        .create = sqfs_ll_op_create,
        .release = sqfs_ll_op_release,
        .read = read_file,
        .readlink = sqfs_ll_op_readlink,
        .listxattr = sqfs_ll_op_listxattr,
        .getxattr = sqfs_ll_op_getxattr,
        .forget = sqfs_ll_op_forget,
        .statfs = stfs_ll_op_statfs,
    };
    char* argv[] = {"sorvela", NULL};
    struct fuse_args arguments = FUSE_ARGS_INIT(1, argv);
    struct fuse_session* session = fuse_session_new(&arguments, &operations, sizeof operations, NULL);
    char place[32];
    // For a name of this form libfuse takes the descriptor as already mounted and mounts nothing
    // itself.
    snprintf(place, sizeof place, "/dev/fd/%d", fuse_fd);
    if (!session || fuse_session_mount(session, place) != 0) _exit(1);
    pthread_t watcher, others[thread_count - 1];
    pthread_create(&watcher, NULL, unmount_at_end, NULL);
    for (int i = 0; i < thread_count - 1; i++) pthread_create(&others[i], NULL, answer_requests, session);
    // The first thread serves as well, which makes six.
    answer_requests(session);
    // The requests can end before the watcher has removed the folder, so the process waits for it.
    pthread_join(watcher, NULL);
    _exit(0);
}

// Answers the mounted folder, or null, after which main unpacks the image instead.
static const char* mounted(void) {
    if (!mkdtemp(mount_folder)) return NULL;
    const int fuse_fd = mount_fuse(mount_folder);
    if (fuse_fd < 0 || pipe(alive) != 0) {
        rmdir(mount_folder);
        return NULL;
    }
    image_fd = open(own_path, O_RDONLY | O_CLOEXEC);
    const pid_t child = fork();
    if (child == 0) {  // twice, so that the application has no child it knows nothing of
        if (fork() != 0) _exit(0);
        // Its own copy of the writing end would keep the pipe open, and the server would never see
        // the application end.
        close(alive[1]);
        serve(fuse_fd);
    }
    // Waits only for the process in between, which leaves at once.
    waitpid(child, NULL, 0);
    // With this copy closed, the server alone holds the mount. If it dies, the stat below fails
    // instead of waiting for an answer.
    close(fuse_fd);
    close(image_fd);
    close(alive[0]);
    struct stat entry;
    char program[PATH_MAX];
    snprintf(program, sizeof program, "%s/AppRun", mount_folder);
    // The first request to the new mount: it returns when the server has answered, so AppRun can
    // be started right after it.
    if (stat(program, &entry) != 0) {
        // Closing the last writing end also tells a server that still runs to unmount.
        close(alive[1]);
        return NULL;
    }
    hand_over(alive[1]);
    return mount_folder;
}

// ---- unpacked ----

static int unpack_file(sqfs* fs, sqfs_inode* inode, int folder, const char* path) {
    // Static, for a megabyte is much to put on the stack; one file is unpacked at a time.
    static char buffer[1 << 20];
    // The caller has removed what was there, so an entry that exists by now is an error and is not
    // written through.
    const int out = openat(folder, path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (out < 0) return -1;
    int result = 0;
    for (uint64_t at = 0; result == 0 && at < inode->xtra.reg.file_size;) {
        sqfs_off_t size = sizeof buffer;
        // An empty piece before the end of the file is an error too; otherwise the loop would not
        // move on.
        if (sqfs_read_range(fs, inode, at, &size, buffer) != SQFS_OK || size <= 0) result = -1;
        for (sqfs_off_t done = 0; result == 0 && done < size;) {
            const ssize_t part = write(out, buffer + done, size - done);
            if (part < 0)
                result = -1;
            else
                done += part;
        }
        at += size;
    }
    // fchmod and close may change errno, and main chooses its message by it: a full disk must
    // still be seen as ENOSPC.
    const int error = errno;
    fchmod(out, inode->base.mode & 0777);
    if (close(out) != 0) return -1;
    errno = error;
    return result;
}

// Whether the folder has this entry already, as large as it must be.
static int present(const sqfs_inode* inode, int folder, const char* path) {
    // Kind and size are compared, not contents. For a link the size is the length of its target;
    // for a folder the kind is enough.
    struct stat entry;
    if (fstatat(folder, path, &entry, AT_SYMLINK_NOFOLLOW) != 0) return 0;
    if ((entry.st_mode & S_IFMT) != (inode->base.mode & S_IFMT)) return 0;
    return S_ISDIR(entry.st_mode) ||
           (uint64_t)entry.st_size == (S_ISREG(entry.st_mode) ? inode->xtra.reg.file_size : inode->xtra.symlink_size);
}

static void remove_tree(int parent, const char* name);

enum what { everything, what_is_missing };

// Writes the image's entries below `folder`. Folders that exist are kept in both modes, for files
// come into them later; with `everything`, files and links are replaced even if they look right.
static int unpack(int folder, enum what what) {
    sqfs fs;
    sqfs_traverse walk;
    if (sqfs_open_image(&fs, own_path, image_offset) != SQFS_OK) return -1;
    sqfs_err error = sqfs_traverse_open(&walk, &fs, sqfs_inode_root(&fs));
    int result = error ? -1 : 0;
    while (result == 0 && sqfs_traverse_next(&walk, &error)) {
        // The walk reports a folder a second time when it leaves it.
        if (walk.dir_end) continue;
        sqfs_inode inode;
        if (sqfs_inode_get(&fs, &inode, sqfs_dentry_inode(&walk.entry)) != SQFS_OK) {
            result = -1;
            break;
        }
        if ((what == what_is_missing || S_ISDIR(inode.base.mode)) && present(&inode, folder, walk.path)) continue;
        // Clears the way for the new entry. unlinkat fails on a folder, which remove_tree then
        // takes with its contents; where nothing exists, both do nothing.
        if (unlinkat(folder, walk.path, 0) != 0) remove_tree(folder, walk.path);
        if (S_ISDIR(inode.base.mode))
            result = mkdirat(folder, walk.path, 0755);
        else if (S_ISREG(inode.base.mode))
            result = unpack_file(&fs, &inode, folder, walk.path);
        else if (S_ISLNK(inode.base.mode)) {
            char to[PATH_MAX];
            size_t size = sizeof to;
            result = sqfs_readlink(&fs, &inode, to, &size) == SQFS_OK ? symlinkat(to, folder, walk.path) : -1;
        }
    }
    // The walk stops in the same way at the end and on a fault; only `error` tells them apart.
    return error ? -1 : result;
}

static void remove_tree(int parent, const char* name) {
    // A link is not followed, so nothing outside the tree is emptied.
    const int fd = openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    DIR* list = fd < 0 ? NULL : fdopendir(fd);
    for (struct dirent* entry; list && (entry = readdir(list));)
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0 && unlinkat(fd, entry->d_name, 0) != 0)
            remove_tree(fd, entry->d_name);
    // Closes `fd` as well, which fdopendir has taken over.
    if (list) closedir(list);
    unlinkat(parent, name, AT_REMOVEDIR);
}

// Removes what other versions and interrupted starts have left. A running application holds its folder's lock.
static void remove_others(int base, const char* current) {
    // Opened anew, because closedir closes its descriptor, and closing `base` would give up the
    // lock that the caller holds.
    const int fd = openat(base, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    DIR* list = fd < 0 ? NULL : fdopendir(fd);
    for (struct dirent* entry; list && (entry = readdir(list));) {
        if (entry->d_name[0] == '.' || !strcmp(entry->d_name, current)) continue;
        const int folder = openat(base, entry->d_name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (folder < 0) continue;
        // Doesn't wait: a folder whose lock is held is left alone.
        if (flock(folder, LOCK_EX | LOCK_NB) == 0) remove_tree(base, entry->d_name);
        close(folder);
    }
    if (list) closedir(list);
}

// Cuts the path at each slash in turn, makes that part and puts the slash back: "/a/b/c" makes
// "/a", "/a/b" and, after the loop, "/a/b/c". It needs an absolute path in memory it may write to.
// The descriptor it answers is what `unpacked` locks.
static int make_folders(char* path) {
    for (char* at = path + 1; *at; at++)
        if (*at == '/') {
            *at = 0;
            if (mkdir(path, 0700) != 0 && errno != EEXIST) return -1;
            *at = '/';
        }
    if (mkdir(path, 0700) != 0 && errno != EEXIST) return -1;
    return open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

static char* cache_folder(void) {
    // The 64 bytes held back leave room for the slash and the build's name, which `unpacked` adds.
    static char place[PATH_MAX - 64];
    const char* cache = getenv("XDG_CACHE_HOME");
    const char* home = getenv("HOME");
    if (cache && *cache == '/')
        snprintf(place, sizeof place, "%s/ru.sorvela.desktop/package", cache);
    else if (home && *home == '/')
        snprintf(place, sizeof place, "%s/.cache/ru.sorvela.desktop/package", home);
    else
        return NULL;
    return place;
}

// Each build has a folder of its own, kept for the next start. Cleaners take single files out of it, and a full disk or
// a power cut leaves short ones: every start looks whether all are there.
static const char* unpacked(void) {
    static char target[PATH_MAX];
    char name[48];
    char* const place = cache_folder();
    struct squashfs_super_block block;
    const int own = open(own_path, O_RDONLY | O_CLOEXEC);
    const ssize_t got = pread(own, &block, sizeof block, image_offset);
    close(own);
    if (!place || got != sizeof block) return NULL;
    // The time the image was made and its size, in hex, tell the builds apart.
    snprintf(name, sizeof name, "%08x-%llx", block.mkfs_time, (unsigned long long)block.bytes_used);
    snprintf(target, sizeof target, "%s/%s", place, name);

    // One start at a time: a second one waits and finds the work done.
    const int base = make_folders(place);
    if (base < 0 || flock(base, LOCK_EX) != 0) return NULL;
    remove_others(base, name);
    if (mkdirat(base, name, 0700) != 0 && errno != EEXIST) return NULL;
    // Without close-on-exec, unlike the others: the application must keep this one, and its lock,
    // after execv.
    const int held = openat(base, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    if (held < 0) return NULL;
    if (unpack(held, what_is_missing) != 0) {
        // Removing the folder would change errno, which main still needs.
        const int error = errno;
        // What little fits isn't left on a full disk.
        if (flock(held, LOCK_EX | LOCK_NB) == 0) remove_tree(base, name);
        errno = error;
        return NULL;
    }
    // Shared, so that several running copies can hold it together, while each of them stops the
    // exclusive lock in remove_others. It is taken before `base` is closed; between the two
    // another build's start could remove the folder.
    if (flock(held, LOCK_SH) != 0) return NULL;
    hand_over(held);
    close(base);
    return target;
}

// ---- the start

// Before there is a window, a start from the menu has nobody who reads its errors: a desktop has one of these.
static void tell(const char* text) {
    fprintf(stderr, "%s\n", text);
    // The longest row has 14 words, so each ends in at least one null, as execvp requires.
    const char* const ways[][15] = {
        {"zenity", "--error", "--no-markup", "--title=Сорвела", "--text", text},
        {"kdialog", "--title", "Сорвела", "--error", text},
        {"notify-send", "--urgency=critical", "Сорвела", text},
        {"gdbus", "call", "--session", "--dest=org.freedesktop.Notifications",
         "--object-path=/org/freedesktop/Notifications", "--method=org.freedesktop.Notifications.Notify", "Сорвела",
         "0", "", "Сорвела", text, "[]", "{}", "0"},
    };
    for (unsigned i = 0; i < sizeof ways / sizeof *ways; i++) {
        int status = 0;
        const pid_t child = fork();
        if (child == 0) {
            execvp(ways[i][0], (char* const*)ways[i]);
            _exit(127);
        }
        // 127 means that the program could not be started, and the next is tried. Any other status
        // ends the search, since a dialog may answer 1 when it is merely closed.
        if (child > 0 && waitpid(child, &status, 0) == child && WEXITSTATUS(status) != 127) return;
    }
}

static int fail(const char* why) {
    char text[PATH_MAX * 2];
    snprintf(text, sizeof text, "Не удалось запустить Сорвелу. %s", why);
    tell(text);
    return 127;
}

// `error` is the errno that `unpacked` left. A full disk or quota gets its own advice; everything
// else is put down to the missing FUSE and the folder's permissions.
static int no_folder(int error) {
    char why[PATH_MAX * 2];
    const char* place = cache_folder();
    if (error == ENOSPC || error == EDQUOT)
        snprintf(why, sizeof why, "На диске нет места: освободите в папке %s не меньше 400 МБ.",
                 place ? place : "/tmp");
    else
        snprintf(why, sizeof why,
                 "В системе нет FUSE, а распаковать приложение в папку %s нельзя. Установите пакет fuse3 или разрешите "
                 "запись в эту папку.",
                 place ? place : "~/.cache");
    return fail(why);
}

int main(int argc, char** argv) {
    (void)argc;
    char self[PATH_MAX], here[PATH_MAX], program[PATH_MAX + 128];
    // First, because mounting and unpacking both read the image at this offset.
    image_offset = executable_size();
    // readlink adds no closing zero, so one byte is kept for it.
    const ssize_t length = readlink(own_path, self, sizeof self - 1);
    if (!image_offset || length < 0) return 127;
    self[length] = 0;
    if (argv[1] && !strcmp(argv[1], "--appimage-offset")) return printf("%zu\n", image_offset) < 0;
    if (argv[1] && !strcmp(argv[1], "--appimage-extract")) {
        // The folder may exist already, so the result is not looked at.
        mkdir("squashfs-root", 0755);
        return unpack(open("squashfs-root", O_RDONLY | O_DIRECTORY | O_CLOEXEC), everything) ? 1 : 0;
    }
    // The variable counts even when it is empty. Without it, unpacking is tried only after
    // mounting has failed.
    const char* folder = getenv("APPIMAGE_EXTRACT_AND_RUN") ? NULL : mounted();
    if (!folder) folder = unpacked();
    if (!folder) return no_folder(errno);
    // Set before execv, which hands the environment on to AppRun.
    setenv("APPIMAGE", self, 1);
    setenv("APPDIR", folder, 1);
    if (getcwd(here, sizeof here)) setenv("OWD", here, 1);
    snprintf(program, sizeof program, "%s/AppRun", folder);
    execv(program, argv);
    // Reached only if execv failed. `folder` points to static memory, so `program` can be written
    // over with the message.
    snprintf(program, sizeof program, "Система не разрешает запускать программы из папки %s.", folder);
    return fail(program);
}
