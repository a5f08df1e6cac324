// Starts the client as a phone does: the shell has no line of it, and loads its library with names of its
// own.
#include <dlfcn.h>

#include <cstdio>

int main(int, char** words) {
    void* app = dlopen(words[1], RTLD_NOW | RTLD_LOCAL);
    const auto run =
        app ? reinterpret_cast<int (*)(const char*, const char*)>(dlsym(app, "TestApp")) : nullptr;
    if (run) return run(words[2], words[3]);
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
}
