// Objects that are never destroyed, because threads may use them until the process ends. (Ordinary static
// objects are destroyed while other threads still run.)
#pragma once

#include <memory>
#include <utility>

namespace Velmora {

// Creates an object that is never destroyed. Keep the reference in a static variable:
//
//     static State& state = Forever<State>();
template <class T, class... A> T& Forever(A&&... arguments) {
    return *std::make_unique<T>(std::forward<A>(arguments)...).release();
}

}  // namespace Velmora
