import { chmodSync, existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseEnv } from 'node:util'
import { ROOT, readText } from './project.mjs'

/** `~` as in a shell. Whoever has data in a folder that is really called that goes on finding them. */
const withHome = (value) => (/^~(?=$|[/\\])/.test(value) && !existsSync(value) ? homedir() + value.slice(1) : value)

/** It holds keys that cost money, and a copy of the example is open to all. A mode that spares only a group was chosen. */
function closeToOthers(path) {
  try {
    const { mode } = statSync(path)
    if (mode & 0o004) chmodSync(path, mode & 0o700)
  } catch {
    // There is none, or it belongs to somebody else.
  }
}

/** Takes the settings of `.env` that the environment does not give. */
export function applySettingsFile(path = join(ROOT, '.env'), env = process.env) {
  closeToOthers(path)
  // Editors on Windows put a byte order mark first, which would become part of the first name.
  const settings = parseEnv((readText(path) ?? '').replace(/^\uFEFF/, ''))
  for (const [name, value] of Object.entries(settings)) if (value) env[name] ??= withHome(value)
}
