// Which work a sign of life belongs to. Work hands its signal to each of its requests.
const listeners = new WeakMap<AbortSignal, () => void>()

export const hearSignsOfLife = (signal: AbortSignal, listener: () => void) => void listeners.set(signal, listener)

export const noteSignOfLife = (signal?: AbortSignal) => signal && listeners.get(signal)?.()
