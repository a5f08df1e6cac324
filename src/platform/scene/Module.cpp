#include "platform/scene/Module.h"

#ifdef __linux__
#include <dlfcn.h>
#include <linux/memfd.h>
#include <sys/syscall.h>
#include <unistd.h>
#endif
#ifdef __ANDROID__
#include <android/dlext.h>
#endif

#include <algorithm>
#include <memory>

#include "base/Errors.h"
#include "base/Forever.h"

namespace Velmora::Platform {

namespace {

// This list is never destroyed, because components that are destroyed when the process ends may still use
// their module.
std::vector<std::unique_ptr<Module>>& Modules() {
    static auto& modules = Forever<std::vector<std::unique_ptr<Module>>>();
    return modules;
}

}  // namespace

const Module::ComponentFactory* Module::Find(std::string_view fullName) const {
    const auto factory = _factories.find(fullName);
    return factory == _factories.end() ? nullptr : &factory->second;
}

const Module& Module::Register(Entry entry) {
    MainThread::Check();
    auto module = std::make_unique<Module>();
    entry(*module);
    return *Modules().emplace_back(std::move(module));
}

#ifdef __linux__  // this includes Android

// Lets modules find the functions of the client. On a phone the client is a library itself, and the app may
// have loaded it without making its symbols visible to others.
static void MakeOwnSymbolsVisible() {
    Dl_info self;
    if (dladdr(reinterpret_cast<void*>(&MakeOwnSymbolsVisible), &self) && self.dli_fname)
        dlopen(self.dli_fname, RTLD_NOW | RTLD_GLOBAL | RTLD_NOLOAD);
}

// Returns a text with a hash of all headers. cmake/HeaderHash.cmake generates this function for each game
// logic, and for each program that contains the whole client. In other programs, it is null.
extern "C" [[gnu::weak]] const char* VelmoraHeaders();

// Throws if the module was compiled with other headers than this program: it would use wrong sizes and
// offsets, and crash. Only searches the bytes, because loading the module would already run some of its code.
// Modules without a hash pass.
static void CheckHeaders(std::span<const std::uint8_t> sharedObject) {
    if (!VelmoraHeaders) return;
    const std::string_view module(reinterpret_cast<const char*>(sharedObject.data()), sharedObject.size());
    const std::string_view own = VelmoraHeaders();
    const std::string_view label = own.substr(0, own.find(':') + 1);
    if (module.find(label) != module.npos && module.find(own) == module.npos)
        throw InvalidDataException("the module was built for another version of the app; build it again");
}

// Loads a library from an open file. Returns nullptr if that fails; dlerror() then says why.
static void* OpenLibrary(int file) {
    // The path names this process by its number: a debugger would look for "self" in its own process.
    const std::string path = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(file);
#ifdef __ANDROID__
    // Android lets no app open a file in memory by its path. There, the path is only the library's name.
    const android_dlextinfo info{.flags = ANDROID_DLEXT_USE_LIBRARY_FD, .library_fd = file};
    return android_dlopen_ext(path.c_str(), RTLD_NOW | RTLD_LOCAL, &info);
#else
    return dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
#endif
}

const Module& Module::Load(std::span<const std::uint8_t> sharedObject, std::string_view requiredType) {
    CheckHeaders(sharedObject);
    // Writes the bytes into a file in memory that has no name, so that no other program can replace it before
    // it is loaded. The file stays open as long as the module: the system's loader identifies libraries by
    // their path, and would take the next module for this one if it got the same path.
    // Calls the kernel directly, because Android's C library has no function memfd_create before version 11.
    const int file = static_cast<int>(syscall(SYS_memfd_create, "module", MFD_CLOEXEC));
    // For a file in memory, a single call writes everything, unless there is no file or too little memory.
    if (write(file, sharedObject.data(), sharedObject.size()) != std::ssize(sharedObject)) {
        close(file);
        throw IoException("no memory for a module");
    }
    MakeOwnSymbolsVisible();
    void* const library = OpenLibrary(file);
    if (!library) {
        close(file);
        throw InvalidDataException(std::string("cannot load the module: ") + dlerror());
    }
    const auto entry = reinterpret_cast<Entry*>(dlsym(library, "VelmoraModule"));
    if (!entry) {
        dlclose(library);
        close(file);
        throw InvalidDataException("the module has no function VelmoraModule");
    }
    const Module& module = Register(entry);
    if (requiredType.empty() || module.Find(requiredType)) return module;
    // The library stays loaded, because its code may already have registered functions that are called later.
    Modules().pop_back();
    throw InvalidDataException("the module has no " + std::string(requiredType));
}

#else

const Module& Module::Load(std::span<const std::uint8_t>, std::string_view) {
    throw NotSupportedException("this system runs no code but the app's own");
}

#endif

const Module& Module::Get(std::string_view name) {
    const auto found = std::ranges::find(Modules(), name, [](const auto& module) { return module->Name; });
    if (found == Modules().end())
        throw InvalidOperationException("there is no module \"" + std::string(name) + "\"");
    return **found;
}

std::vector<const Module*> Module::Loaded() {
    std::vector<const Module*> loaded;
    for (const auto& module : Modules()) loaded.push_back(module.get());
    return loaded;
}

}  // namespace Velmora::Platform
