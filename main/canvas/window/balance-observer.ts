import { type CanvasBalanceState, emptyCanvasBalance } from '@shared/canvas/balance'
import { parseCanvasBalance } from '@shared/cloud/balance'

const FIRST_RETRY_MS = 5000
const LONGEST_RETRY_MS = 60_000

interface BalanceObserverOptions {
  read(): Promise<unknown>
  publish(state: CanvasBalanceState): void
  now?(): number
  /** Signals that arrive within this time lead to one reading. */
  coalesceMs?: number
  /** While active, the balance is read at least this often. */
  reconcileMs?: number
}

/** Keeps the balance that the canvas shows fresh, with few readings and none while nobody looks. */
export class DesktopBalanceObserver {
  readonly #options
  #state = emptyCanvasBalance()
  #isActive = false
  #isStopped = false
  /** A reading that began in an earlier epoch is dropped. */
  #epoch = 0
  #isDirty = true
  #isReading = false
  #nextReadAt = 0
  #failures = 0
  #readTimer?: NodeJS.Timeout
  #reconcileTimer?: NodeJS.Timeout

  constructor(options: BalanceObserverOptions) {
    this.#options = { now: Date.now, coalesceMs: 750, reconcileMs: 60_000, ...options }
  }

  getState(): CanvasBalanceState {
    return { ...this.#state }
  }

  setActive(isActive: boolean): void {
    if (this.#isStopped || isActive === this.#isActive) return
    this.#isActive = isActive
    if (!isActive) {
      this.#cancelScheduled()
      clearInterval(this.#reconcileTimer)
      return
    }
    this.#publish()
    this.invalidate()
    this.#reconcileTimer = setInterval(() => this.invalidate(), this.#options.reconcileMs).unref()
  }

  /** The balance may have changed. */
  invalidate(): void {
    if (this.#isStopped) return
    this.#isDirty = true
    if (!this.#isActive || this.#isReading || this.#readTimer) return
    const { coalesceMs, now } = this.#options
    this.#readTimer = setTimeout(
      () => {
        this.#readTimer = undefined
        void this.refresh()
      },
      Math.max(coalesceMs, this.#nextReadAt - now()),
    ).unref()
  }

  /** Another account has signed in. */
  reset(): void {
    this.#epoch++
    this.#state = emptyCanvasBalance()
    this.#failures = 0
    this.#nextReadAt = 0
    // It may wait for long after failures of the other account.
    this.#cancelScheduled()
    // Also while nobody looks: the amounts of the other account must go from the screen.
    if (!this.#isStopped) this.#options.publish(this.getState())
    this.invalidate()
  }

  /** Reads once, when a reading is due. */
  async refresh(): Promise<void> {
    if (!this.#isActive || this.#isReading || !this.#isDirty) return
    this.#isReading = true
    this.#isDirty = false
    const epoch = this.#epoch
    this.#state = { ...this.#state, loading: true }
    this.#publish()
    try {
      const snapshot = parseCanvasBalance(await this.#options.read())
      if (epoch === this.#epoch) this.#noteSuccess({ snapshot, loading: false, stale: false })
    } catch {
      if (epoch === this.#epoch) this.#noteFailure()
    }
    this.#isReading = false
    this.#publish()
    if (this.#isDirty) this.invalidate()
  }

  stop(): void {
    this.setActive(false)
    this.#isStopped = true
    this.#epoch++
  }

  #cancelScheduled(): void {
    clearTimeout(this.#readTimer)
    this.#readTimer = undefined
  }

  #noteSuccess(state: CanvasBalanceState): void {
    const { now, coalesceMs } = this.#options
    this.#state = { ...state, checkedAt: now() }
    this.#failures = 0
    this.#nextReadAt = now() + coalesceMs
  }

  #noteFailure(): void {
    this.#state = { ...this.#state, loading: false, stale: true }
    this.#nextReadAt = this.#options.now() + Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** this.#failures)
    this.#failures++
    this.#isDirty = true
  }

  #publish(): void {
    if (this.#isActive) this.#options.publish(this.getState())
  }
}
