/** Codes of a request that reached nobody: nothing was ordered, and nothing can have been paid. */
export const NEVER_CONNECTED =
  /\b(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|UND_ERR_CONNECT_TIMEOUT)\b/
