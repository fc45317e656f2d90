import { ensureBuild } from './ensure-build.mjs'
import { ensurePackages } from './packages.mjs'
import { runScript } from './project.mjs'

await runScript(async () => {
  await ensurePackages()
  await ensureBuild()
})
