// Preloaded into the host and its threads. A file named after a moment, in the scenario's folder for files,
// ends the persistence worker at that moment of its next batch, and is used up by it.
const { existsSync, rmSync } = require('node:fs')
const { join } = require('node:path')
const { parentPort } = require('node:worker_threads')

function endIfAsked(moment) {
  const request = join(process.env.PLOTVANE_USER_DATA_DIR ?? '', '..', 'files', moment)
  if (!existsSync(request)) return
  rmSync(request)
  process.exit(1)
}

if (parentPort) {
  const on = parentPort.on.bind(parentPort)
  const post = parentPort.postMessage.bind(parentPort)
  Object.assign(parentPort, {
    on: (name, listener) =>
      on(name, (message) => {
        if (message?.mutations) endIfAsked('before-commit')
        listener(message)
      }),
    postMessage(message, transfers) {
      if (message?.receipt) endIfAsked('after-commit')
      post(message, transfers)
    },
  })
}
