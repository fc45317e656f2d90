import { expect, it } from 'vitest'
import { spokenLines } from './spoken-lines'

const SCRIPT = `INT. KITCHEN - NIGHT

Clara opens the drawer.

GRANDMA ROSE (V.O.)
(softly)
Smile, Mia! You are about to
become a Whitmore.

MRS. O’BRIEN (CONT'D)
It's 8:30.
(beat)
Go.

SMASH CUT TO:

BLACK.`

it.each([
  ['with blank lines', SCRIPT],
  ['without', SCRIPT.replace('to\nbecome', 'to become').replace(/\n+/g, '\n')],
])('a name on a line of its own speaks what stands below it, in a file %s', (_, script) => {
  const lines = spokenLines(script)
  expect(lines.map(({ text }) => text).filter(Boolean)).toEqual([
    'INT. KITCHEN - NIGHT',
    'Clara opens the drawer.',
    'GRANDMA ROSE (V.O.): (softly) Smile, Mia! You are about to become a Whitmore.',
    "MRS. O’BRIEN (CONT'D): It's 8:30. (beat) Go.",
    'SMASH CUT TO:',
    'BLACK.',
  ])
  expect(lines.map(({ written }) => written).join('\n')).toBe(script)
})

it.each([
  '1-1 夜 内 KTV\nKTV\n林晚推门进来。\nTOM\n你来了？\nTOM：OK',
  'INSERT - A RING\nIt falls.\nTHREE YEARS LATER\nRain.\nTHE NEXT MORNING\nBirds.',
])('finds nobody who speaks in %j', (script) => {
  expect(spokenLines(script).map(({ text }) => text)).toEqual(script.split('\n'))
})
