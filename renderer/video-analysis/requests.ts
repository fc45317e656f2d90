export type PageMessages = Record<'success' | 'warning' | 'error', (text: string) => unknown>
