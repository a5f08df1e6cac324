#include "effects/scene/EffectKeys.h"
