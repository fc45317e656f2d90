import { AsyncLocalStorage } from 'node:async_hooks'

const listener = new AsyncLocalStorage<() => void>()

/** `hear` is told whenever a model that `action` has asked sends anything, if only that it still thinks. */
export function hearingSignsOfLife<Result>(hear: () => void, action: () => Result): Result {
  return listener.run(hear, action)
}

/** To be taken while the request is made: its answer is read in nobody's context. */
export const signsOfLifeListener = (): (() => void) | undefined => listener.getStore()
