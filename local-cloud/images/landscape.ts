// Hills over water, and the seal that says 示例, as SVG.
import { fnv1a } from '@shared/text/fingerprint'

const PALETTES = [
  { sky: '#1c2b4a', horizon: '#e9b88a', far: '#8a7f96', near: '#16203a', disc: '#fff3d6' },
  { sky: '#dfe8e4', horizon: '#f7f1e1', far: '#9db8b0', near: '#24484a', disc: '#e3a36b' },
  { sky: '#0f1c2e', horizon: '#4f7d96', far: '#41657e', near: '#0a1522', disc: '#f1f0e4' },
  { sky: '#5a3350', horizon: '#f4c9a0', far: '#b9808a', near: '#33203a', disc: '#fff0dc' },
  { sky: '#7fa6c0', horizon: '#f3ecdc', far: '#8fa9b8', near: '#27405a', disc: '#fffaf0' },
]
/**
 * At least 2, as drawView() divides by RIDGES - 1; ridgePath() does the same with PEAKS.
 */
const RIDGES = 4
const PEAKS = 6

/** The two characters as strokes on a square of 100, so that no font is needed. */
const SEAL_STROKES = [
  'M24 16H76M10 41H90M50 41V82Q50 90 38 88M30 56Q24 72 11 82M69 56Q80 68 88 82',
  'M24 9Q18 32 6 47M18 33V91M31 17H64M45 17Q41 42 30 56M42 37H60Q56 72 31 90M38 54L50 65M74 21V68M90 9V82Q90 91 77 89',
]

/** Numbers from 0 to 1, the same for the same seed. */
export function randomSequence(seed: string): () => number {
  let state = fnv1a(seed)
  return () => {
    // Math.imul keeps the low 32 bits of the product and >>> 0 makes the sum unsigned, so that the
    // quotient stays below 1. Other constants would change the picture that belongs to a seed.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}

function ridgePath(width: number, foot: number, rise: number, random: () => number): string {
  const step = width / (PEAKS - 1)
  const shift = random() * step
  // y grows downwards, so heights are taken off the foot. Odd points go up by 0.4 to 1 of the
  // rise, even ones by 0 to 0.6, which favours peaks and dips in turn.
  const heights = Array.from({ length: PEAKS + 3 }, (_, index) => foot - rise * (random() * 0.6 + (index % 2) * 0.4))
  // Each height is the control point of a curve that ends midway to the next, so the joins are
  // smooth. At a width of 600 the step is 120: the first curve ends at -60 or further left, the
  // last beyond 660, and both edges are covered.
  const curves = heights.slice(1).map((y, index) => {
    const x = (index - 1) * step - shift
    return `Q${x} ${heights[index]} ${x + step / 2} ${(heights[index]! + y) / 2}`
  })
  return `M${-3 * step} ${foot}${curves.join('')}V${foot + rise}H${-3 * step}Z`
}

export function seal(width: number, height: number): string {
  const unit = Math.min(width, height)
  // The seal is 0.14 of the short side wide and starts 0.22 from the right edge, which leaves 0.08
  // there as at the top.
  const [x, y, size] = [width - unit * 0.22, unit * 0.08, unit * 0.14]
  const strokes = SEAL_STROKES.map((path, index) => `<path d="${path}" transform="translate(20 ${20 + index * 112})"/>`)
  return `<g transform="translate(${x} ${y}) scale(${size / 140})">
    <rect width="140" height="252" rx="14" fill="#b23a2e"/>
    <g fill="none" stroke="#fbf3e4" stroke-width="8" stroke-linecap="round" stroke-linejoin="round">${strokes.join('')}</g>
  </g>`
}

/** Without the seal, for whoever sets it elsewhere. */
export function drawView(width: number, height: number, seed: string, paletteSeed = seed): string {
  // The numbers must be drawn in the same order, the disc before the ridges, for a seed to keep
  // its view.
  const random = randomSequence(seed)
  const { sky, horizon, far, near, disc } = PALETTES[fnv1a(paletteSeed) % PALETTES.length]!
  const unit = Math.min(width, height)
  const shore = height * 0.78
  const discX = width * (0.2 + random() * 0.35)
  const ridges = Array.from({ length: RIDGES }, (_, index) => {
    const nearness = index / (RIDGES - 1)
    // From back to front the foot sinks and the hills get lower: at a height of 1000 the foot goes
    // from 650 to 780, the rise from 260 to 130.
    const path = ridgePath(width, shore - height * 0.13 * (1 - nearness), height * (0.26 - nearness * 0.13), random)
    // The opaque coat of far keeps the ridges behind from showing through the tint of near, which
    // grows from 0 to 0.9.
    return `<path d="${path}" fill="${far}"/><path d="${path}" fill="${near}" fill-opacity="${nearness * 0.9}"/>
      <path d="${path}" fill="url(#mist)"/>`
  })
  return `<linearGradient id="sky" x2="0" y2="1"><stop stop-color="${sky}"/><stop offset=".62" stop-color="${horizon}"/></linearGradient>
    <linearGradient id="water" x2="0" y2="1"><stop stop-color="${horizon}"/><stop offset="1" stop-color="${far}"/></linearGradient>
    <linearGradient id="mist" x2="0" y2="1"><stop stop-color="${horizon}" stop-opacity="0"/><stop offset="1" stop-color="${horizon}" stop-opacity=".7"/></linearGradient>
    <rect width="100%" height="100%" fill="url(#sky)"/>
    <circle cx="${discX}" cy="${height * 0.27}" r="${unit * 0.11}" fill="${disc}"/>
    ${ridges.join('')}
    <rect y="${shore}" width="100%" height="100%" fill="${horizon}"/>
    <rect y="${shore}" width="100%" height="${height - shore}" fill="url(#water)"/>
    <path transform="translate(${discX} ${height * 0.89}) scale(${unit / 900})" fill="${near}"
      d="M-90 -12Q0 10 90 -16Q60 18 0 18T-90 -12M-34 0Q-30 -34 0 -34T34 0Z"/>
  `
}

export const picture = (width: number, height: number, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`

export const drawLandscape = (width: number, height: number, ...seeds: [string, string?]) =>
  picture(width, height, drawView(width, height, ...seeds) + seal(width, height))
