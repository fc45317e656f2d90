// Whether a studio of any release is open on the data that `npm start` would open. Older ones leave no other sign.
import { createHash } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

const ANSWER_WITHIN_MS = 2000

function dataFolder({ env, platform }) {
  const named = env.PLOTVANE_USER_DATA_DIR?.trim()
  if (named) return resolve(named)
  if (platform === 'win32') return join(env.APPDATA || join(homedir(), 'AppData', 'Roaming'), 'plotvane')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'plotvane')
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'plotvane')
}

/** The lock at which a second start knocks (`desktop/system/single-instance.ts`). It can't change: old studios hold it. */
function lockOf(folder, { env, platform }) {
  const name = `desktop-${createHash('sha256').update(realpathSync(folder)).digest('hex').slice(0, 24)}`
  if (platform === 'win32') return `\\\\.\\pipe\\${name}`
  return join(env.PLOTVANE_PRIVATE_DIR?.trim() || join(homedir(), '.plotvane'), `${name}.sock`)
}

/** An open studio also shows its window. */
export function isStudioOpen(machine = process) {
  return new Promise((settle) => {
    try {
      const socket = connect(lockOf(dataFolder(machine), machine))
      socket.on('error', () => settle(false)).on('close', () => settle(false))
      socket.on('data', () => settle(true)).on('end', () => socket.destroy())
      // One that hangs is open all the same.
      socket.setTimeout(ANSWER_WITHIN_MS, () => {
        settle(true)
        socket.destroy()
      })
    } catch {
      // Without the folder there was never a studio.
      settle(false)
    }
  })
}
