import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { extname } from 'node:path'

/** A real video that grows brighter from start to end. Written in one go, it does not know its own length. */
export function writeTestVideo(path: string, seconds: number, { inOneGo = false } = {}): void {
  const picture = `color=c=black:s=320x180:r=5:d=${seconds},geq=lum='16+200*T/${seconds}':cb=128:cr=128`
  const make = (...output: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', picture, ...output])
  if (inOneGo) writeFileSync(path, make('-f', extname(path).slice(1), 'pipe:1'))
  else make(path)
}
