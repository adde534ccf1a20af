// The image's AppRun: chooses the libraries, leads GTK and its like to the package, and becomes the application.
//
// Libraries that the system's graphics drivers use as well must be the newer of the system's and ours. They stand apart
// in usr/lib/spare/NAME/, and only those that the system lacks or has in an older version are named to the loader.
#define _GNU_SOURCE
#include <dirent.h>
#include <fcntl.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static char package[PATH_MAX / 2];

// Other programs must not get our variables: what stood there before is kept beside, "=VALUE" or nothing, and
// src/update/environment.cpp puts it back for them.
static void set(const char* name, const char* value) {
    char kept_name[64], kept[PATH_MAX * 4];
    const char* before = getenv(name);
    snprintf(kept_name, sizeof kept_name, "SORVELA_BEFORE_%s", name);
    snprintf(kept, sizeof kept, "%s%s", before ? "=" : "", before ? before : "");
    setenv(kept_name, kept, 1);
    setenv(name, value, 1);
}

static void set_place(const char* name, const char* place) {
    char value[PATH_MAX];
    snprintf(value, sizeof value, "%s/%s", package, place);
    set(name, value);
}

static int system_library(const char* name, char* path) {
    static const char* const folders[] = {"/lib/x86_64-linux-gnu", "/usr/lib/x86_64-linux-gnu", "/lib64", "/usr/lib64",
                                          "/usr/lib"};
    for (unsigned i = 0; i < sizeof folders / sizeof *folders; i++) {
        char full[PATH_MAX];
        snprintf(full, sizeof full, "%s/%s", folders[i], name);
        if (realpath(full, path)) return 1;
    }
    return 0;
}

// What follows a text in a file.
static const char* after(const char* path, const char* text) {
    struct stat entry;
    const int fd = open(path, O_RDONLY | O_CLOEXEC);
    if (fd < 0) return NULL;
    const char* content =
        fstat(fd, &entry) == 0 ? mmap(NULL, entry.st_size, PROT_READ, MAP_PRIVATE, fd, 0) : MAP_FAILED;
    close(fd);
    const char* found = content == MAP_FAILED ? NULL : memmem(content, entry.st_size, text, strlen(text));
    return found ? found + strlen(text) : NULL;
}

static int c_library_version(const char* path) {
    const char* number = after(path, "release version 2.");
    return number ? atoi(number) : 0;
}

// These keep one version number for ever: a name that we need tells whether they are new enough.
static int lacks_names(const char* name, const char* path) {
    if (!strcmp(name, "libgbm.so.1")) return !after(path, "gbm_bo_create_with_modifiers2");
    if (!strcmp(name, "libdrm.so.2")) return !after(path, "drmGetFormatModifierName");
    return 0;
}

// Writes the folders of the spare libraries that are needed here, parted by colons. Answers the version of our C
// library. All that is asked of ours stands in one list: in a mounted package each look at a file would take its time.
static int choose_libraries(char* list, size_t size) {
    char spare[PATH_MAX / 2 + 16], path[PATH_MAX], theirs[PATH_MAX], name[128], ours[128];
    size_t used = 0;
    int c_library = 0;
    *list = 0;
    snprintf(spare, sizeof spare, "%s/usr/lib/spare", package);
    snprintf(path, sizeof path, "%s/list", spare);
    FILE* file = fopen(path, "re");
    while (file && fscanf(file, "%127s %127s", name, ours) == 2) {
        if (!strcmp(name, "glibc")) {
            c_library = atoi(ours);
            continue;
        }
        // The file's own name ends in the full version.
        if (system_library(name, theirs) && strverscmp(strrchr(theirs, '/') + 1, ours) >= 0 &&
            !lacks_names(name, theirs))
            continue;
        const int length = snprintf(list + used, size - used, "%s%s/%s", used ? ":" : "", spare, name);
        if (length > 0 && used + length < size)
            used += length;
        else
            list[used] = 0;
    }
    if (file) fclose(file);
    return c_library;
}

static void read_part(const char* path, off_t start, off_t end) {
    static char bytes[1 << 20];
    const int fd = open(path, O_RDONLY);
    for (off_t at = start; at < end && pread(fd, bytes, sizeof bytes, at) > 0; at += sizeof bytes) {
    }
    close(fd);
}

// Answers 1 in a new process, which reads ahead and ends.
static int in_reader(void) {
    if (fork() != 0) return 0;
    close(atoi(getenv("SORVELA_PACKAGE_FD")));  // else the mount would wait for this reader
    return 1;
}

// In a mounted package everything is compressed, and the loader asks for a page at a time: reading the libraries at
// once, on all cores, halves the start.
static void read_ahead(void) {
    static const char* const large[] = {"libwebkit2gtk-4.1.so.0", "libjavascriptcoregtk-4.1.so.0", "libgtk-3.so.0",
                                        "../bin/sorvela"};
    enum { part = 16 << 20, small = 3 << 20, readers = 4 };
    const pid_t child = fork();
    if (child != 0) {
        waitpid(child, NULL, 0);
        return;
    }
    char path[PATH_MAX];
    struct stat entry;
    for (int reader = 0; reader < readers; reader++) {
        if (!in_reader()) continue;
        snprintf(path, sizeof path, "%s/usr/lib", package);
        DIR* folder = opendir(path);
        int number = 0;
        for (struct dirent* file; folder && (file = readdir(folder));) {
            if (number++ % readers != reader) continue;
            snprintf(path, sizeof path, "%s/usr/lib/%s", package, file->d_name);
            if (stat(path, &entry) == 0 && S_ISREG(entry.st_mode) && entry.st_size < small) read_part(path, 0, small);
        }
        _exit(0);
    }
    for (unsigned i = 0; i < sizeof large / sizeof *large; i++) {
        snprintf(path, sizeof path, "%s/usr/lib/%s", package, large[i]);
        if (stat(path, &entry) != 0) continue;
        for (off_t start = 0; start < entry.st_size; start += part) {
            if (!in_reader()) continue;
            read_part(path, start, start + part);
            _exit(0);
        }
    }
    _exit(0);
}

static void lead_to_package(void) {
    set_place("GIO_MODULE_DIR", "usr/lib/gio");
    set_place("GDK_PIXBUF_MODULE_FILE", "usr/lib/loaders.cache");
    set_place("GTK_EXE_PREFIX", "usr");
    set_place("GTK_PATH", "usr/lib/gtk-3.0");
    set_place("GTK_IM_MODULE_FILE", "usr/lib/immodules.cache");
    set_place("GSETTINGS_SCHEMA_DIR", "usr/share/glib-2.0/schemas");
    set_place("GST_PLUGIN_SYSTEM_PATH_1_0", "usr/lib/gstreamer-1.0");
    set("GST_REGISTRY_DISABLE", "yes");
    if (access("/etc/fonts/fonts.conf", R_OK) != 0) set_place("FONTCONFIG_FILE", "usr/share/fontconfig/fonts.conf");
    const char* data = getenv("XDG_DATA_DIRS");
    char folders[PATH_MAX * 3];
    snprintf(folders, sizeof folders, "%s:%s/usr/share", data && *data ? data : "/usr/local/share:/usr/share", package);
    set("XDG_DATA_DIRS", folders);
}

// Whoever has unpacked the package starts this without the runtime. Its variables are missing then, or are those of
// another program's package, whose file an update must never replace.
static const char* find_package(void) {
    static char own[PATH_MAX];
    char named[PATH_MAX];
    const char* folder = getenv("APPDIR");
    if (!realpath("/proc/self/exe", own)) return folder;
    *strrchr(own, '/') = 0;
    if (folder && realpath(folder, named) && !strcmp(named, own)) return folder;
    setenv("APPDIR", own, 1);
    unsetenv("APPIMAGE");
    return own;
}

int main(int argc, char** argv) {
    const char* folder = find_package();
    if (!folder || strlen(folder) >= sizeof package) return 127;
    strcpy(package, folder);
    if (!strncmp(package, "/tmp/.mount_", 12) && getenv("SORVELA_PACKAGE_FD")) read_ahead();
    lead_to_package();

    static char libraries[64 * 1024], all[sizeof libraries + PATH_MAX];
    const int c_library = choose_libraries(libraries, sizeof libraries);
    char program[PATH_MAX], glibc[PATH_MAX], theirs[PATH_MAX], loader[PATH_MAX + 32];
    snprintf(program, sizeof program, "%s/usr/bin/sorvela", package);
    snprintf(glibc, sizeof glibc, "%s/usr/lib/spare/glibc", package);
    // An older system gets our C library as well, which only its own loader can start. The web view's processes are
    // started the same way (web_view.c).
    if (!system_library("libc.so.6", theirs) || c_library_version(theirs) < c_library) {
        snprintf(all, sizeof all, "%s%s%s", glibc, *libraries ? ":" : "", libraries);
        snprintf(loader, sizeof loader, "%s/ld-linux-x86-64.so.2", glibc);
        set("SORVELA_LOADER", loader);
        set("SORVELA_LIBRARIES", all);
        char** arguments = calloc(argc + 7, sizeof *arguments);
        char* const start[] = {loader, "--library-path", all, "--argv0", argv[0], program};
        if (!arguments) return 127;
        memcpy(arguments, start, sizeof start);
        memcpy(arguments + 6, argv + 1, argc * sizeof *argv);
        execv(loader, arguments);
    }
    if (*libraries) set("LD_LIBRARY_PATH", libraries);
    execv(program, argv);
    perror(program);
    return 127;
}
