import type { BgmGuideGenre, BgmGuideItem, BgmGuideSelection, BgmTrackId } from '../types'
import { BGM_GUIDE_TRACKS } from './tracks'

type Choice = [trackId: BgmTrackId, reason: string]
type Derived = 'id' | 'style' | 'songName' | 'keywords' | 'source' | 'added' | 'primary' | 'alternate'
type Scene = Omit<BgmGuideItem, Derived> & { primary: Choice; alternate: Choice; added?: boolean }

function selectionOf([trackId, reason]: Choice): BgmGuideSelection {
  const { version, segment } = BGM_GUIDE_TRACKS[trackId]
  return { trackId, version, segment, reason }
}

/** A scene names its tracks; what the table tells about them comes from the tracks themselves. */
export function defineGenre(genre: Omit<BgmGuideGenre, 'items'> & { key: string; scenes: Scene[] }): BgmGuideGenre {
  const items = genre.scenes.map((scene, index): BgmGuideItem => {
    const { name, style, search } = BGM_GUIDE_TRACKS[scene.primary[0]]
    return {
      ...scene,
      id: `${genre.key}-${index + 1}`,
      style,
      songName: `《${name}》`,
      keywords: search,
      source: '编辑建议',
      added: scene.added ?? false,
      primary: selectionOf(scene.primary),
      alternate: selectionOf(scene.alternate),
    }
  })
  return { name: genre.name, description: genre.description, items }
}
