import { expect, test } from 'vitest'
import { rowsToBuild, rowTops } from './rows-in-view'

const TALL = 400
const tops = rowTops(Array.from({ length: 100 }, () => TALL))

test.each<[string, { top: number; bottom: number }, number[], number[]]>([
  ['the view with one spare row each way', { top: 50 * TALL, bottom: 51 * TALL - 1 }, [], [0, 49, 50, 51, 99]],
  ['the row that has the keyboard, with its neighbours', { top: 0, bottom: 0 }, [70], [0, 1, 69, 70, 71, 99]],
  ['no row beyond the ends', { top: 99 * TALL, bottom: 200 * TALL }, [99], [0, 98, 99]],
])('of a long list are built: its ends and %s', (_, view, held, built) => {
  expect(rowsToBuild(tops, view, held)).toEqual(built)
})

test('an empty list has no rows', () => {
  expect(rowsToBuild(rowTops([]), { top: 0, bottom: 900 }, [])).toEqual([])
})
