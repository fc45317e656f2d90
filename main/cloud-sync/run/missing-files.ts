// Files that are neither here nor in the cloud. Their records would wait for them for ever, so what the user pushes goes
// without them; the records here stay as they are.
import { hashPayload } from '@main/support/payload-hash'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { slashedPath } from '@shared/images/references'
import { asRecord, isRecord, isSameValue } from '@shared/values'

type Change = (value: unknown) => unknown
type Members = Record<string, Change>

/** Only members that are there. */
const changed =
  (members: Members): Change =>
  (value) =>
    isRecord(value)
      ? Object.fromEntries(
          Object.entries(value).map(([key, member]) => [key, members[key] ? members[key](member) : member]),
        )
      : value

const each =
  (change: Change): Change =>
  (list) =>
    Array.isArray(list) ? list.map(change) : list

const keeping =
  (isKept: (entry: unknown) => boolean): Change =>
  (list) =>
    Array.isArray(list) ? list.filter(isKept) : list

function membersByType(missing: ReadonlySet<string>): Record<string, Members> {
  const isMissing = (path: unknown) => missing.has(slashedPath(path))
  const cleared: Change = (path) => (isMissing(path) ? '' : path)
  const images = keeping((path) => !isMissing(path))
  const lacks =
    (...members: string[]) =>
    (entry: unknown) =>
      members.some((member) => isMissing(asRecord(entry)[member]))
  const without = (...members: string[]) => keeping((entry) => !lacks(...members)(entry))
  return {
    project: { cover: cleared, coverHistory: each(changed({ cover: cleared })) },
    character: {
      avatar: cleared,
      characterImages: images,
      appearanceVariants: each(changed({ images })),
      voiceReference: (voice) => (lacks('audioPath')(voice) ? null : voice),
      voiceReferenceHistory: each(changed({ audioPath: cleared })),
    },
    scene_family: {
      colorPaletteImages: images,
      spatialBlueprint: changed({ blueprintImages: images, cleanBlueprintImages: images }),
    },
    scene_location: { sceneImages: images, colorPaletteImages: images },
    prop_item: { propImages: images },
    chapter_asset_association: { overrides: changed({ temporaryImages: without('path') }) },
    visual_style_profile: {
      references: without('sourcePath', 'cleanPath'),
      projectPalette: (palette) =>
        lacks('imagePath')(palette) ? null : changed({ earlierCards: without('imagePath') })(palette),
    },
  }
}

/** The changes without what they say of missing files. One that says nothing of them is the same as before. */
export function clearMissingLocalWorkspaceAssetReferences(
  changes: readonly WorkspaceEntityChange[],
  missing: ReadonlySet<string>,
): WorkspaceEntityChange[] {
  const types = membersByType(missing)
  return changes.map((change) => {
    const payload = changed(types[change.entityType] ?? {})(change.payload)
    return isSameValue(payload, change.payload) ? change : { ...change, payload, payloadHash: hashPayload(payload) }
  })
}
