// `npm run cloud`: the local cloud by itself, which then outlives every studio that uses it.
import { ensureProgram } from './ensure-program.mjs'
import { ensureFfmpeg } from './ffmpeg.mjs'
import { runScript } from './project.mjs'
import { applySettingsFile } from './settings-file.mjs'

await runScript(async () => {
  applySettingsFile()
  await ensureProgram()
  await ensureFfmpeg()
  await import(new URL('../dist/host/local-cloud.js', import.meta.url))
})
