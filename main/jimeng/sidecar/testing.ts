import { readFileSync } from 'node:fs'
import { startJimengService } from '@tests/harness/jimeng-service'
import { Agent, setGlobalDispatcher } from 'undici'
import { afterAll, beforeEach } from 'vitest'

/** The made-up service for all tests of a file, which thereby go to it as the sidecar does. */
export async function serveJimeng() {
  const service = await startJimengService()
  const initial = { ...service }
  Object.assign(process.env, service.env)
  // "npm test" names the one that it found.
  process.env.PLOTVANE_BROWSER ||= 'chromium'
  setGlobalDispatcher(new Agent({ connect: { ca: readFileSync(service.env.NODE_EXTRA_CA_CERTS!) } }))
  beforeEach(() => {
    Object.assign(service, initial, { refusals: [], submissions: [], cancelled: [], requests: [] })
  })
  afterAll(service.close)
  return service
}
