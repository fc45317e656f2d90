import { ensureBrowser } from '../../scripts/browser.mjs'
import { lendMediaTools } from '../../scripts/canvas-component.mjs'
import { ensureBuild } from '../../scripts/ensure-build.mjs'

export default async function setUp(): Promise<void> {
  await Promise.all([ensureBrowser(), ensureBuild()])
  lendMediaTools()
}
