// `npm run cloud`: the local cloud by itself, which then outlives every studio that uses it.
import { ensureBuild } from './ensure-build.mjs'
import { ensureFfmpeg } from './ffmpeg.mjs'
import { ensurePackages } from './packages.mjs'
import { runScript } from './project.mjs'
import { applySettingsFile } from './settings-file.mjs'

await runScript(async () => {
  applySettingsFile()
  await ensurePackages()
  await ensureFfmpeg()
  await ensureBuild()
  await import(new URL('../dist/host/local-cloud.js', import.meta.url))
})
