// A picture of the author's own model, whose local cloud ends with the studio.
import { createServer } from 'node:http'
import { listen, loopbackUrl } from '@local-cloud/listen'
import { aPicture } from '@main/assets/testing'
import { deferred } from '@shared/async/waits'
import { onTestFinished } from 'vitest'
import { openStudio, type Studio } from '../harness'
import type { Road } from './road'
import { PICTURE_OF_PROP, STUDIO } from './studio'

const SCRIPT = 'scripts/start.mjs'

async function startImageModel() {
  const model = { url: '', asked: 0, held: Promise.resolve(), breaksNext: '' }
  const server = createServer(async (request, response) => {
    const breaks = model.breaksNext
    model.breaksNext = ''
    if (breaks !== 'before') model.asked++
    if (breaks) return request.destroy()
    await model.held
    // The same one twice is kept once.
    const picture = await aPicture(`rgb(0, 0, ${model.asked})`)
    const answer = { data: [{ b64_json: picture.toString('base64') }] }
    response.setHeader('content-type', 'application/json').end(JSON.stringify(answer))
  })
  model.url = loopbackUrl(await listen(server, 0))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return model
}

type ImageModel = Awaited<ReturnType<typeof startImageModel>>
type OwnStudio = Studio & { model: ImageModel }

export const pictureOfOwnModel: Road<OwnStudio> = {
  ...PICTURE_OF_PROP,
  async begin() {
    const model = await startImageModel()
    const env = { PLOTVANE_CLOUD_URL: '', PLOTVANE_IMAGE_URL: model.url, PLOTVANE_IMAGE_MODEL: 'brush' }
    const studio = await openStudio({ ...STUDIO, script: SCRIPT, signIn: false, env })
    await studio.signIn()
    const start = studio.start.bind(studio, SCRIPT)
    return Object.assign(studio, { model, start })
  },
  charged: ({ model }) => model.asked,
  hold({ model }) {
    const { promise, resolve } = deferred()
    model.held = promise
    return resolve
  },
  breakConnection: ({ model }, when) => void (model.breaksNext = when),
}
