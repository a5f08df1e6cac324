// App::End. It is not in device/App.cpp, because it needs the scene, which the device folder must not depend
// on.
#include "base/IoThreads.h"
#include "base/WorkerPool.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

void App::End() {
    IsQuitting = true;
    Scene::Get().DestroyAll();
    Preferences::SaveChanges();
    Preferences::WaitUntilSaved();
    WorkerPool::Shared().Stop();
    IoThreads::Stop();
}

}  // namespace Velmora::Platform
