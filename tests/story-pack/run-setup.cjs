// The browser setup on a machine of the test's own making. It lists and stops only the process named in `running`:
// the real stop commands would end every Chrome there is.
const fs = require('node:fs')
const { join } = require('node:path')
const { setTimeout: delay } = require('node:timers/promises')

const { SETUP_SCRIPT, SETUP_HOME: home, SETUP_WAIT_MS, SETUP_DIES_AT_COPY } = process.env
const running = join(home, 'running')
const listChromePids = () => (fs.existsSync(running) ? [Number(fs.readFileSync(running, 'utf8'))] : [])

function killChrome() {
  for (const pid of listChromePids()) process.kill(pid, 'SIGKILL')
  fs.rmSync(running, { force: true })
}

const { copyFileSync } = fs
let copies = 0
fs.copyFileSync = (...args) => {
  if (++copies === Number(SETUP_DIES_AT_COPY)) process.kill(process.pid, 'SIGKILL')
  copyFileSync(...args)
}

/** The started program has had its turn when it has written its id. */
async function wait() {
  while (!fs.existsSync(join(home, 'started'))) await delay(10)
  await delay(Number(SETUP_WAIT_MS))
}

const config = { chromePaths: [join(home, 'chrome')], profileDir: join(home, 'data'), listChromePids, killChrome }
require(SETUP_SCRIPT)
  .main(process.argv.slice(2), { platforms: { [process.platform]: config }, home, wait })
  .then((code) => (process.exitCode = code))
