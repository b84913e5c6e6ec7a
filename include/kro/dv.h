/* DV and DV100: decoding of segments, transforms, pixel layouts. */
#ifndef KRO_DV_H
#define KRO_DV_H

#include "kro/types.h"

#endif
