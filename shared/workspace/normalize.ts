// The one place where a project workspace is brought into shape. A second pass changes nothing.
import { cloneGlobalAssistantSessions } from '@shared/assistant/sessions'
import { fitToProjectKind, readChapter, readChapterVersion } from '@shared/chapters/normalize'
import { cloneCharacters } from '@shared/characters/normalize'
import { normalizeAssetExtractionState } from '@shared/extraction/state'
import { normalizeFusionWorkspaceState } from '@shared/fusion/state'
import { normalizeAiRuns } from '@shared/knowledge/ai-runs'
import { normalizeOutlineItems } from '@shared/outline/items'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { ensureVolumeCollections, readOutlineVolumes } from '@shared/outline/volumes'
import { normalizeOutlineWordTarget, normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import { normalizeVolumeWorkflowDocuments, normalizeWorkflowDocuments } from '@shared/outline/workflow-documents'
import { normalizeProjectKind } from '@shared/projects/options'
import type { ProjectKind } from '@shared/projects/types'
import { normalizePropItems } from '@shared/props/normalize'
import { normalizeSceneFamilies, normalizeSceneLocations } from '@shared/scenes/normalize'
import {
  normalizeShortDramaVolumeTitle,
  normalizeSummaryForProject,
  normalizeVolumeSummaryForProject,
} from '@shared/stand-ins/outline'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { extractShortDramaEpisodeNumber, normalizeShortDramaUnitTitle } from '@shared/text/episode-titles'
import { asRecord, asText, recordList, type UnknownRecord, withDistinctIds } from '@shared/values'
import { normalizeVisualStyleProfile } from '@shared/visual-style/normalize-profile'
import {
  normalizeCharacterRelationships,
  normalizeInspirationEntries,
  normalizeOrganizationMemberships,
  normalizeOrganizations,
  normalizePlotThreads,
  normalizeWorldviewEntries,
} from './story-records'
import type { ProjectWorkspace } from './types'

interface WorkspaceOptions {
  /** Anything but "short-drama" counts as a novel. */
  projectKind?: unknown
  /** When given, voice files of other projects are refused. */
  projectId?: string
}

/**
 * Reads each member from the stored record and leaves out any member that is not named here, so a
 * new member of the workspace must be added to this list or it is lost on the next load. Nothing
 * here depends on the project kind; `normalizeProjectWorkspaceData` adds that afterwards.
 */
function buildWorkspace(stored: UnknownRecord, projectId?: string): ProjectWorkspace {
  // Scene locations and characters come first because scene families and props are normalized
  // against them below. Both must get these finished lists, not the stored ones, or they would be
  // matched against records that differ from those in the result.
  const sceneLocations = normalizeSceneLocations(stored.sceneLocations)
  const characters = cloneCharacters(stored.characters, { projectId })
  // Volumes, outline items and chapters go through `ensureVolumeCollections` together, after each
  // list has got distinct ids, and its result is spread into the workspace. The assistant sessions
  // are likewise made from three stored members at once.
  return {
    characterUnifiedPrefix: asText(stored.characterUnifiedPrefix),
    sceneUnifiedPrefix: asText(stored.sceneUnifiedPrefix),
    sceneGraphAutoModeEnabled: stored.sceneGraphAutoModeEnabled === true,
    propUnifiedPrefix: asText(stored.propUnifiedPrefix),
    visualStyleProfile: normalizeVisualStyleProfile(stored.visualStyleProfile),
    worldviewEntries: withDistinctIds(normalizeWorldviewEntries(stored.worldviewEntries)),
    characters,
    organizations: withDistinctIds(normalizeOrganizations(stored.organizations)),
    characterRelationships: withDistinctIds(normalizeCharacterRelationships(stored.characterRelationships)),
    organizationMemberships: withDistinctIds(normalizeOrganizationMemberships(stored.organizationMemberships)),
    sceneFamilies: normalizeSceneFamilies(stored.sceneFamilies, sceneLocations),
    sceneLocations,
    propItems: normalizePropItems(stored.propItems, characters),
    inspirationEntries: withDistinctIds(normalizeInspirationEntries(stored.inspirationEntries)),
    ...ensureVolumeCollections({
      outlineVolumes: withDistinctIds(readOutlineVolumes(stored.outlineVolumes)),
      outlineItems: withDistinctIds(normalizeOutlineItems(stored.outlineItems)),
      chapters: withDistinctIds(recordList(stored.chapters).map(readChapter)),
    }),
    chapterVersions: withDistinctIds(recordList(stored.chapterVersions).map(readChapterVersion)),
    chapterParallelDocuments: withDistinctIds(
      recordList(stored.chapterParallelDocuments).map(normalizeChapterParallelDocument),
    ),
    ...cloneGlobalAssistantSessions(
      stored.globalAssistantSessions,
      stored.messages,
      stored.activeGlobalAssistantSessionId,
    ),
    aiRuns: withDistinctIds(normalizeAiRuns(stored.aiRuns)),
    workflowDocuments: normalizeWorkflowDocuments(stored.workflowDocuments),
    plotThreads: withDistinctIds(normalizePlotThreads(stored.plotThreads)),
    fusionWorkspace: normalizeFusionWorkspaceState(stored.fusionWorkspace),
    assetExtractionState: normalizeAssetExtractionState(stored.assetExtractionState),
  }
}

/** The workspace of a new project. It never starts with the older image prefixes. */
export function createEmptyWorkspace(
  overrides: Partial<Record<keyof ProjectWorkspace, unknown>> = {},
): ProjectWorkspace {
  // The blank prefixes stand after the spread, so they win even when the overrides bring their
  // own. No project id is passed on, and the step that `normalizeWorkspace` takes for the first
  // volume is not run here.
  return buildWorkspace({ ...overrides, characterUnifiedPrefix: '', sceneUnifiedPrefix: '', propUnifiedPrefix: '' })
}

/** Any stored value as a workspace, without the rules of a project kind. */
export function normalizeWorkspace(value?: unknown, projectId?: string): ProjectWorkspace {
  // With no value at all this still gives a full workspace, since every member is then read from a
  // record without it.
  const workspace = buildWorkspace(asRecord(value), projectId)
  // Only the volume at position 0 is combined with the workflow documents of the whole workspace.
  // Later volumes are returned as they are, so documents of the project do not spread to each of
  // them. Reordering the volumes before this step would hand them to another one.
  const outlineVolumes = workspace.outlineVolumes.map((volume, position) => {
    if (position > 0) return volume
    const workflowDocuments = normalizeVolumeWorkflowDocuments(volume.workflowDocuments, workspace.workflowDocuments)
    return { ...volume, workflowDocuments }
  })
  return { ...workspace, outlineVolumes }
}

/** As every load reads it. */
export function fitVolume(volume: OutlineVolume, position: number, kind: ProjectKind): OutlineVolume {
  // `position` counts from 0 in the project's list of volumes and matters only for the title of a
  // short drama. A novel keeps its title, while word target and summary are fitted for both kinds.
  return {
    ...volume,
    title: kind === 'short-drama' ? normalizeShortDramaVolumeTitle(volume.title, position) : volume.title,
    wordTarget: normalizeVolumeWordTarget(volume.wordTarget, kind),
    summary: normalizeVolumeSummaryForProject(volume.summary, kind),
  }
}

/**
 * Gives back the very same object when neither summary nor word target changes, so a comparison by
 * identity still holds for it. `fitVolume`, by contrast, makes a new object each time.
 */
function fitOutlineItem(item: OutlineItem, kind: ProjectKind): OutlineItem {
  const summary = normalizeSummaryForProject(item.summary, kind)
  const wordTarget = normalizeOutlineWordTarget(item.wordTarget, kind)
  return summary === item.summary && wordTarget === item.wordTarget ? item : { ...item, summary, wordTarget }
}

/** What a load calls an episode or its outline item that has only a number. */
export const NAMES_OF_NAMELESS = { chapter: '开篇', item: '剧情节点' }

/**
 * `position` counts from 0, so the first record has 0. As in `fitOutlineItem`, an unchanged title
 * returns the same record.
 */
function withUnitTitle<T extends { title: string }>(record: T, position: number, fallbackLabel: string): T {
  const title = normalizeShortDramaUnitTitle(record.title, position, fallbackLabel)
  return title === record.title ? record : { ...record, title }
}

/**
 * Numbers chapters and outline items by their place in the whole project's list, not within their
 * volume. Volume titles are left to `fitVolume`.
 */
function withEpisodeTitles(workspace: ProjectWorkspace): ProjectWorkspace {
  // Chapters are done before their versions, because the versions read the episode number from the
  // finished titles.
  const chapters = workspace.chapters.map((chapter, position) =>
    withUnitTitle(chapter, position, NAMES_OF_NAMELESS.chapter),
  )
  // Looked up by chapter id, which is reliable only because `buildWorkspace` has already made
  // these ids distinct.
  const titles = new Map(chapters.map(({ id, title }) => [id, title]))
  return {
    ...workspace,
    outlineItems: workspace.outlineItems.map((item, position) => withUnitTitle(item, position, NAMES_OF_NAMELESS.item)),
    chapters,
    // Restoring a version brings its title back, so one without a number takes that of its episode.
    chapterVersions: workspace.chapterVersions.map((version, position) => {
      // Episode numbers start at 1 and positions at 0, hence the subtraction: a version of the
      // chapter with episode 7 is titled with position 6. If no number is found, or it is 0, the
      // version's own place in the list of versions is used.
      const episode = extractShortDramaEpisodeNumber(titles.get(version.chapterId))
      return withUnitTitle(version, episode ? episode - 1 : position, NAMES_OF_NAMELESS.chapter)
    }),
  }
}

/** Any stored value as the workspace of a novel or a short drama. Every load uses this. */
export function normalizeProjectWorkspaceData(value?: unknown, options: WorkspaceOptions = {}): ProjectWorkspace {
  // Settled once and handed to every step below, so that titles, summaries and word targets follow
  // the same kind.
  const kind = normalizeProjectKind(options.projectKind)
  const stored = normalizeWorkspace(value, options.projectId)
  // Episode titles need the lists and distinct ids that `normalizeWorkspace` has made, so this
  // cannot run on the stored value.
  const workspace = kind === 'short-drama' ? withEpisodeTitles(stored) : stored
  const { outlineVolumes, outlineItems, chapters, chapterVersions, chapterParallelDocuments } = workspace
  // Chapters and their versions go through the same `fitToProjectKind`, so a restored version has
  // the form of a loaded chapter. Parallel documents without a chapter id or a skill id are
  // dropped only here; `normalizeWorkspace` alone keeps them. Whether the named chapter still
  // exists is not checked in this step.
  return {
    ...workspace,
    outlineVolumes: outlineVolumes.map((volume, position) => fitVolume(volume, position, kind)),
    outlineItems: outlineItems.map((item) => fitOutlineItem(item, kind)),
    chapters: chapters.map((chapter) => fitToProjectKind(chapter, kind)),
    chapterVersions: chapterVersions.map((version) => fitToProjectKind(version, kind)),
    chapterParallelDocuments: chapterParallelDocuments.filter((document) => document.chapterId && document.skillId),
  }
}
