import { join } from 'node:path'
import { ROOT } from './project.mjs'

/** Unless told otherwise, the studio takes the canvas component that was built here, and runs it with the same Node. */
export function canvasComponentSettings(env) {
  return {
    TIDEWREN_CANVAS_COMPONENT_DIR: env.TIDEWREN_CANVAS_COMPONENT_DIR || join(ROOT, 'dist/canvas'),
    TIDEWREN_CANVAS_NODE: env.TIDEWREN_CANVAS_NODE || process.execPath,
  }
}
