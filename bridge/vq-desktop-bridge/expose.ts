/*
 * Gives a page on an allowed web origin one frozen object through which it can ask the desktop
 * host for jobs, uploads and account actions. Installation first settles which origins count, then
 * checks the page, and only then builds the bridge. Arguments are checked and copied before they
 * go to the host, and events are copied before they reach a listener. The capabilities start from
 * the window's arguments and are replaced when the host answers, while the page keeps the same
 * object.
 */
import type { PageHost } from '@desktop/wire'
import {
  CAPABILITIES_ARGUMENT,
  CAPABILITY_KEYS,
  CAPABILITY_OF_MODE,
  LOOPBACK_ARGUMENT,
  VQ_DESKTOP_BRIDGE_IPC,
  type VqDesktopBridge,
  type VqDesktopCapabilities,
} from '@shared/external-jobs/desktop-bridge'
import { EXECUTION_MODES, type PlanABridgeEvent } from '@shared/external-jobs/types'
import { isAllowedWebAddress, type WebOriginOptions } from '@shared/external-jobs/web-origin'
import { asRecord, type UnknownRecord } from '@shared/values'

/** A record of its own, and no list, date or instance of a class. */
function isPlainObject(value: unknown): value is UnknownRecord {
  if (typeof value !== 'object' || value === null) return false
  const parent: unknown = Object.getPrototypeOf(value)
  // An array or a Date has another prototype and fails, while Object.create(null) passes. An
  // object from another frame fails as well, since its Object.prototype is a different object.
  return parent === null || parent === Object.prototype
}

function nonEmptyString(value: unknown, label: string): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) throw new TypeError(`${label} must be a non-empty string`)
  return text
}

/** Only plain data goes to the host and to listeners. What cannot be cloned fails as the clone does. */
function cloneJsonValue<Value>(value: Value): Value {
  // The clone comes first because it throws on a function, which JSON would silently drop from an
  // object. JSON then answers undefined for a bare undefined, hence the check below.
  const text: string | undefined = JSON.stringify(structuredClone(value))
  if (text === undefined) throw new TypeError('Value must be JSON serializable')
  return JSON.parse(text)
}

function capabilityValues(values: unknown): Readonly<VqDesktopCapabilities> {
  const given = asRecord(values)
  // Strict comparison turns a missing value, or the text "true", into false, so each capability is
  // a real boolean.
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
function parseVqDesktopCapabilityArgument(argv: readonly string[]): Partial<VqDesktopCapabilities> | undefined {
  const argument = argv.find((text) => text.startsWith(CAPABILITIES_ARGUMENT))
  if (argument === undefined) return undefined
  try {
    const values: unknown = JSON.parse(decodeURIComponent(argument.slice(CAPABILITIES_ARGUMENT.length)))
    if (!isPlainObject(values)) return undefined
    return Object.fromEntries(
      CAPABILITY_KEYS.filter((key) => typeof values[key] === 'boolean').map((key) => [key, values[key]]),
    )
  } catch {
    // Broken percent encoding and broken JSON end here like a missing argument, and the
    // capabilities then start as false.
    return undefined
  }
}

export interface VqDesktopBridgeOptions extends WebOriginOptions {
  host: PageHost
  argv: readonly string[]
  /** The page's global object. */
  page?: { location: Pick<Location, 'origin' | 'href'>; top: unknown }
}

/** Whether the page may see the desktop. The host judges every request anew. */
function isTrustedVqDesktopOrigin(
  location: Pick<Location, 'origin' | 'href'>,
  isTopWindow: boolean,
  options: WebOriginOptions,
): boolean {
  const { origin, href } = location
  // A framed page is refused whatever its address. The origin must also match the address: a
  // sandboxed document reports the origin "null" and fails here.
  if (!isTopWindow || !URL.canParse(href) || new URL(href).origin !== origin) return false
  return isAllowedWebAddress(href, options)
}

/** What the host says that it can do, as far as it says it. */
function runtimeCapabilityValues(answer: unknown): Partial<VqDesktopCapabilities> | undefined {
  if (!isPlainObject(answer)) return undefined
  const known = EXECUTION_MODES.filter((mode) => typeof answer[mode] === 'boolean')
  // An answer without a known mode gives undefined, and spreading that changes nothing in the
  // state.
  if (!known.length) return undefined
  return Object.fromEntries(known.map((mode) => [CAPABILITY_OF_MODE[mode], answer[mode]]))
}

function createVqDesktopBridge({ host, argv }: Pick<VqDesktopBridgeOptions, 'host' | 'argv'>): VqDesktopBridge {
  const channels = VQ_DESKTOP_BRIDGE_IPC
  const ask = <Answer>(channel: string, payload?: unknown) => host.invoke(channel, payload) as Promise<Answer>

  let state = capabilityValues(parseVqDesktopCapabilityArgument(argv))
  ask(channels.getCapabilities).then(
    (answer) => {
      // Modes that the host leaves out keep the window's value. With jimengLocal true from the
      // window and an answer that names only another mode, it stays true.
      state = capabilityValues({ ...state, ...runtimeCapabilityValues(answer) })
    },
    // What the window said holds.
    () => {},
  )
  // Getters read the variable, not a copy, so the object can be frozen and still show the host's
  // later answer.
  const live = CAPABILITY_KEYS.map((key) => [key, { enumerable: true, get: () => state[key] }])

  return Object.freeze<VqDesktopBridge>({
    capabilities: Object.freeze(Object.defineProperties({ ...state }, Object.fromEntries(live))),
    // A wrong argument throws at the call and does not reject a promise; the other checked members
    // behave the same way.
    executeExternalJob(request) {
      if (!isPlainObject(request)) throw new TypeError('request must be a plain object')
      return ask(channels.executeExternalJob, cloneJsonValue(request))
    },
    cancelExternalJob: (jobId) => ask(channels.cancelExternalJob, nonEmptyString(jobId, 'jobId')),
    listUploadOutbox: () => ask(channels.listUploadOutbox),
    retryUploadOutbox: (entryId) =>
      ask(channels.retryUploadOutbox, entryId === undefined ? undefined : nonEmptyString(entryId, 'entryId')),
    onExternalJobEvent(listener) {
      if (typeof listener !== 'function') throw new TypeError('listener must be a function')
      // Each listener gets its own copy, so one that changes the event does not change it for the
      // next. The host's return value is passed on as the way to stop listening.
      return host.on(channels.externalJobEvent, (event) => listener(cloneJsonValue(event) as PlanABridgeEvent))
    },
    jimengLocal: Object.freeze<VqDesktopBridge['jimengLocal']>({
      getStatus: () => ask(channels.jimengLocal.getStatus),
      saveAndValidate: (sessionId) =>
        ask(channels.jimengLocal.saveAndValidate, { sessionId: nonEmptyString(sessionId, 'sessionId') }),
      validate: () => ask(channels.jimengLocal.validate),
      clear: () => ask(channels.jimengLocal.clear),
    }),
  })
}

/** Gives a trusted page the global `vqDesktopBridge`, once. Answers whether it has it. */
export function installVqDesktopBridge(options: VqDesktopBridgeOptions): boolean {
  const { page = window, argv, allowedOrigins, allowLoopbackHttp } = options
  if ('vqDesktopBridge' in page) return true
  // An argument with nothing after the prefix gives an empty text, which counts as no loopback at
  // all.
  const loopback = argv.find((text) => text.startsWith(LOOPBACK_ARGUMENT))?.slice(LOOPBACK_ARGUMENT.length)
  // Plain HTTP on loopback is switched on only together with a named loopback origin, which joins
  // the allowed ones.
  const access: WebOriginOptions = loopback
    ? { allowedOrigins: [...allowedOrigins, loopback], allowLoopbackHttp: true }
    : { allowedOrigins, allowLoopbackHttp }
  if (!isTrustedVqDesktopOrigin(page.location, page.top === page, access)) return false
  // Defined without writable or configurable, so page scripts can neither replace nor delete the
  // bridge.
  Object.defineProperty(page, 'vqDesktopBridge', { value: createVqDesktopBridge(options), enumerable: true })
  return true
}
