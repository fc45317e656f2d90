/*
 * Turns an order's ratio and resolution into even pixel sizes, with an unreadable ratio taken as
 * 16:9.
 */
import { clamp } from '@shared/values'
import type { VideoOrder } from './task'

const DEFAULT_SHORT_EDGE = 720
const MOST_OBLONG = 3

const even = (length: number) => Math.round(length / 2) * 2

/** In pixels. The resolution names the shorter edge. */
export function frameSize({ ratio, resolution }: Pick<VideoOrder, 'ratio' | 'resolution'>) {
  const [, across = 16, down = 9] = (/^(\d+):(\d+)$/.exec(ratio) ?? []).map(Number)
  const proportion = clamp(across / down || 1, 1 / MOST_OBLONG, MOST_OBLONG)
  const short = clamp(Number.parseInt(resolution, 10) || DEFAULT_SHORT_EDGE, 240, 1080)
  // For 9:16 at 480p the proportion is 0.5625, so 480 × 16/9 = 853.3 becomes 854 and the frame is
  // 480x854.
  const long = even(short * Math.max(proportion, 1 / proportion))
  return proportion >= 1 ? { width: long, height: even(short) } : { width: even(short), height: long }
}
