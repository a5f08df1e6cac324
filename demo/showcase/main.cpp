// Shows what the platform layer can do.
#include "demo/Show.h"
#include "standins/showcase/Showcase.h"

int main(int count, char** words) {
    return Velmora::Demo::Show(count, words,
                               {.Title = "Showcase",
                                .About = "Scene, light, fog, user interface and sound of the platform layer.",
                                .Build = [](const std::string&) { Velmora::Demo::BuildShowcase(); }});
}
