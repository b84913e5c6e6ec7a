/* Arrays of samples: interleaving, scaled split and join. */
#ifndef KRO_VECTORS_H
#define KRO_VECTORS_H

#include "kro/types.h"

#endif
