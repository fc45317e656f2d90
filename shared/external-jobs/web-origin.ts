/** Which pages of the web may use this machine. */
export interface WebOriginOptions {
  allowedOrigins: readonly string[]
  /** Only while the web origin itself is one on loopback. */
  allowLoopbackHttp: boolean
}

/** Takes exactly an origin, with or without one slash at its end. */
export function parseOrigin(value: unknown): URL | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined
  const url = new URL(value)
  const isOrigin = url.origin !== 'null' && !url.username && !url.password
  return isOrigin && (value === url.origin || value === `${url.origin}/`) ? url : undefined
}

/** Whether a page at the address may use this machine. Plain http is for one that names its port on 127.0.0.1. */
export function isAllowedWebAddress(
  address: unknown,
  { allowedOrigins, allowLoopbackHttp }: WebOriginOptions,
): boolean {
  if (typeof address !== 'string' || !URL.canParse(address)) return false
  const { origin, username, password, protocol, hostname, port } = new URL(address)
  if (origin === 'null' || username || password) return false
  if (!allowedOrigins.some((allowed) => parseOrigin(allowed)?.origin === origin)) return false
  return protocol === 'https:' || (allowLoopbackHttp && protocol === 'http:' && hostname === '127.0.0.1' && port !== '')
}
