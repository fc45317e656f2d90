import { Refusal } from './http'

const FREE_GUESSES = 10
const FIRST_PAUSE_MS = 60_000
const LONGEST_PAUSE_MS = 3600_000

/** Whoever tries passwords waits longer after every wrong one. Each guesser has a pause of his own, and holds up nobody else. */
export function createGuessLimit() {
  const guessers = new Map<string, { wrong: number; mayGoOnAt: number }>()
  return {
    /** Counts as wrong until `proveRight`, since guesses can come all at once. */
    begin(guesser: string): void {
      const { wrong, mayGoOnAt } = guessers.get(guesser) ?? { wrong: 0, mayGoOnAt: 0 }
      const waitMs = mayGoOnAt - Date.now()
      if (waitMs > 0) throw new Refusal(429, `密码错误次数过多，请在 ${Math.ceil(waitMs / 1000)} 秒后再试`)
      const pauses = wrong + 1 - FREE_GUESSES
      const pauseMs = pauses < 0 ? 0 : Math.min(FIRST_PAUSE_MS * 2 ** pauses, LONGEST_PAUSE_MS)
      guessers.set(guesser, { wrong: wrong + 1, mayGoOnAt: Date.now() + pauseMs })
    },
    proveRight: (guesser: string) => void guessers.delete(guesser),
  }
}
