import { type GroupedApi, type PlatformApi, REQUEST_CHANNELS, REQUEST_GROUPS } from '@shared/channels'
import type { WebEditionApi } from '@shared/channels/web-edition'
import { asRecord } from '@shared/values'

// Promise resolution, serialisation and the reactive layer ask any object for these.
const PROBE_KEYS = new Set([
  'then',
  'toJSON',
  '__v_isRef',
  '__v_isReactive',
  '__v_isReadonly',
  '__v_isShallow',
  '__v_raw',
  '__v_skip',
])

function isApiKey(key: string | symbol): key is string {
  return typeof key === 'string' && !PROBE_KEYS.has(key)
}

/** An object whose members are those of whatever bridge is in force at the moment of each access. */
function bridgeProxy<Api extends object>(
  getBridge: () => object | null | undefined,
  fallback: (member: string) => unknown,
  namespaces: Readonly<Record<string, object>> = {},
): Api {
  function read(key: string): unknown {
    if (Object.hasOwn(namespaces, key)) return namespaces[key]
    const bridge = getBridge()
    const member: unknown = bridge && Reflect.get(bridge, key)
    return typeof member === 'function' ? member.bind(bridge) : (member ?? fallback(key))
  }

  return new Proxy({} as Api, {
    get: (_, key) => (isApiKey(key) ? read(key) : undefined),
    has: (_, key) => isApiKey(key) && key in (getBridge() ?? Object.create(null)),
    ownKeys: () => Reflect.ownKeys(getBridge() ?? {}).filter(isApiKey),
    getOwnPropertyDescriptor(_, key) {
      if (!isApiKey(key)) return undefined
      const own = Reflect.getOwnPropertyDescriptor(getBridge() ?? {}, key)
      if (!own) return undefined
      const { enumerable } = own
      return own.get
        ? { configurable: true, enumerable, get: () => read(key) }
        : { configurable: true, enumerable, value: read(key) }
    },
  })
}

class WebPlatformNotImplementedError extends Error {
  override readonly name = 'WebPlatformNotImplementedError'

  constructor(readonly method: string) {
    super(`网页版暂不支持此功能（${method}），请使用桌面客户端。`)
  }
}

/** What a bridge may have: the desktop's members, and those of the browser edition alone. */
type Bridge = Partial<PlatformApi & GroupedApi & WebEditionApi>

let webAdapter: Bridge | null = null

function desktopBridge(): Bridge | null {
  return Reflect.get(globalThis, 'plotVane') ?? null
}

export function hasDesktopBridge(): boolean {
  return desktopBridge() !== null
}

export function getPlatformBridgeOrNull(): Bridge | null {
  return desktopBridge() ?? webAdapter
}

export function registerWebPlatformAdapter(adapter: Bridge): void {
  webAdapter = adapter
}

/** Whether the platform has what a page, a dialog or a control is there for. Where it has not, that is not shown. */
export function isOffered(member: keyof PlatformApi): boolean {
  return typeof asRecord(getPlatformBridgeOrNull())[member] === 'function'
}

/** Members that must fail in an orderly way where the bridge lacks them, instead of reading as absent. */
function rejecting(members: readonly string[], prefix = '') {
  return (member: string) =>
    members.includes(member) ? () => Promise.reject(new WebPlatformNotImplementedError(prefix + member)) : undefined
}

function namespace(name: string, members: readonly string[]): object {
  return bridgeProxy(() => asRecord(asRecord(getPlatformBridgeOrNull())[name]), rejecting(members, `${name}.`))
}

const desktopAsyncMethods = Object.keys(REQUEST_CHANNELS)

/** The one way from a page to the host. */
export const platformApi = bridgeProxy<PlatformApi & GroupedApi & Partial<WebEditionApi>>(
  getPlatformBridgeOrNull,
  rejecting(desktopAsyncMethods),
  {
    jimengLocal: namespace('jimengLocal', ['getStatus', 'saveAndValidate', 'validate', 'clear']),
    ipMonitor: namespace('ipMonitor', Object.keys(REQUEST_GROUPS.ipMonitor)),
  },
)
