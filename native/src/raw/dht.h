#pragma once
#include "mosaic.h"

namespace pellux {

/**
 * The colours of every pixel by the RAW library's "DHT" interpolation, which holds them together best where noise
 * is to go. The tiles may run at the same time: the library itself takes seconds for a whole picture.
 */
int dhtTiles(const Mosaic&);
/** `white` is the most that the sensor can tell of any colour. */
void dhtTile(const Mosaic&, float white, int tile, Frame& target);

}  // namespace pellux
