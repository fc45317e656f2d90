import { findOnPath } from './browser.mjs'
import { installOnDebian } from './system-packages.mjs'

const isInstalled = () => findOnPath('ffmpeg') && findOnPath('ffprobe')

/** Only annotated pictures and blocking maps need it, so the studio starts without. */
export async function ensureFfmpeg() {
  if (isInstalled()) return
  await installOnDebian(['ffmpeg'])
  if (!isInstalled()) console.warn('没有找到 ffmpeg：图片标注、站位图和用模型分析视频暂不可用，其余功能不受影响。')
}
