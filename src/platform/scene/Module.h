// Modules: code that the app loads while it runs, such as the game logic. A module is a shared object (.so)
// with one function, which registers the module's components under the full names of their types:
//
//     extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
//         module.Name = "GameLogic";
//         module.Version = "1.4.0";
//         module.Add<GameMain>("Velmora.Main.GameMain");
//     }
//
// A module calls functions of the program that loads it. That program must therefore contain the client
// libraries completely (contains_whole_client in cmake/Targets.cmake).
//
// Main thread only.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class Module {
  public:
    std::string Name, Version;

    // Creates a component of one type and adds it to the object.
    using ComponentFactory = std::function<Ref<Component>(SceneObject& object)>;
    // Registers the component type T.
    template <std::derived_from<Component> T> void Add(std::string fullName) {
        _factories[std::move(fullName)] = [](SceneObject& object) -> Ref<Component> {
            return object.Add<T>();
        };
    }
    const ComponentFactory* Find(std::string_view fullName) const;  // nullptr if the type is not registered

    // The type of the function VelmoraModule above.
    using Entry = void(Module&);
    // Loads the bytes of a shared object, which stays loaded until the process ends. Throws if it contains
    // the hash of other headers than those of this program, if the system cannot load it, if it has no
    // function VelmoraModule, or if it does not register `requiredType`; Get() and Loaded() then do not know
    // the module. A module without such a hash is loaded, too: it must have been compiled with the same
    // headers, or it may crash. iPhones never load modules: there, the game logic is linked into the app, and
    // Register is used instead.
    static const Module& Load(std::span<const std::uint8_t> sharedObject, std::string_view requiredType = {});
    // Adds a module that is linked into the app.
    static const Module& Register(Entry entry);
    // Returns the module of that name. Throws if none was loaded or registered.
    static const Module& Get(std::string_view name);
    static std::vector<const Module*> Loaded();  // registered modules, too

    // Loads metadata for code that was compiled ahead of time. This build needs none: the function does
    // nothing, and returns 0 for success.
    static int AddMetadata(std::span<const std::uint8_t>) { return 0; }

  private:
    std::map<std::string, ComponentFactory, std::less<>> _factories;
};

}  // namespace Velmora::Platform
