#include "platform/scene/Module.h"

#ifdef __linux__
#include <dlfcn.h>
#include <sys/mman.h>
#include <unistd.h>
#endif

#include <algorithm>
#include <memory>

#include "base/Errors.h"
#include "base/Files.h"

namespace Velmora::Platform {

namespace {

// Never released: their components may live until the last static object dies.
std::vector<std::unique_ptr<Module>>& Modules() {
    static auto& modules = *new std::vector<std::unique_ptr<Module>>;
    return modules;
}

}  // namespace

const Module::ComponentFactory* Module::Find(std::string_view fullName) const {
    const auto type = _types.find(fullName);
    return type == _types.end() ? nullptr : &type->second;
}

const Module& Module::Register(Entry entry) {
    MainThread::Check();
    auto module = std::make_unique<Module>();
    entry(*module);
    return *Modules().emplace_back(std::move(module));
}

#ifdef __linux__  // Android, too

// On a phone the client is a library itself, and whoever has loaded it may have kept its names to himself.
static void ShareOwnNames() {
    Dl_info self;
    if (dladdr(reinterpret_cast<void*>(&ShareOwnNames), &self) && self.dli_fname)
        dlopen(self.dli_fname, RTLD_NOW | RTLD_GLOBAL | RTLD_NOLOAD);
}

const Module& Module::Load(std::span<const std::uint8_t> sharedObject, std::string_view wanted) {
    // A file without a name: there is none that somebody could put another one in the place of. It stays open
    // with its module, since the loader tells modules apart by this path: the same bytes loaded again are
    // another module, with statics of its own.
    const int file = memfd_create("module", MFD_CLOEXEC);
    if (file < 0) throw IoException("no memory for a module");
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    FileHandle(path, FileHandle::Mode::Write).Write(sharedObject);
    ShareOwnNames();
    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        close(file);
        throw InvalidDataException(std::string("cannot load the module: ") + dlerror());
    }
    const auto entry = reinterpret_cast<Entry*>(dlsym(library, "VelmoraModule"));
    if (!entry) {
        dlclose(library);
        close(file);
        throw InvalidDataException("the module does not say what is in it");
    }
    const Module& module = Register(entry);
    if (wanted.empty() || module.Find(wanted)) return module;
    // Its code stays in memory, since it may have left things that are called later.
    Modules().pop_back();
    throw InvalidDataException("the module has no " + std::string(wanted));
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
