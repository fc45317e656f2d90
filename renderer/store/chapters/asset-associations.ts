import { ASSET_KINDS, assetImagesOf } from '@shared/assets/kinds'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import {
  type EpisodeImageQuery,
  findEpisodeImageOverride,
  normalizeEpisodeImageOverrides,
} from '@shared/images/image-overrides'
import {
  ASSET_ENTITY_TYPES,
  type ChapterAssetAssociationOverrides,
  type EpisodeImageOverride,
  type EpisodeTemporaryImage,
} from '@shared/images/types'
import { isOneOf, uniqueBy } from '@shared/values'
import type { StoreCore } from '../core'
import type { ChapterEditing } from './editing'

interface EpisodeImageChoice extends Omit<EpisodeImageOverride, 'imagePath'> {
  /** Null clears the choice. */
  imagePath: string | null
  /** The texts of all segments, for a choice of one of them. */
  episodeSegments?: readonly string[]
}

const choiceKey = ({ assetKey, documentId, segmentText }: Omit<EpisodeImageOverride, 'imagePath'>) =>
  JSON.stringify([assetKey, documentId, segmentText])

/** Without all that the segment goes by: behind a choice for its text can lie one for what this was before an edit. */
function withoutSegmentChoice(choices: EpisodeImageOverride[], query: EpisodeImageQuery): EpisodeImageOverride[] {
  const found = findEpisodeImageOverride({ imageOverrides: choices }, query)
  if (found?.segmentText === undefined) return choices
  const others = choices.filter((choice) => choiceKey(choice) !== choiceKey(found))
  return withoutSegmentChoice(others, query)
}

/** Which assets an episode uses, its temporary images, and which picture of an asset it shows. */
export function createAssetAssociations(
  { workspaces, books, persistence }: StoreCore,
  { updateChapter }: ChapterEditing,
) {
  /** Of a chapter of the open project. */
  function updateChapterAssetAssociationOverrides(
    chapterId: string,
    overrides: ChapterAssetAssociationOverrides,
  ): void {
    updateChapter(chapterId, { assetAssociationOverrides: overrides })
  }

  /** To the episode for which they were made, whatever is open by now. One that it has already is not listed twice. */
  async function addTemporaryImages(
    projectId: string,
    chapterId: string,
    images: readonly EpisodeTemporaryImage[],
  ): Promise<void> {
    await books.ensureProjectWorkspace(projectId)
    const held = workspaces.findChapter(projectId, chapterId)?.assetAssociationOverrides
    if (!held) throw new Error('分集已不存在，图片没有加入临时素材')
    const temporaryImages = uniqueBy([...held.temporaryImages, ...images], ({ path }) => path)
    updateChapter(chapterId, { assetAssociationOverrides: { ...held, temporaryImages } }, { projectId })
  }

  function imagesOfAsset(projectId: string, assetKey: string): readonly string[] {
    const [kind] = assetKey.split(':', 1)
    if (!isOneOf(kind, ASSET_ENTITY_TYPES)) return []
    const id = assetKey.slice(kind.length + 1)
    const records = workspaces.getProjectWorkspace(projectId)[ASSET_KINDS[kind].collection]
    const record = [...records].find((entry) => entry.id === id)
    return record ? assetImagesOf(record) : []
  }

  /** Resolves when the choice is on disk. After a failure it stays in memory and is sent again with the next flush. */
  async function setEpisodeImageOverride(
    projectId: string,
    chapterId: string,
    { imagePath, episodeSegments, ...target }: EpisodeImageChoice,
  ): Promise<void> {
    const chapter = workspaces.findChapter(projectId, chapterId)
    if (!chapter) throw new Error('未找到当前项目的分集')
    const [choice] = normalizeEpisodeImageOverrides([{ ...target, imagePath: imagePath ?? 'clear' }])
    if (!choice) throw new Error('图片覆盖参数无效')
    const images = imagesOfAsset(projectId, choice.assetKey)
    if (imagePath !== null && !images.includes(imagePath)) throw new Error('所选图片已删除或不属于当前项目资产')

    const held = normalizeChapterAssetAssociationOverrides(chapter.assetAssociationOverrides)
    const others = (held.imageOverrides ?? []).filter((entry) => choiceKey(entry) !== choiceKey(choice))
    const imageOverrides =
      imagePath === null ? withoutSegmentChoice(others, { ...target, images, episodeSegments }) : [...others, choice]
    const overrides = { ...held, imageOverrides }
    updateChapter(chapterId, { assetAssociationOverrides: overrides }, { projectId })
    await persistence.queueAndConfirmChapterAssetAssociationMutation(projectId, chapterId, overrides)
  }

  return { updateChapterAssetAssociationOverrides, addTemporaryImages, setEpisodeImageOverride }
}
