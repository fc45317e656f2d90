// Every wait of the scrapers goes through here.

/** @param {number} ms Blocks the thread for so long. */
function sleep(ms) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}

const now = () => Date.now()

module.exports = { sleep, now }
