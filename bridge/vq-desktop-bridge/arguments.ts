import {
  CAPABILITIES_ARGUMENT,
  CAPABILITY_KEYS,
  type VqDesktopCapabilities,
} from '@shared/external-jobs/desktop-bridge'
import { asRecord, type UnknownRecord } from '@shared/values'

/** A record of its own, and no list, date or instance of a class. */
export function isPlainObject(value: unknown): value is UnknownRecord {
  if (typeof value !== 'object' || value === null) return false
  const parent: unknown = Object.getPrototypeOf(value)
  return parent === null || parent === Object.prototype
}

export function nonEmptyString(value: unknown, label: string): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) throw new TypeError(`${label} must be a non-empty string`)
  return text
}

/** Only plain data goes to the host and to listeners. What cannot be cloned fails as the clone does. */
export function cloneJsonValue<Value>(value: Value): Value {
  const text: string | undefined = JSON.stringify(structuredClone(value))
  if (text === undefined) throw new TypeError('Value must be JSON serializable')
  return JSON.parse(text)
}

export function capabilityValues(values: unknown): Readonly<VqDesktopCapabilities> {
  const given = asRecord(values)
  return Object.freeze({
    jimengLocal: given.jimengLocal === true,
    libtvCli: given.libtvCli === true,
    localComfyUi: given.localComfyUi === true,
    localFfmpeg: given.localFfmpeg === true,
    autoUpdate: given.autoUpdate === true,
    localStorageManagement: given.localStorageManagement === true,
  })
}

/** What the window says that the desktop can do. */
export function parseVqDesktopCapabilityArgument(argv: readonly string[]): Partial<VqDesktopCapabilities> | undefined {
  const argument = argv.find((text) => text.startsWith(CAPABILITIES_ARGUMENT))
  if (argument === undefined) return undefined
  try {
    const values: unknown = JSON.parse(decodeURIComponent(argument.slice(CAPABILITIES_ARGUMENT.length)))
    if (!isPlainObject(values)) return undefined
    return Object.fromEntries(
      CAPABILITY_KEYS.filter((key) => typeof values[key] === 'boolean').map((key) => [key, values[key]]),
    )
  } catch {
    return undefined
  }
}
