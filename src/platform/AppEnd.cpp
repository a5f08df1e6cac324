// Here, and not beside the rest of App, since the scene stands above the device.
#include "base/IoThreads.h"
#include "base/WorkerPool.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

void App::End() {
    IsQuitting = true;
    Scene::Get().DestroyAll();
    Preferences::WaitUntilSaved();
    WorkerPool::Shared().Stop();
    IoThreads::Stop();
}

}  // namespace Velmora::Platform
