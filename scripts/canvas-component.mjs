import { randomUUID } from 'node:crypto'
import { mkdirSync, realpathSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findOnPath } from './browser.mjs'
import { ROOT } from './project.mjs'

const BUILT_COMPONENT = join(ROOT, 'dist/canvas')

/** Unless told otherwise, the studio takes the canvas component that was built here, and runs it with the same Node. */
export function canvasComponentSettings(env) {
  return {
    TIDEWREN_CANVAS_COMPONENT_DIR: env.TIDEWREN_CANVAS_COMPONENT_DIR || BUILT_COMPONENT,
    TIDEWREN_CANVAS_NODE: env.TIDEWREN_CANVAS_NODE || process.execPath,
  }
}

/** In one step, since another studio may be starting from the same folder. */
function replaceFile(path, write) {
  const temporary = `${path}.${randomUUID()}`
  write(temporary)
  renameSync(temporary, path)
}

/** Jobs of the web edition run the component's own media tools only. The built one borrows those of the system. */
export function lendMediaTools() {
  const [ffmpeg, ffprobe] = ['ffmpeg', 'ffprobe'].map(findOnPath)
  if (!ffmpeg || !ffprobe) return
  const folder = join(BUILT_COMPONENT, 'bin')
  try {
    mkdirSync(folder, { recursive: true })
    replaceFile(join(folder, 'ffmpeg'), (path) => symlinkSync(ffmpeg, path))
    replaceFile(join(folder, 'ffprobe'), (path) => symlinkSync(ffprobe, path))
    const note = { mode: 'macos-development-only', ffmpeg: realpathSync(ffmpeg) }
    replaceFile(join(BUILT_COMPONENT, 'dev-manifest.json'), (path) => writeFileSync(path, JSON.stringify(note)))
  } catch (error) {
    console.warn(`网页版的 ffmpeg 任务不可用：${error.message}`)
  }
}
