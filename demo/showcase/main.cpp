// Shows a scene with everything that the platform layer can do, in a window or as an image.
#include "demo/Show.h"
#include "standins/showcase/Showcase.h"

int main(int count, char** words) {
    return Velmora::Demo::Show(count, words,
                               {.Title = "Showcase",
                                .About = "Scene, light, fog, user interface and sound of the platform layer.",
                                .Build = [](const std::string&) { Velmora::Demo::BuildShowcase(); }});
}
