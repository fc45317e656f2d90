/*
 * Runs `erasePlace` on a tiny photo held as base64 and compares it byte by byte with an untouched
 * copy.
 */
import { expect, test } from 'vitest'
import { erasePlace } from './photo-place'

/** One pixel. It is called Harbour, and was taken at 31°14′ N by WGS-84. */
const PHOTO = `/9j/4QEmRXhpZgAASUkqAAgAAAAIAA4BAgAIAAAAfgAAABIBAwABAAAAAQAAABoBBQABAAAAbgAAABsBBQABAAAAdgAAACgBAwABAAAAAgAAABMC
AwABAAAAAQAAAGmHBAABAAAAhgAAACWIBAABAAAA1AAAAAAAAAA4YwAA6AMAADhjAADoAwAASGFyYm91cgAGAACQBwAEAAAAMDIxMAGRBwAEAAAAAQIDAACg
BwAEAAAAMDEwMAGgAwABAAAA//8AAAKgBAABAAAAAQAAAAOgBAABAAAAAQAAAAAAAAADAAEAAgACAAAATgAAAAIABQADAAAABgEAABIAAgAHAAAA/gAAAAAA
AABXR1MtODQAAB8AAAABAAAADgAAAAEAAAAFAAAAAQAAAP/bAEMA`

/**
 * Offsets from the start of the file, with the end exclusive: only bytes 224 to 297 may differ.
 */
const PLACE = { start: 224, end: 298 }

/**
 * `atob` skips line breaks, so the text may span several lines.
 */
const bytesOf = (photo: string) => Uint8Array.from(atob(photo), (character) => character.charCodeAt(0))

test('a photo no longer tells where it was taken, and all else stays', () => {
  const [photo, original] = [bytesOf(PHOTO), bytesOf(PHOTO)]
  erasePlace(photo)
  const text = String.fromCharCode(...photo)
  expect([text.includes('Harbour'), text.includes('WGS-84')]).toEqual([true, false])
  const changed = [...photo.keys()].filter((at) => photo[at] !== original[at])
  expect(changed.filter((at) => at < PLACE.start || at >= PLACE.end)).toEqual([])

  // Photos cut off at every seventh length, starting with an empty one, must not throw.
  for (let length = 0; length < original.length; length += 7)
    expect(() => erasePlace(original.slice(0, length))).not.toThrow()
})
