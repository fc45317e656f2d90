import { createGate } from '@shared/async/gate'

const WIDTH = 480

// A player keeps its connection, and a browser has six for one backend. Saving needs one of them.
const gate = createGate(2)
const stills = new Map<string, Promise<string>>()

async function takeStill(url: string): Promise<string> {
  const video = document.createElement('video')
  try {
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve
      video.onerror = () => reject(new Error('视频暂时不能播放'))
      video.muted = true
      video.preload = 'auto'
      video.src = url
    })
    const canvas = document.createElement('canvas')
    canvas.width = WIDTH
    canvas.height = Math.round((WIDTH * video.videoHeight) / video.videoWidth) || WIDTH
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/webp')
  } finally {
    video.removeAttribute('src')
    video.load()
  }
}

/** The first picture of a video, taken once. */
export function stillOf(url: string): Promise<string> {
  const known = stills.get(url)
  if (known) return known
  const still = gate.run(() => takeStill(url))
  stills.set(url, still)
  // It may have been on its way to this machine.
  still.catch(() => stills.delete(url))
  return still
}
