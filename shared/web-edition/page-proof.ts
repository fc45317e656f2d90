// A browser sends its cookies to every port of a machine, behind which other users may listen. So a page of the studio
// proves with what only its own origin can read that a request is its own.

/** In the answer to a sign-in, and then in every request. It belongs to the cookie of that sign-in. */
export const PAGE_KEY_HEADER = 'x-vq-page-key'

/** In requests to sign in: this browser may make accounts. */
export const ACCESS_KEY_HEADER = 'x-vq-access-key'

/** Where the page that hands the browser its access key leaves it. */
export const ACCESS_KEY_ITEM = 'vq-web:access-key'

/** In every answer, and then in the addresses that the browser asks for by itself: pictures and event streams. */
export const TICKET_HEADER = 'x-vq-ticket'
export const TICKET = 'ticket'
