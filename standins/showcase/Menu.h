// A menu that is drawn over the showcase, with texts, buttons, a list and a progress bar.
#pragma once

namespace Velmora::Demo {

void BuildMenu();

}  // namespace Velmora::Demo
