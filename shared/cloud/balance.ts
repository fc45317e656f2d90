/*
 * Turns an unknown answer into a checked balance snapshot or throws, and recognises by its wording
 * a failure that comes from missing balance.
 */
import { asRecord, choice, errorMessage } from '../values'
import type { CloudBalanceSnapshot } from './types'

/**
 * Zero passes; negative numbers, NaN, Infinity and numeric strings do not.
 */
const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0

export function parseCanvasBalance(value: unknown): CloudBalanceSnapshot {
  const { currency, balance, frozenAmount, totalSpent, mode } = asRecord(value)
  if (currency !== 'CNY' || !isAmount(balance) || !isAmount(frozenAmount) || !isAmount(totalSpent)) {
    throw new Error('Invalid cloud balance snapshot')
  }
  // A mode outside the list becomes 'UNKNOWN' instead of an error.
  return { currency, balance, frozenAmount, totalSpent, mode: choice(mode, ['OFF', 'SHADOW', 'ENFORCE'], 'UNKNOWN') }
}

/** Clouds and models have no common code for it. */
export const tellsOfBalance = (error: unknown): boolean =>
  /余额不足|额度不足|insufficient[ _](?:balance|quota)/i.test(errorMessage(error))
