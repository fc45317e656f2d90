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
export function bridgeProxy<Api extends object>(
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
