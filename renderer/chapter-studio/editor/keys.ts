import { Extension } from '@tiptap/core'

/** Formats that the bar over a selection doesn't offer, and so could not take back. */
const UNOFFERED_FORMATS = [
  'Mod-e',
  'Mod-u',
  'Mod-Shift-b',
  'Mod-Shift-7',
  'Mod-Shift-8',
  'Mod-Alt-c',
  ...[0, 1, 2, 3, 4, 5, 6].map((level) => `Mod-Alt-${level}`),
]

const done = () => true

export const ManuscriptKeysExtension = Extension.create({
  name: 'manuscriptKeys',
  priority: 1000,
  addKeyboardShortcuts: () => Object.fromEntries(UNOFFERED_FORMATS.map((key) => [key, done])),
})

/** Where no table or list has a use for it, Tab stays in the text. Shift+Tab leads out. */
export const UnusedKeysExtension = Extension.create({
  name: 'unusedKeys',
  priority: 1,
  addKeyboardShortcuts: () => ({ Tab: done }),
})
