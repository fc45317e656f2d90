import { notBuilt } from './not-built'

/** A POST from a page of the service in a real browser. The answer keeps its envelope. */
export const jimengBrowserFetch: (sessionId: string, url: string, body: unknown) => Promise<unknown> = notBuilt

/** Ends the browser and fails what still waits for it. */
export const closeBrowserRoute: () => Promise<void> = async () => {}
