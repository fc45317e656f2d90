import { ensureBrowser } from '../../scripts/browser.mjs'
import { lendMediaTools } from '../../scripts/canvas-component.mjs'
import { ensureBuild } from '../../scripts/ensure-build.mjs'
import { noteRunning } from '../../scripts/running.mjs'

export default async function setUp(): Promise<void> {
  // Once for all scenarios: a build takes away the files that open studios still load.
  await Promise.all([ensureBrowser(), ensureBuild()])
  await noteRunning()
  lendMediaTools()
}
