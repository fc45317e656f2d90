import type { Placement, Rectangle } from '@desktop/types'

interface Size {
  width: number
  height: number
}

const CANVAS_SIZE = { width: 1440, height: 900 }
const CANVAS_MINIMUM = { width: 960, height: 640 }
const DIAGNOSTICS_SIZE = { width: 960, height: 760 }

const within = ({ width, height }: Size, area: Rectangle): Size => ({
  width: Math.min(width, area.width),
  height: Math.min(height, area.height),
})

function centred(wanted: Size, area: Rectangle): Rectangle {
  const size = within(wanted, area)
  const left = area.left + Math.round((area.width - size.width) / 2)
  const top = area.top + Math.round((area.height - size.height) / 2)
  return { left, top, ...size }
}

export const placeCanvasWindow = (area: Rectangle): Placement => ({
  bounds: centred(CANVAS_SIZE, area),
  minSize: within(CANVAS_MINIMUM, area),
})

export const placeDiagnosticsWindow = (area: Rectangle): Placement => ({ bounds: centred(DIAGNOSTICS_SIZE, area) })
