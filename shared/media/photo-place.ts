// Cameras note in a photo where it was taken, and a picture of a card goes to teammates, models and readers of an archive.
const GPS_POINTER = 0x8825
const ENTRY_BYTES = 12
/** By the number of the type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8]

function erasePlaceIn(facts: Uint8Array): void {
  const view = new DataView(facts.buffer, facts.byteOffset, facts.byteLength)
  const isLittleEndian = view.getUint16(0) === 0x4949
  const short = (at: number) => view.getUint16(at, isLittleEndian)
  const long = (at: number) => view.getUint32(at, isLittleEndian)
  const entriesOf = (list: number) => Array.from({ length: short(list) }, (_, index) => list + 2 + index * ENTRY_BYTES)
  const erase = (start: number, length: number) => facts.fill(0, start, start + length)

  const pointer = entriesOf(long(4)).find((entry) => short(entry) === GPS_POINTER)
  if (pointer === undefined) return
  const place = long(pointer + 8)
  const entries = entriesOf(place)
  for (const entry of entries) {
    const length = (VALUE_BYTES[short(entry + 2)] ?? 0) * long(entry + 4)
    // A shorter value stands in its entry.
    if (length > 4) erase(long(entry + 8), length)
  }
  erase(place, 2 + entries.length * ENTRY_BYTES)
}

/** Changes the bytes of a JPEG. All others stay as they are, and so does all else that it says of itself. */
export function erasePlace(photo: Uint8Array): void {
  const view = new DataView(photo.buffer, photo.byteOffset, photo.byteLength)
  try {
    if (view.getUint16(0) !== 0xffd8) return
    // The facts come before the picture.
    for (let at = 2; view.getUint8(at) === 0xff && view.getUint8(at + 1) !== 0xda; at += 2 + view.getUint16(at + 2)) {
      const isExif = view.getUint16(at) === 0xffe1 && view.getUint32(at + 4) === 0x45786966
      if (isExif) erasePlaceIn(photo.subarray(at + 10, at + 2 + view.getUint16(at + 2)))
    }
  } catch {
    // It ends too early, and so would its reader.
  }
}
