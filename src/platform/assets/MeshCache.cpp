#include "platform/assets/MeshCache.h"

namespace Velmora::Platform {

Asset<Mesh> MeshCache::Get(const std::string& key, const std::function<Asset<Mesh>()>& make) {
    if (const auto known = _known.find(key); known != _known.end()) {
        const auto& [content, changes, box] = known->second;
        // A mesh without copies may have been changed in place, or its data may have been dropped.
        if (const auto shared = content.lock();
            shared && shared->Changes == changes && !shared->IsDropped()) {
            const auto copy = Make<Mesh>();
            copy->_content = shared;
            copy->Box = box;
            return copy;
        }
    }
    if (_known.size() > _mostKnown) {
        std::erase_if(_known, [](const auto& known) { return known.second.Content.expired(); });
        _mostKnown = 2 * _known.size();
    }
    const Asset<Mesh> mesh = make();
    _known[key] = {mesh->_content, mesh->Changes(), mesh->Box};
    return mesh;
}

}  // namespace Velmora::Platform
