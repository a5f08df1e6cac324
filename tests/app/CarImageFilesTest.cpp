#include "app/CarImageFiles.h"

#include <gtest/gtest.h>

#include "base/Errors.h"
#include "base/Files.h"
#include "standins/files/TempFolder.h"

namespace Velmora::App {
namespace {

// Without this check, the player would see the error after the download and the login, or only near traffic.
TEST(CarImageFiles, AreRefusedIfACarCannotDriveWithThem) {
    const Testing::TempFolder folder;
    const Demo::CarImages images = Demo::MakeCarImages(Demo::SavedCar::InCity);
    const auto write = [&folder](const Demo::CarImages& files) {
        Files::Replace(folder / "world.bin", files.World);
        Files::Replace(folder / "pages.bin", files.Pages);
        Files::Replace(folder / "aibody.bin", files.AiBody);
    };
    write(images);
    EXPECT_EQ(ReadCarImages(folder.Path).AiBody, images.AiBody);

    constexpr std::size_t headerSize = 12;  // of aibody.bin; the address of the body's vtable follows
    const std::pair<const char*, void (*)(Demo::CarImages&)> cases[] = {
        {"the traffic of another version",
         [](Demo::CarImages& files) { files.AiBody[headerSize + 1] += 0x10; }},
        {"the program of another version",
         [](Demo::CarImages& files) {
             files.Pages.assign({'K', 'Q', 'P', '1', 0, 0, 0, 0});  // nothing is where the car expects it
         }},
    };
    for (const auto& [name, spoil] : cases) {
        Demo::CarImages spoilt = images;
        spoil(spoilt);
        write(spoilt);
        try {
            ReadCarImages(folder.Path);
            ADD_FAILURE() << name;
        } catch (const InvalidDataException& error) {
            EXPECT_NE(std::string(error.what()).find(folder.Path), std::string::npos) << error.what();
        }
    }
    Files::Delete(folder / "aibody.bin");
    EXPECT_THROW(ReadCarImages(folder.Path), IoException);
}

}  // namespace
}  // namespace Velmora::App
