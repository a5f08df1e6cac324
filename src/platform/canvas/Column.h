// Arranges its active children from top to bottom, and makes them as wide as itself. Its height follows from
// them. Arrange is called before the column is drawn. If you need the height earlier, call Arrange yourself.
#pragma once

#include "platform/canvas/Canvas.h"

namespace Velmora::Platform {

class Column : public UiRect {
  public:
    float Spacing = 0;
    void Arrange() override;
};

}  // namespace Velmora::Platform
