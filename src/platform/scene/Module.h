// Code that the app loads while it runs, such as the game logic: components by the full names of their types.
// A module is a shared object with one function that says what is in it:
//
//     extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
//         module.Name = "GameLogic";
//         module.Version = "1.4.0";
//         module.Add<GameMain>("Velmora.Main.GameMain");
//     }
//
// It finds the functions that it calls in the program, which must have been linked with all rooms whole
// (holds_all_rooms in cmake/Rooms.cmake).
//
// For the main thread.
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

    // Adds a component of the type to an object.
    using ComponentFactory = std::function<Ref<Component>(SceneObject& object)>;
    template <std::derived_from<Component> T> void Add(std::string fullName) {
        _types[std::move(fullName)] = [](SceneObject& object) -> Ref<Component> { return object.Add<T>(); };
    }
    const ComponentFactory* Find(std::string_view fullName) const;  // or none

    using Entry = void(Module&);
    // From the bytes of a shared object, which no path and no folder is searched for. It stays for the life
    // of the process. Throws when the system refuses it, when it does not say what is in it, or when it lacks
    // the type that is wanted of it; it then counts as never loaded. An iPhone refuses them all: there the
    // game logic is linked into the app and registered.
    static const Module& Load(std::span<const std::uint8_t> sharedObject, std::string_view wanted = {});
    // One that is linked into the app.
    static const Module& Register(Entry entry);
    // Loaded or registered before; throws when there is none of that name.
    static const Module& Get(std::string_view name);
    static std::vector<const Module*> Loaded();

    // What code compiled ahead of time needs to know of others. Nothing here: gives 0, for success.
    static int AddMetadata(std::span<const std::uint8_t>) { return 0; }

  private:
    std::map<std::string, ComponentFactory, std::less<>> _types;
};

}  // namespace Velmora::Platform
