// Reads in the background what effects will show.
#include "base/WorkerPool.h"
#include "effects/manager/FxManager.h"
#include "formats/effects/FxArchive.h"
#include "scenes/SlicedTexture.h"

namespace Velmora::World::FxPcSys {

namespace {

void FetchPictures(const FxNodeDef& node) {
    if (node.TexC0) SlicedTexture::Fetch(node.TexC0->File);
    if (const auto* layer = dynamic_cast<const FxLayerDef*>(&node))
        for (const auto& emitter : layer->Emitters1C0) SlicedTexture::Fetch(emitter->Texture());
    for (const auto& child : node.Children) FetchPictures(*child);
}

void FetchFile(std::string_view file) {
    if (const auto root = FxArchive::Load(file)) FetchPictures(*root);
}

void FetchSteps(const FxItem& item) {
    for (const FxItem::Step& step : item.Seq34) FetchFile(step.File);
}

}  // namespace

std::future<void> FxManager::Prepare(std::string groupOrFile) {
    return WorkerPool::Shared().Run([name = std::move(groupOrFile)] {
        const FxItemList& list = FxItemList::Load5E2201();
        const auto* items = list.Group(name);
        if (!items) return FetchFile(name);
        for (const std::string& each : *items) {
            const auto item = list.Find(each);
            if (!item) continue;
            FetchFile(item->File30);
            FetchSteps(*item);
        }
    });
}

void FxManager::PrepareSteps(const FxItemList::Item& item) {
    if (!item->Seq34.empty()) WorkerPool::Shared().Run([item] { FetchSteps(*item); });
}

void FxManager::PreparePicture(const char* texture) {
    WorkerPool::Shared().Run([texture] { SlicedTexture::Fetch(texture); });
}

}  // namespace Velmora::World::FxPcSys
