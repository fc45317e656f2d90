import { createListeners } from './core/listeners'

/**
 * Called when a browser drops what belongs to an account, because another one or another team comes into its place. For
 * state that outlives the component that made it.
 */
export const accountResets = createListeners()

/** Called before the author changes the account or the team: afterwards the host has paused what belongs to it. */
export const accountDepartures = createListeners()

/**
 * Called when another account signs in, or another team is chosen, while the page goes on. Work of several steps ends
 * here: whoever has begun it pays for it, and nobody else.
 */
export const payerChanges = createListeners()
