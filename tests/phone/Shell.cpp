// Starts the client as a phone does: this program contains nothing of the client, and loads the app's library
// without making its symbols visible to others.
#include <dlfcn.h>

#include <cstdio>

int main(int, char** arguments) {
    void* app = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    const auto run =
        app ? reinterpret_cast<int (*)(const char*, const char*)>(dlsym(app, "TestApp")) : nullptr;
    if (run) return run(arguments[2], arguments[3]);
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
}
