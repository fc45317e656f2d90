/*
 * Keeps a set of listeners for each event name and calls them synchronously, in the order they
 * were added.
 */
import type { Subscribable } from './types'

export interface Emitter<Events> extends Subscribable<Events> {
  emit<Name extends keyof Events>(name: Name, payload: Events[Name]): void
  hasListeners(name: keyof Events): boolean
}

export function createEmitter<Events>(): Emitter<Events> {
  const listeners: { [Name in keyof Events]?: Set<(payload: Events[Name]) => void> } = {}
  return {
    on(name, listener) {
      const known = listeners[name] ?? new Set()
      listeners[name] = known.add(listener)
      // The set stays in place when its last listener goes, so `hasListeners` has to look at the
      // size.
      return () => void known.delete(listener)
    },
    emit(name, payload) {
      // Iterates over a copy, so listeners added during an emit wait for the next one.
      for (const listener of [...(listeners[name] ?? [])]) listener(payload)
    },
    hasListeners: (name) => Boolean(listeners[name]?.size),
  }
}
