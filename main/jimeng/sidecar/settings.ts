// What only the service knows. The studio has none of these values: the author's own file gives them.
import { readFileSync } from 'node:fs'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { JIMENG_IMAGE_RATIOS } from '@shared/jimeng/models'
import { asRecord, finiteNumber, isRecord, parseJson, trimmedText } from '@shared/values'
import type { ImageAspectRatio } from './aspect-ratio'
import { JimengError } from './error'

interface PixelSize {
  width: number
  height: number
}

type ByRatio<Value> = Record<ImageAspectRatio, Value>

const text = (value: unknown) => trimmedText(value) || undefined
const number = finiteNumber
const address = (value: unknown) => (text(value) ? secureServiceUrl(trimmedText(value), '即梦服务') : undefined)

function numberList(value: unknown): number[] | undefined {
  if (!Array.isArray(value)) return undefined
  const numbers = value.map(finiteNumber).filter((entry) => entry !== undefined)
  return numbers.length === value.length ? numbers : undefined
}

/** A value for every ratio, or none at all. */
function byRatio<Value>(read: (value: unknown) => Value | undefined) {
  return (value: unknown): ByRatio<Value> | undefined => {
    const values = asRecord(value)
    const entries = JIMENG_IMAGE_RATIOS.map((ratio) => [ratio, read(values[ratio])] as const)
    return entries.some(([, entry]) => entry === undefined)
      ? undefined
      : (Object.fromEntries(entries) as ByRatio<Value>)
  }
}

function pixelSize(value: unknown): PixelSize | undefined {
  const width = finiteNumber(asRecord(value).width)
  const height = finiteNumber(asRecord(value).height)
  return width && height ? { width, height } : undefined
}

const FIELDS = {
  /** The service's web origin, without a path: https, or http on loopback. */
  baseUrl: address,
  /** The page that the browser route opens. */
  homeUrl: address,
  /** With its leading dot. */
  cookieDomain: text,
  /** Four hexadecimal digits each. */
  signPrefix: text,
  signSuffix: text,
  imageUploadUrl: address,
  videoUploadUrl: address,
  imageAppId: number,
  imageDraftVersion: text,
  imageWebVersion: text,
  imageMinVersion: text,
  imageRatioCodes: byRatio(number),
  imageSizes1k: byRatio(pixelSize),
  imageSizes2k: byRatio(pixelSize),
  imageSizes4k: byRatio(pixelSize),
  videoAppId: number,
  videoDraftVersion: text,
  videoWebVersion: text,
  imageMaterialCode: number,
  videoMaterialCode: number,
  audioMaterialCode: number,
  /** The states beside 20 in which a record is still being worked on. */
  processingStates: numberList,
} satisfies Record<string, (value: unknown) => unknown>

type JimengSettings = {
  readonly [Field in keyof typeof FIELDS]: NonNullable<ReturnType<(typeof FIELDS)[Field]>>
}

const notConfigured = (field: string) =>
  new JimengError('JIMENG_NOT_CONFIGURED', `即梦服务参数未配置（${field}），请参阅 README`)

function readSettingsFile(): unknown {
  const path = process.env.PLOTVANE_JIMENG_SETTINGS?.trim()
  try {
    return path && parseJson(readFileSync(path, 'utf8'))
  } catch {
    return undefined
  }
}

let settings: JimengSettings | undefined

/** All of them, or a failure that names the first that is missing: half a set could fail after something was paid. */
export function jimengSettings(): JimengSettings {
  if (settings) return settings
  const file = readSettingsFile()
  if (!isRecord(file)) throw notConfigured('PLOTVANE_JIMENG_SETTINGS')
  const values = Object.entries(FIELDS).map(([field, read]) => {
    const value = read(file[field])
    if (value === undefined) throw notConfigured(field)
    return [field, value]
  })
  settings = Object.fromEntries(values) as JimengSettings
  return settings
}
