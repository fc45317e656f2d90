// Pictures of people, places and things stay as they were drawn when the project gets another style. These say so.
import { ASSET_KIND_LIST, type AssetKind, allImagesOf } from '@shared/assets/kinds'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { characterCanvasStyleForPrompt } from './image-prompt'

type Profile = VisualStyleProfile | null | undefined

/** Whatever it is called. People are drawn in a style of their own, which may outlive the project's. */
function styleOf(kind: AssetKind['kind'], profile: Profile): string {
  if (kind === 'character') return characterCanvasStyleForPrompt(profile)?.name ?? ''
  const { renderMode, sharedPrompt, scene, propPrompt } = profile ?? {}
  return fnv1aBase36([renderMode, sharedPrompt, kind === 'scene' ? scene?.prompt : propPrompt].join('\n'))
}

/** A copy of the project keeps the names of its files. */
const markOf = (image: string) => fnv1aBase36(image.split('/').at(-1) ?? '')

/** The next profile, which knows the pictures of the styles before it. */
export function withFormerPictures(held: ProjectWorkspace, next: VisualStyleProfile): VisualStyleProfile {
  const formerPictures = { ...held.visualStyleProfile?.formerPictures }
  const known = new Set(Object.values(formerPictures).flat())
  for (const { kind, collection } of ASSET_KIND_LIST) {
    const before = styleOf(kind, held.visualStyleProfile)
    if (before === styleOf(kind, next)) continue
    const marks = held[collection].flatMap((record) => allImagesOf(record).map(markOf))
    const fresh = marks.filter((mark) => !known.has(mark))
    if (fresh.length > 0) formerPictures[before] = [...(formerPictures[before] ?? []), ...fresh]
  }
  return Object.keys(formerPictures).length > 0 ? { ...next, formerPictures } : next
}

/** Whether the picture was there before the present style, and in another one. */
export function isOfFormerStyle(kind: AssetKind['kind'], image: string, profile: Profile): boolean {
  const present = styleOf(kind, profile)
  return Object.entries(profile?.formerPictures ?? {}).some(
    ([style, marks]) => style !== present && marks.includes(markOf(image)),
  )
}
