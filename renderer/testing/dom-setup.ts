import { afterAll, afterEach } from 'vitest'

// What the component kit asks of a browser and jsdom does not have.
const ignore = () => {}

Object.assign(window, {
  scrollTo: ignore,
  matchMedia: (media: string) => ({
    media,
    matches: false,
    addEventListener: ignore,
    removeEventListener: ignore,
    addListener: ignore,
    removeListener: ignore,
  }),
  ResizeObserver: class {
    observe = ignore
    unobserve = ignore
    disconnect = ignore
  },
  // Everything is in view.
  IntersectionObserver: class {
    readonly #tell: (entries: object[]) => void
    constructor(tell: (entries: object[]) => void) {
      this.#tell = tell
    }
    observe(target: Element): void {
      this.#tell([{ target, isIntersecting: true }])
    }
    unobserve = ignore
    disconnect = ignore
  },
})

// A page's timers end with it. Node's would go on while a busy machine ends the worker, and find no window.
const { clearTimeout: end } = globalThis
const timers: number[] = []
const remembered: ProxyHandler<typeof setTimeout> = {
  apply(start, self, args) {
    const timer = Reflect.apply(start, self, args)
    timers.push(timer)
    return timer
  },
}
globalThis.setTimeout = new Proxy(globalThis.setTimeout, remembered)
globalThis.setInterval = new Proxy(globalThis.setInterval, remembered)
afterAll(() => timers.forEach(end))

// Each test finds a browser that was never used.
afterEach(() => localStorage.clear())
