// WebKitGTK has the places of its processes, its bundle and its translations built in. This library comes first in the
// search for names, and leads those paths into the package that it lies in (usr/lib).
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <gio/gio.h>
#include <gmodule.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static char* own_folder;  // …/usr/lib
static char *libraries, *loader, *loader_libraries;

__attribute__((constructor)) static void find_package(void) {
    Dl_info info;
    if (dladdr(&own_folder, &info)) {
        g_autofree char* folder = g_path_get_dirname(info.dli_fname);
        own_folder = realpath(folder, NULL);
    }
    loader = g_strdup(getenv("SORVELA_LOADER"));
    loader_libraries = g_strdup(getenv("SORVELA_LIBRARIES"));
    // For this process alone, and not for what it becomes or starts.
    const char* held = getenv("SORVELA_PACKAGE_FD");
    if (held) fcntl(atoi(held), F_SETFD, FD_CLOEXEC);
    unsetenv("SORVELA_PACKAGE_FD");
    const char* before = getenv("SORVELA_BEFORE_LD_LIBRARY_PATH");
    if (!before) return;
    libraries = g_strdup(getenv("LD_LIBRARY_PATH"));
    if (*before)
        setenv("LD_LIBRARY_PATH", before + 1, 1);
    else
        unsetenv("LD_LIBRARY_PATH");
}

// Make the sandbox. The system's own come first: some allow it to these very files only.
static const char sandbox[] = "/usr/bin/bwrap", bus_proxy[] = "/usr/bin/xdg-dbus-proxy";

static int lacking(const char* path) {
    return (!strcmp(path, sandbox) || !strcmp(path, bus_proxy)) && access(path, X_OK) != 0;
}

static char* moved(const char* path) {
    if (path && own_folder && lacking(path))
        return g_build_filename(own_folder, "webkit2gtk-4.1", path + strlen("/usr/bin/"), NULL);
    if (!path || !own_folder || !g_str_has_prefix(path, WEB_VIEW_FOLDER)) return g_strdup(path);
    return g_build_filename(own_folder, "webkit2gtk-4.1", path + strlen(WEB_VIEW_FOLDER), NULL);
}

GSubprocess* g_subprocess_launcher_spawnv(GSubprocessLauncher* self, const gchar* const* argv, GError** error) {
    GSubprocess* (*next)(GSubprocessLauncher*, const gchar* const*, GError**) =
        dlsym(RTLD_NEXT, "g_subprocess_launcher_spawnv");
    g_autoptr(GPtrArray) arguments = g_ptr_array_new_with_free_func(g_free);
    gboolean ours = FALSE;
    // The filter of bus messages gets a sandbox of its own, which sees only the system's file.
    for (const gchar* const* at = argv; *at; at++)
        if (!strcmp(*at, bus_proxy) && lacking(*at)) argv = at;
    for (; *argv; argv++) {
        g_autofree char* path = moved(*argv);
        const gboolean process = strcmp(path, *argv) != 0;
        // The web view tells the sandbox to set the user's own search path, which would take the place of ours.
        if (process && libraries && arguments->len && !strcmp(argv[-1], "--")) {
            const char* const option[] = {"--setenv", "LD_LIBRARY_PATH", libraries};
            for (unsigned i = 0; i < G_N_ELEMENTS(option); i++)
                g_ptr_array_insert(arguments, arguments->len - 1, g_strdup(option[i]));
        }
        if (process && loader) {
            g_ptr_array_add(arguments, g_strdup(loader));
            g_ptr_array_add(arguments, g_strdup("--library-path"));
            g_ptr_array_add(arguments, g_strdup(loader_libraries));
        }
        g_ptr_array_add(arguments, g_steal_pointer(&path));
        ours |= process;
    }
    g_ptr_array_add(arguments, NULL);
    if (ours && libraries) g_subprocess_launcher_setenv(self, "LD_LIBRARY_PATH", libraries, TRUE);
    return next(self, (const gchar* const*)arguments->pdata, error);
}

GModule* g_module_open(const gchar* name, GModuleFlags flags) {
    GModule* (*next)(const gchar*, GModuleFlags) = dlsym(RTLD_NEXT, "g_module_open");
    g_autofree char* path = moved(name);
    return next(path, flags);
}

char* bindtextdomain(const char* domain, const char* folder) {
    char* (*next)(const char*, const char*) = dlsym(RTLD_NEXT, "bindtextdomain");
    if (folder && own_folder && !strcmp(folder, "/usr/share/locale")) {
        g_autofree char* file = g_strconcat(domain, ".mo", NULL);
        g_autofree char* ours = g_build_filename(own_folder, "../share/locale", NULL);
        g_autofree char* russian = g_build_filename(ours, "ru/LC_MESSAGES", file, NULL);
        if (access(russian, R_OK) == 0) return next(domain, ours);
    }
    return next(domain, folder);
}
