// A menu over the showcase: what the canvas can do.
#pragma once

namespace Velmora::Demo {

void BuildMenu();

}  // namespace Velmora::Demo
