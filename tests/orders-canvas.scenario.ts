import { onTestFinished } from 'vitest'
import { startJimengService } from './harness/jimeng-service'
import { canvasOnJimeng, canvasPicture, canvasSpeech, canvasVideo } from './orders/canvas'
import { COMES_ONCE, FOUND_AGAIN, row, testRows } from './orders/table'

async function jimengRoad() {
  const service = await startJimengService()
  onTestFinished(service.close)
  return canvasOnJimeng(service)
}

testRows({
  'a picture of the canvas': row(() => canvasPicture, FOUND_AGAIN),
  'a video of the canvas': row(() => canvasVideo, FOUND_AGAIN),
  'speech of the canvas': row(() => canvasSpeech, COMES_ONCE),
  'a video on the own Jimeng account': row(jimengRoad, {
    ...FOUND_AGAIN,
    'a connection lost after it has arrived': 'told, charged 1',
  }),
})
