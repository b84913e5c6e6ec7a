/* JPEG 2000: wavelets, code-blocks, component transforms. */
#ifndef KRO_JPEG2000_H
#define KRO_JPEG2000_H

#include "kro/types.h"

#endif
