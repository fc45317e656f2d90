// Preloaded into the host and its threads. A file named after a moment, in the scenario's folder for files,
// ends the persistence worker at that moment of its next batch, and is used up by it.
const { existsSync, rmSync } = require('node:fs')
const { join } = require('node:path')
const { parentPort } = require('node:worker_threads')

/** @param {string} moment */
function endIfAsked(moment) {
  const request = join(process.env.PLOTVANE_USER_DATA_DIR ?? '', '..', 'files', moment)
  if (!existsSync(request)) return
  rmSync(request)
  process.exit(1)
}

if (parentPort) {
  const port = parentPort
  const post = port.postMessage.bind(port)
  port.postMessage = (message) => {
    if (message?.type === 'ready') port.prependListener('message', () => endIfAsked('before-commit'))
    if (message?.receipt) endIfAsked('after-commit')
    post(message)
  }
}
