/** Shown over whatever page is open when work ends. */
export type StudioMessages = Record<'success' | 'info' | 'warning' | 'error', (text: string) => unknown>
