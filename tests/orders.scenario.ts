// Whatever happens to an order that costs money: it is charged once, and what comes of it reaches the author.
import { expect, onTestFinished, test } from 'vitest'
import { startJimengService } from './harness/jimeng-service'
import { storyboard } from './orders/browser'
import { canvasOnJimeng, canvasPicture, canvasSpeech, canvasVideo } from './orders/canvas'
import { MOMENTS, tryMoment } from './orders/moments'
import { assistant, longText } from './orders/reading'
import type { Place, Road } from './orders/road'
import { recordPicture, retouch, voice } from './orders/studio'

async function jimengRoad(): Promise<Road> {
  const service = await startJimengService()
  onTestFinished(service.close)
  return canvasOnJimeng(service)
}

const FOUND_AGAIN = {
  'a quit': 'made, charged 1',
  'a hard kill': 'made, charged 1',
  'another account': 'made, charged 1',
  'the deletion of the project': 'refuses, made, charged 1',
  'the deletion of the record': 'refuses, made, charged 1',
  'a connection lost before the order arrives': 'told, charged 0',
  'a connection lost after it has arrived': 'made, charged 1',
}

/** Nobody keeps the result, so it comes with the answer or not at all. */
const COMES_ONCE = {
  ...FOUND_AGAIN,
  'a quit': 'asks, made, charged 1',
  'a hard kill': 'told, charged 1',
  'a connection lost after it has arrived': 'told, charged 1',
}

/** It comes to the page that has asked, and whoever deletes the work wants none of it. */
const ANSWERS_PAGE = {
  ...COMES_ONCE,
  'another account': 'told, charged 1',
  'the deletion of the project': 'deletes, told, charged 1',
}

/** A job that was cut off waits for the author, who alone may pay for the same part again. */
const WAITS_FOR_AUTHOR = {
  ...ANSWERS_PAGE,
  'a quit': 'told, charged 1',
  'the deletion of the record': 'deletes, made, charged 1',
}

/** Its backend goes on without the page, but not without the process that makes it. */
const GOES_ON = { ...ANSWERS_PAGE, 'a quit': 'made, charged 1', 'another account': 'made, charged 1' }

const row = <At extends Place>(begin: () => Road<At> | Promise<Road<At>>, outcomes: typeof FOUND_AGAIN) => ({
  outcomes,
  async try() {
    const road = await begin()
    const at = await road.begin()
    await road.open(at)
    const found: Record<string, string> = {}
    for (const name of Object.keys(MOMENTS)) found[name] = await tryMoment(at, road, name)
    return found
  },
})

const ROADS = {
  'a picture of the canvas': row(() => canvasPicture, FOUND_AGAIN),
  'a video of the canvas': row(() => canvasVideo, FOUND_AGAIN),
  'speech of the canvas': row(() => canvasSpeech, COMES_ONCE),
  'a picture of a prop': row(() => recordPicture, FOUND_AGAIN),
  'a retouch': row(() => retouch, COMES_ONCE),
  'the voice of a character': row(() => voice, COMES_ONCE),
  'a video on the own Jimeng account': row(jimengRoad, {
    ...FOUND_AGAIN,
    'a connection lost after it has arrived': 'told, charged 1',
  }),
  'an answer of the assistant': row(() => assistant, ANSWERS_PAGE),
  'a reading of a whole book': row(() => longText, WAITS_FOR_AUTHOR),
  'a storyboard in a browser': row(() => storyboard, GOES_ON),
}

test.each(Object.entries(ROADS))('%s is charged once, and never lost in silence', async (_, { outcomes, ...road }) =>
  expect(await road.try()).toEqual(outcomes),
)
