import { lookup } from 'node:dns/promises'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { uniqueBy } from '@shared/values'
import type { ManagedMediaDependencies, PinnedAddress } from './types'

// The internet: every IPv4 address, also in its IPv6 notation, and the IPv6 addresses that are handed out at all.
const ASSIGNED = new BlockList()
ASSIGNED.addSubnet('0.0.0.0', 0)
ASSIGNED.addSubnet('2000::', 3, 'ipv6')

const SPECIAL = new BlockList()
for (const [base, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 4],
  ['240.0.0.0', 4],
] as const) {
  SPECIAL.addSubnet(base, prefix)
}
for (const [base, prefix] of [
  ['2001::', 23],
  ['2001:db8::', 32],
  ['2002::', 16],
  ['3fff::', 20],
] as const) {
  SPECIAL.addSubnet(base, prefix, 'ipv6')
}

/** The host as the checks compare it: in lower case, an IPv6 literal without its brackets. */
export const normalizeHost = (host: string) =>
  host
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$/g, '')

export function isPublicManagedReferenceAddress(address: string): boolean {
  const [literal = ''] = normalizeHost(address).split('%')
  const family = isIP(literal) === 6 ? 'ipv6' : 'ipv4'
  return isIP(literal) > 0 && ASSIGNED.check(literal, family) && !SPECIAL.check(literal, family)
}

export async function systemLookup(hostname: string): Promise<PinnedAddress[]> {
  const answers = await lookup(hostname, { all: true })
  return answers.map(({ address, family }) => ({ address, family: family === 6 ? 6 : 4 }))
}

/** One private address among them refuses the whole host, so that no second answer can lead into this network. */
export async function resolvePublicAddresses(
  hostname: string,
  { lookup = systemLookup }: ManagedMediaDependencies = {},
): Promise<PinnedAddress[]> {
  const host = normalizeHost(hostname)
  if (!host || /(?:^|\.)localhost$/.test(host)) throw new Error('MANAGED_REFERENCE_HOST_REJECTED')
  const isLiteral = isIP(host) > 0
  const found = isLiteral ? [{ address: host, family: isIP(host) === 6 ? 6 : 4 } as const] : await lookup(host)
  const addresses = uniqueBy(found, ({ family, address }) => `${family} ${address}`)
  if (!addresses.length) throw new Error('MANAGED_REFERENCE_DNS_EMPTY')
  if (!addresses.every(({ address }) => isPublicManagedReferenceAddress(address))) {
    throw new Error('MANAGED_REFERENCE_NON_PUBLIC_ADDRESS')
  }
  return addresses
}

/** A resolver that knows the checked addresses only. */
export function pinnedLookup(addresses: readonly PinnedAddress[]): LookupFunction {
  return (_hostname, options, callback) => {
    const family = Number(String(options.family ?? 0).replace('IPv', ''))
    const fitting = addresses.filter((entry) => ![4, 6].includes(family) || entry.family === family)
    const [first] = fitting
    if (!first) {
      const error = new Error('MANAGED_REFERENCE_ADDRESS_FAMILY_UNAVAILABLE')
      callback(Object.assign(error, { code: 'ENOTFOUND' }), '')
    } else if (options.all) callback(null, [...fitting])
    else callback(null, first.address, first.family)
  }
}
