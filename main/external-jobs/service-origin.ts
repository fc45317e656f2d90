import { notBuilt } from './not-built'

/** Answers the origin, and throws for an address that may not be the backend. */
export const normalizeServiceBaseUrl: (address: string, allowLoopbackHttp?: boolean) => string = notBuilt
