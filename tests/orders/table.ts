// Whatever happens to an order that costs money: it is charged once, and what comes of it reaches the author.
import { expect, test } from 'vitest'
import { MOMENTS, tryMoment } from './moments'
import type { Place, Road } from './road'

export const FOUND_AGAIN = {
  'a quit': 'made, charged 1',
  'a hard kill': 'made, charged 1',
  'a killed browser': 'made, charged 1',
  'another account': 'made, charged 1',
  'the deletion of the project': 'refuses, made, charged 1',
  'the deletion of the record': 'refuses, made, charged 1',
  'a connection lost before the order arrives': 'told, charged 0',
  'a connection lost after it has arrived': 'made, charged 1',
}

/** Nobody keeps the result, so it comes with the answer or not at all. */
export const COMES_ONCE = {
  ...FOUND_AGAIN,
  'a quit': 'asks, made, charged 1',
  'a hard kill': 'told, charged 1',
  'a killed browser': 'told, charged 1',
  'a connection lost after it has arrived': 'told, charged 1',
}

/** It comes to the page that has asked, and whoever deletes the work wants none of it. */
export const ANSWERS_PAGE = {
  ...COMES_ONCE,
  'another account': 'told, charged 1',
  'the deletion of the project': 'deletes, told, charged 1',
}

export const row = <At extends Place>(
  openRoad: () => Road<At> | Promise<Road<At>>,
  outcomes: Record<keyof typeof FOUND_AGAIN, string>,
) => ({
  outcomes,
  async tryAll(): Promise<Record<string, string>> {
    const road = await openRoad()
    const at = await road.begin()
    await road.open(at)
    const found: Record<string, string> = {}
    for (const name of Object.keys(MOMENTS)) found[name] = await tryMoment(at, road, name)
    return found
  },
})

/** The rows of one file are tried one after the other, and the files side by side. */
export function testRows(rows: Record<string, ReturnType<typeof row>>): void {
  test.each(Object.entries(rows))('%s is charged once, and never lost in silence', async (_, { tryAll, outcomes }) =>
    expect(await tryAll()).toEqual(outcomes),
  )
}
