import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseEnv } from 'node:util'
import { ROOT, readText } from './project.mjs'

/** `~` as in a shell. Whoever has data in a folder that is really called that goes on finding them. */
const withHome = (value) => (/^~(?=$|[/\\])/.test(value) && !existsSync(value) ? homedir() + value.slice(1) : value)

/** Takes the settings of `.env` that the environment does not give. */
export function applySettingsFile(path = join(ROOT, '.env'), env = process.env) {
  // Editors on Windows put a byte order mark first, which would become part of the first name.
  const settings = parseEnv((readText(path) ?? '').replace(/^\uFEFF/, ''))
  for (const [name, value] of Object.entries(settings)) if (value) env[name] ??= withHome(value)
}
