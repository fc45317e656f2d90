/*
 * Turns an untyped price record into a price per call or per second and resolution. Amounts stay
 * decimal texts, so no rounding creeps in.
 */
import { asRecord, isRecord } from '../../values'
import type { CanvasPricing } from './types'

const MAX_RESOLUTION_LENGTH = 40

const isDecimalText = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{1,12}(?:\.\d{1,6})?$/.test(value)

/** What a model costs; nothing where the cloud's record is not wholly understood. */
export function projectMediaModelPricing(value: unknown): CanvasPricing | null {
  // The default replaces only a missing currency; null is refused below.
  const { currency = 'CNY', unit, amount, byResolution } = asRecord(value)
  if (currency !== 'CNY') return null
  if (unit === 'call' && isDecimalText(amount)) return { amount, unit, currency }
  if (unit !== 'second' || !isRecord(byResolution)) return null
  const prices: Record<string, string> = {}
  const names = new Set<string>()
  for (const [resolution, price] of Object.entries(byResolution)) {
    const name = resolution.trim().toLowerCase()
    // Names are compared trimmed and in lower case: "1080P" beside "1080p" voids the whole record,
    // as does one bad price.
    if (!name || resolution.length > MAX_RESOLUTION_LENGTH || names.has(name) || !isDecimalText(price)) return null
    names.add(name)
    prices[resolution] = price
  }
  return names.size ? { unit, byResolution: prices, currency } : null
}
