/* Linear equations. */
#ifndef KRO_MATRICES_H
#define KRO_MATRICES_H

#include "kro/types.h"

#endif
