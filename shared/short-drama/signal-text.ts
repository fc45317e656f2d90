// Where the words of a list stand in a text. A position is -1 when there is none.

export function hasAnySignal(text: string, signals: readonly string[]): boolean {
  return signals.some((signal) => text.includes(signal))
}

/** A signal counts once, however often it occurs. */
export function countSignalHits(text: string, signals: readonly string[]): number {
  return signals.filter((signal) => text.includes(signal)).length
}

export function findSignalPositionAfter(text: string, signals: readonly string[], previous: number): number {
  const positions = signals.map((signal) => text.indexOf(signal, previous + 1)).filter((position) => position >= 0)
  return positions.length > 0 ? Math.min(...positions) : -1
}

export function findFirstSignalPosition(text: string, signals: readonly string[]): number {
  return findSignalPositionAfter(text, signals, -1)
}

export function findLastSignalPosition(text: string, signals: readonly string[]): number {
  return Math.max(-1, ...signals.map((signal) => text.lastIndexOf(signal)))
}
