// Things of the process that never go away, because threads may use them until its very end.
#pragma once

#include <memory>
#include <utility>

namespace Velmora {

// static State& state = Forever<State>();
template <class T, class... A> T& Forever(A&&... arguments) {
    return *std::make_unique<T>(std::forward<A>(arguments)...).release();
}

}  // namespace Velmora
