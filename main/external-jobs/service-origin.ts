const LOOPBACK_ADDRESS = /^http:\/\/127\.0\.0\.1:(\d+)\/?$/i

/** The origin of the backend that external jobs belong to. Plain http needs the switch, 127.0.0.1 and a port. */
export function normalizeServiceBaseUrl(address: string, allowLoopbackHttp = false): string {
  const url = new URL(address)
  const loopbackPort = allowLoopbackHttp ? Number(LOOPBACK_ADDRESS.exec(address)?.[1]) : 0
  const isTrusted = url.protocol === 'https:' || loopbackPort > 0
  const isOrigin = url.origin !== 'null' && url.pathname === '/' && !/[?#]/.test(address)
  if (isTrusted && isOrigin && !url.username && !url.password) return url.origin
  throw new TypeError('Plan A service base URL must be a trusted HTTPS origin')
}
