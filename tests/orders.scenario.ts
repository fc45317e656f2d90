// Whatever happens to an order that costs money: it is charged once, and what comes of it reaches the author.
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './harness'
import { startJimengService } from './harness/jimeng-service'
import { canvasOnJimeng, canvasPicture, canvasSpeech, canvasVideo } from './orders/canvas'
import { MOMENTS, tryMoment } from './orders/moments'
import type { Road } from './orders/road'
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

const ROADS: Record<string, { road: () => Road | Promise<Road>; outcomes: Record<keyof typeof FOUND_AGAIN, string> }> =
  {
    'a picture of the canvas': { road: () => canvasPicture, outcomes: FOUND_AGAIN },
    'a video of the canvas': { road: () => canvasVideo, outcomes: FOUND_AGAIN },
    'speech of the canvas': { road: () => canvasSpeech, outcomes: COMES_ONCE },
    'a picture of a prop': { road: () => recordPicture, outcomes: FOUND_AGAIN },
    'a retouch': { road: () => retouch, outcomes: COMES_ONCE },
    'the voice of a character': { road: () => voice, outcomes: COMES_ONCE },
    'a video on the own Jimeng account': {
      road: jimengRoad,
      outcomes: { ...FOUND_AGAIN, 'a connection lost after it has arrived': 'told, charged 1' },
    },
  }

test.each(Object.entries(ROADS))(
  '%s is charged once, and never lost in silence',
  async (_, { road: openRoad, outcomes }) => {
    const road = await openRoad()
    const studio = await openStudio(road.studio)
    await road.open(studio)
    const found: Record<string, string> = {}
    for (const name of Object.keys(MOMENTS)) found[name] = await tryMoment(studio, road, name)
    expect(found).toEqual(outcomes)
  },
)
