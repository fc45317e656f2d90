type Show = (text: string) => unknown

/** The toasts of a run. They outlive the page, as the run does. */
export interface RunMessages extends Record<'info' | 'success' | 'error', Show> {
  loading(text: string, options: { duration: number }): { destroy(): void }
}
