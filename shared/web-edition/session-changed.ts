/** The `code` of a failure in a browser whose account or team has changed meanwhile. Nobody waits for it any more. */
export const SESSION_CHANGED = 'SESSION_CHANGED'
