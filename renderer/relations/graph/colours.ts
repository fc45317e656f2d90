import { NEW_ORGANIZATION_COLOR } from '@renderer/store/story/organizations'
import type { OrganizationRecord } from '@shared/workspace/types'

export const ACCENT_PALETTE = ['#4f7cac', '#3f8f83', '#b5763a', '#a9566b', '#7668ad', '#6b8a3f', '#b25d45', '#4a8ba3']

type Rgb = [red: number, green: number, blue: number]

function hashString(text: string): number {
  let hash = 0
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0
  return hash
}

/** The first colour of a colour or gradient; without one, a colour that the seed always gets. */
export function resolveAccentColor(source: string, seed: string): string {
  const hex = /#(?:[0-9a-f]{6}|[0-9a-f]{3})/i.exec(source)?.[0]
  if (hex) return hex
  const parts = /rgba?\(([^)]+)\)/i.exec(source)?.[1]
  if (parts) return `rgb(${parts.split(',').slice(0, 3).join(',')})`
  return ACCENT_PALETTE[Math.abs(hashString(seed)) % ACCENT_PALETTE.length]!
}

/** Until its author chooses one, it goes by the organization's name. */
export function emblemColorOf({ color, name }: Pick<OrganizationRecord, 'color' | 'name'>): string {
  return resolveAccentColor(color === NEW_ORGANIZATION_COLOR ? '' : color, name)
}

export function parseColorToRgb(color: string): Rgb | undefined {
  const hex = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(color)?.[1]
  const [red = Number.NaN, green = Number.NaN, blue = Number.NaN] = hex
    ? (hex.length === 3 ? hex.replace(/./g, '$&$&') : hex).match(/../g)!.map((pair) => Number.parseInt(pair, 16))
    : (/^rgb\(([^)]+)\)$/i.exec(color)?.[1]?.split(',') ?? []).map((part) => Number.parseInt(part, 10))
  return Number.isNaN(red + green + blue) ? undefined : [red, green, blue]
}

/** A darker shade, so that a pale accent still has an edge. */
export function resolveBorderColor(accent: string): string {
  const rgb = parseColorToRgb(accent)
  return rgb ? `rgb(${rgb.map((channel) => Math.round(channel * 0.78)).join(',')})` : '#64748b'
}
