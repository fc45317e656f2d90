/** How members that have no channel report to the page's listeners, under the names of the listener members. */
export function createWebEvents() {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  return {
    subscribeWebEvent<Payload>(name: string, listener: (payload: Payload) => void): () => void {
      const entry = (payload: unknown) => listener(payload as Payload)
      const group = listeners.get(name) ?? new Set()
      listeners.set(name, group.add(entry))
      return () => {
        group.delete(entry)
        if (!group.size && listeners.get(name) === group) listeners.delete(name)
      }
    },
    notifyWebEvent(name: string, payload: unknown): void {
      for (const listener of [...(listeners.get(name) ?? [])]) {
        try {
          listener(payload)
        } catch (error) {
          console.error(`[web] ${name} listener failed:`, error)
        }
      }
    },
  }
}

export type WebEvents = ReturnType<typeof createWebEvents>
