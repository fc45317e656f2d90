// Installs and builds what has changed, for the scripts that then go on as the program.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { ensureBuild, isBuildStale } from './ensure-build.mjs'
import { isStudioOpen } from './open-studio.mjs'
import { assertNodeIsRecent, ensurePackages, stalePackages } from './packages.mjs'
import { ROOT } from './project.mjs'
import { isNotedRunning, noteRunning } from './running.mjs'

const isRunning = async () =>
  (await isNotedRunning()) || (existsSync(join(ROOT, 'dist', 'host')) && (await isStudioOpen()))

export async function ensureProgram() {
  assertNodeIsRecent()
  const isStale = stalePackages().length > 0 || isBuildStale()
  if (isStale && (await isRunning())) {
    console.log('程序有更新，但旧版本还在运行。请把它完全退出，再重新启动，更新才会生效。')
  } else if (isStale) {
    await ensurePackages()
    await ensureBuild()
  }
  await noteRunning()
}
