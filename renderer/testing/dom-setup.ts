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
})
