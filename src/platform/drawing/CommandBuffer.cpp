/*
 * Records draw calls into slots that Clear empties but keeps, so refilling a buffer overwrites its
 * old commands in order.
 */
#include "platform/drawing/CommandBuffer.h"

namespace Velmora::Platform {

void CommandBuffer::Clear() {
    for (std::size_t i = 0; i < _count; ++i) {
        Command& command = _commands[i];
        // Transforms can stay, because Draw overwrites them before Recorded shows this slot again.
        command.Shape = nullptr;
        command.Material = nullptr;
        command.Block.Clear();
    }
    _count = 0;
}

void CommandBuffer::Draw(const Asset<Mesh>& shape, std::size_t subMesh, const Asset<Material>& material,
                         int pass, std::span<const Mat4> transforms, const PropertyBlock& block) {
    // After three draws and a Clear, only the fourth new draw appends a slot. Appending may move
    // the commands, which invalidates spans from Recorded.
    if (_count == _commands.size()) _commands.emplace_back();
    Command& command = _commands[_count++];
    command.Shape = shape;
    command.SubMesh = subMesh;
    command.Material = material;
    command.Pass = pass;
    command.Transforms.assign(transforms.begin(), transforms.end());
    command.Block = block;
}

}  // namespace Velmora::Platform
