// Tests compressed textures, which replace PNG files on most phones.
#include "formats/Kqt.h"

#include <gtest/gtest.h>

#include "base/Files.h"
#include "data/GameData.h"
#include "platform/assets/Bitmap.h"
#include "platform/device/Device.h"
#include "standins/files/StreamWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::StreamWriter;

// Checks how Kqt parses compressed textures and how it chooses between them and PNG files. File
// builds a valid texture whose bytes after the header count upwards, so that a single byte reveals
// from where a level was read. The fixture points the game data at its own temporary folder, and
// Put places files there under the names that Kqt is then asked for. Messages are collected in
// Logged, since a rejected file shows up as an empty result and not as an exception.
struct KqtTest : testing::Test {
    KqtTest() {
        MainThread::Claim();
        GameData::SetRoot(_folder.Path);
    }

    // Returns the file of a texture of 12 x 7 pixels with two mip levels. It consists of blocks of 6 x 6
    // pixels with 16 bytes: four for the first level, and one for the second.
    static ByteBuffer File(int format = 50, std::uint8_t levels = 2) {
        StreamWriter w;
        // The header takes 4 + 2 + 2 + 4 + 1 = 13 bytes.
        w('K', 'Q', 'T', '1', std::uint16_t{12}, std::uint16_t{7}, format, levels);
        for (int i = 0; i < 5 * 16; ++i) w(static_cast<std::uint8_t>(i));
        return w.Bytes;
    }
    void Put(const std::string& name, const ByteBuffer& bytes) { Files::Replace(_folder / name, bytes); }

    Testing::CaughtLog Logged;

  private:
    Testing::TempFolder _folder;
};

TEST_F(KqtTest, ReadsTexturesWithAllTheirMipLevels) {
    const ByteBuffer file = File();
    const Texture::Shape shape{.Width = 12, .Height = 7, .Format = TextureFormat::Astc6x6, .Levels = 2};
    EXPECT_EQ(Kqt::ReadHeader(file), shape);
    const auto texture = Kqt::Make(file);
    ASSERT_TRUE(texture);
    EXPECT_EQ(texture->GetShape(), shape);
    EXPECT_EQ(texture->Level(0, 0)[0], 0);
    // The first level fills 4 * 16 = 64 bytes, so the second starts with the byte 64.
    EXPECT_EQ(texture->Level(0, 1)[0], 64);
    EXPECT_EQ(texture->Filter, FilterMode::Trilinear);
    EXPECT_EQ(texture->Anisotropy, 4);
    EXPECT_EQ(texture->UploadCount(), 1);

    // A single pixel in each of the compressed formats.
    for (int format = 48; format <= 53; ++format) {
        // Even a single pixel occupies a whole block of 16 bytes.
        StreamWriter pixel;
        pixel('K', 'Q', 'T', '1', std::uint16_t{1}, std::uint16_t{1}, format, std::uint8_t{1}).Zeros(16);
        EXPECT_TRUE(Kqt::ReadHeader(pixel.Bytes)) << format;
    }
}

TEST_F(KqtTest, RejectsDamagedFiles) {
    ByteBuffer wrongMagic = File();
    wrongMagic[3] = '2';
    // One byte less than the header.
    const ByteBuffer tooShort(wrongMagic.begin(), wrongMagic.begin() + 12);
    // Formats 47 and 54 lie just outside the accepted range. A width of 12 allows four levels (12,
    // 6, 3, 1), so 0 and 5 are refused.
    for (const ByteBuffer& file : {wrongMagic, tooShort, File(47), File(54), File(50, 0), File(50, 5)}) {
        EXPECT_FALSE(Kqt::ReadHeader(file));
        EXPECT_FALSE(Kqt::Make(file));
    }
    // Bad headers are turned down silently; only a valid header with too little data is logged.
    EXPECT_TRUE(Logged.Lines().empty()) << Logged;
    const ByteBuffer whole = File();
    const auto cut = std::span(whole).first(whole.size() - 1);
    EXPECT_FALSE(Kqt::ReadHeader(cut));
    EXPECT_FALSE(Kqt::Make(cut));
    EXPECT_EQ(Logged.Last(), "kqt: size 79 of 80");
}

TEST_F(KqtTest, PrefersTheCompressedFileToThePng) {
    for (const char* png : {"wall.png", "broken.png", "only.png"})
        Put(png, EncodePng({1, 1, {Colour32{1, 2, 3, 4}}}));
    Put("wall.kqt", File());
    Put("broken.kqt", ByteBuffer(100));
    EXPECT_EQ(Kqt::For("wall.png"), "wall.kqt");
    EXPECT_FALSE(Kqt::For("only.png"));
    // The broken texture is left out here, so its fallback to the PNG is tested later from the
    // disk.
    for (const char* png : {"wall.png", "only.png"}) Kqt::Fetch(png);
    // Now the textures no longer need the disk.
    Put("wall.kqt", ByteBuffer(100));
    Put("only.png", ByteBuffer(100));
    const auto wall = Kqt::Png("wall.png");
    // The PNG is one pixel wide, so a width of 12 proves that the compressed file was used.
    EXPECT_EQ(wall->Width(), 12);
    EXPECT_EQ(Kqt::Png("wall.png"), wall);
    EXPECT_EQ(Kqt::Png("only.png")->Width(), 1);
    EXPECT_EQ(Kqt::Png("broken.png")->Width(), 1);
    EXPECT_EQ(Logged.Count("broken.kqt: "), 1);
    EXPECT_FALSE(Kqt::Png("missing.png"));

    // The phone takes away the graphics memory.
    Put("wall.kqt", File());
    // After the upload the pixels are dropped from memory. Restore therefore needs the valid file
    // that was just put back.
    wall->OnPixelsCopied();
    EXPECT_TRUE(wall->Level(0, 0).empty());
    wall->Restore();
    EXPECT_EQ(wall->Level(0, 1)[0], 64);
}

TEST_F(KqtTest, TakesThePngIfTheDeviceCannotUseCompressedTextures) {
    // The device setting is global and would also affect other tests, hence a process of its own.
    Testing::InFreshProcess([this] {
        Put("wall.png", EncodePng({1, 1, {Colour32{1, 2, 3, 4}}}));
        Put("wall.kqt", File());
        Device::HasAstc = false;
        EXPECT_FALSE(Kqt::For("wall.png"));
        EXPECT_EQ(Kqt::Png("wall.png")->Width(), 1);
        EXPECT_EQ(Logged.Last(), "kqt: compressed map textures off (PNG)");
    });
}

}  // namespace
}  // namespace Velmora::World
