import { z } from 'zod'

const CONTROL_CHARACTER = /\p{Cc}/u
const REFERENCE_URL = /^\/api\/vq\/assets\/((?:[^/?#%]|%[\da-f]{2})+)$/i

export const MAX_MANAGED_ASSETS = 50_000
export const MAX_ASSET_ENTITY_IDS = 128
export const MAX_ASSET_LABEL_LENGTH = 1024
export const MAX_SEARCH_ALIASES = 32

/** Before an asset's id, where a request of the canvas names media by their addresses. */
export const MANAGED_ASSET_SCHEME = 'tidewren-asset:'

const MANAGED_ASSET = new RegExp(`^${MANAGED_ASSET_SCHEME}([\\w:-]+)$`)

/** Undefined when the address names no asset. */
export const managedAssetIdOf = (source: string): string | undefined => MANAGED_ASSET.exec(source.trim())?.[1]

/** Every id that a workspace can hold, those of old imports included. */
export const scopedId = z
  .string()
  .min(1)
  .max(512)
  .refine((id) => !CONTROL_CHARACTER.test(id), 'id must not contain control characters')

export const sha256Digest = z.string().regex(/^[\da-f]{64}$/)

const label = z.string().max(MAX_ASSET_LABEL_LENGTH)
const count = z.number().int().min(0)

function holdsOneSafeId(referenceUrl: string): boolean {
  const [, segment] = REFERENCE_URL.exec(referenceUrl) ?? []
  if (!segment) return false
  try {
    return !/[/\\]|\.\./.test(decodeURIComponent(segment))
  } catch {
    return false
  }
}

const characterAppearanceSchema = z.strictObject({
  characterId: scopedId,
  characterName: label,
  appearanceId: scopedId.optional(),
  appearanceName: label,
  role: z.enum(['appearance', 'unassigned', 'avatar']),
})

/** One media file of the project, as the canvas may list, search and ask for it. It never names a path. */
export const vqCanvasAssetReferenceSchema = z.strictObject({
  assetId: scopedId,
  kind: z.enum(['image', 'video', 'audio', 'text', 'document']),
  category: z.enum(['character', 'scene', 'prop', 'other']).optional(),
  /** The entities whose records use the file. */
  graphEntityIds: z.array(scopedId).max(MAX_ASSET_ENTITY_IDS).optional(),
  characterAppearances: z.array(characterAppearanceSchema).max(MAX_MANAGED_ASSETS).optional(),
  label: label.default(''),
  searchAliases: z.array(z.string().trim().min(1).max(512)).max(MAX_SEARCH_ALIASES).optional(),
  referenceUrl: z
    .string()
    .trim()
    .max(512)
    .refine(holdsOneSafeId, 'referenceUrl must contain one safe opaque asset id')
    .optional(),
  mime: z.string().trim().max(256).optional(),
  sha256: sha256Digest.optional(),
  sizeBytes: count.optional(),
  revision: count.optional(),
})

export type CanvasCharacterAppearance = z.infer<typeof characterAppearanceSchema>
export type CanvasAssetReference = z.infer<typeof vqCanvasAssetReferenceSchema>

/** Where the host finds the bytes of an asset; only the canvas backend is told. */
export type CanvasLocalSource = { dataUrl: string } | { rootPath: string; relativePath: string }
