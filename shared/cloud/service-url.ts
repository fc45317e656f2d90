const LOOPBACK_HOST = /^(localhost|127(\.\d{1,3}){3}|\[::1\])$/

export function isLoopbackUrl(address: string): boolean {
  return LOOPBACK_HOST.test(new URL(address).hostname)
}

/** The address of a service that will be sent passwords, tokens or keys, without query and trailing slash. */
export function secureServiceUrl(value: string, serviceName: string): string {
  const url = URL.canParse(value) ? new URL(value) : undefined
  if (url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackUrl(value))) {
    return url.origin + url.pathname.replace(/\/+$/, '')
  }
  throw new Error(`${serviceName}地址无效：必须使用 https，只有本机地址可以使用 http。`)
}
