import { findOnPath } from './browser.mjs'
import { installOnDebian } from './system-packages.mjs'

const isInstalled = () => findOnPath('ffmpeg') && findOnPath('ffprobe')

/** Only annotated pictures and blocking maps need it, so the studio starts without. */
export async function ensureFfmpeg() {
  if (isInstalled()) return
  await installOnDebian(['ffmpeg'])
  if (!isInstalled()) console.warn('没有找到 ffmpeg：图片标注和站位图暂不可用，其余功能不受影响。')
}
