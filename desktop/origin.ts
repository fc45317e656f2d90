/** Where the application's pages live: a reserved name that never resolves. Their storage is keyed by it, so it never changes. */
export const PAGE_ORIGIN = 'https://app.invalid'
