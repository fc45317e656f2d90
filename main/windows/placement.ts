import type { Placement, Rectangle } from '@desktop/types'
import { clamp } from '@shared/values'

const DEFAULT_SIZE = { width: 1440, height: 900 }
const MINIMUM_SIZE = { width: 1024, height: 680 }

export function centerIn(workArea: Rectangle, { width, height }: Pick<Rectangle, 'width' | 'height'>): Rectangle {
  const left = workArea.left + Math.round((workArea.width - width) / 2)
  const top = workArea.top + Math.round((workArea.height - height) / 2)
  return { left, top, width, height }
}

/** Nine tenths of the work area within the product's limits, in its middle. */
export function placeMainWindow(workArea: Rectangle): Placement {
  const minSize = {
    width: Math.min(MINIMUM_SIZE.width, workArea.width),
    height: Math.min(MINIMUM_SIZE.height, workArea.height),
  }
  const width = clamp(Math.round(workArea.width * 0.9), minSize.width, DEFAULT_SIZE.width)
  const height = clamp(Math.round(workArea.height * 0.9), minSize.height, DEFAULT_SIZE.height)
  return { bounds: centerIn(workArea, { width, height }), minSize }
}
