/* JPEG XR: photo core transform and coefficient coding. */
#ifndef KRO_JPEGXR_H
#define KRO_JPEGXR_H

#include "kro/types.h"

#endif
