/* Everything the library offers. */
#ifndef KRO_KRO_H
#define KRO_KRO_H

#include "kro/compression.h"
#include "kro/dv.h"
#include "kro/images.h"
#include "kro/jpeg.h"
#include "kro/jpeg2000.h"
#include "kro/jpegxr.h"
#include "kro/matrices.h"
#include "kro/vectors.h"

#endif
