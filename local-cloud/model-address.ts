import { BlockList, isIP } from 'node:net'
import { REMEDY } from '@shared/ai/remedy'
import { isLoopbackUrl, secureServiceUrl } from '@shared/cloud/service-url'

const HOME_ADDRESSES = new BlockList()
for (const [net, prefix] of [
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['169.254.0.0', 16],
] as const)
  HOME_ADDRESSES.addSubnet(net, prefix)
HOME_ADDRESSES.addSubnet('fc00::', 7, 'ipv6')
HOME_ADDRESSES.addSubnet('fe80::', 10, 'ipv6')

/** A name that no public name server knows. */
const HOME_NAME = /^[^.]+$|\.(?:local|lan|home\.arpa|internal)$/i

function isInHomeNetwork(host: string): boolean {
  const address = host.replace(/^\[|\]$/g, '')
  const family = isIP(address)
  return family ? HOME_ADDRESSES.check(address, family === 6 ? 'ipv6' : 'ipv4') : HOME_NAME.test(host)
}

/** The author's word, in the settings file, that nobody else listens there. */
export const trustsHomeNetwork = (env: NodeJS.ProcessEnv) => env.PLOTVANE_HOME_NETWORK?.trim() === '1'

/**
 * The address of a model of the author's, without query and trailing slash. Over plain http the texts and the key can be
 * read on the way, so that takes the author's word, and leads no further than the home network.
 */
export function modelServiceUrl(address: string, service: string, isTrusted = false): string {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (url?.protocol !== 'http:' || isLoopbackUrl(address) || !isInHomeNetwork(url.hostname))
    return secureServiceUrl(address, service)
  if (isTrusted) return url.origin + url.pathname.replace(/\/+$/, '')
  throw new Error(
    `${service}在 ${url.host}，与它之间的 http 连接没有加密${REMEDY}如果这是你自己的网络，请在 .env 中写上 PLOTVANE_HOME_NETWORK=1，再重新启动。`,
  )
}
