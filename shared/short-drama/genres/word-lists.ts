import type { SignalGroup } from '../genre-types'

export const words = (spaced: string): string[] => spaced.split(' ')

/** Signals are words that a script's actions and speeches would use, not an editor's terms for the step. */
export const signalGroup = (id: string, label: string, signals: string): SignalGroup => ({
  id,
  label,
  signals: words(signals),
})
