// Loads the files of effects on worker threads, before they are shown.
#include "base/WorkerPool.h"
#include "effects/manager/FxManager.h"
#include "formats/effects/FxArchive.h"
#include "scenes/SlicedTexture.h"

namespace Velmora::World::FxPcSys {

namespace {

// Walks the whole tree below the node. A node can have a texture of its own, and a layer also has
// one for each emitter.
void FetchTextures(const FxNodeDef& node) {
    if (node.Texture) SlicedTexture::Fetch(node.Texture->File);
    if (const auto* layer = dynamic_cast<const FxLayerDef*>(&node))
        for (const auto& emitter : layer->Emitters) SlicedTexture::Fetch(emitter->Texture());
    for (const auto& child : node.Children) FetchTextures(*child);
}

void FetchFile(std::string_view file) {
    // A file that cannot be loaded is passed over here, so the rest of a group still loads.
    if (const auto root = FxArchive::Load(file)) FetchTextures(*root);
}

void FetchSteps(const FxItem& item) {
    for (const FxItem::Step& step : item.Steps) FetchFile(step.File);
}

}  // namespace

std::future<void> FxManager::Prepare(std::string groupOrFile) {
    return WorkerPool::Shared().Run([name = std::move(groupOrFile)] {
        const FxItemList& list = FxItemList::OfGame();
        const auto* itemNames = list.Group(name);
        // A group takes precedence over a file of the same name.
        if (!itemNames) return FetchFile(name);
        for (const std::string& itemName : *itemNames) {
            const auto item = list.Find(itemName);
            if (!item) continue;
            FetchFile(item->File);
            FetchSteps(*item);
        }
    });
}

void FxManager::PrepareSteps(const FxItemList::Item& item) {
    // The copied pointer keeps the item alive until the worker is done, even if the effect ends
    // sooner.
    if (!item->Steps.empty()) WorkerPool::Shared().Run([item] { FetchSteps(*item); });
}

void FxManager::PrepareTexture(const char* name) {
    // Only the pointer is captured, so the text must outlive the task, as a string constant does.
    WorkerPool::Shared().Run([name] { SlicedTexture::Fetch(name); });
}

}  // namespace Velmora::World::FxPcSys
