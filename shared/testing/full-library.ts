import { STORYBOARD_GENRES } from '@shared/storyboard/catalog'
import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import {
  aChapter,
  aKnowledgeDocument,
  aParallelDocument,
  aPayload,
  aProject,
  aVersion,
  aVolume,
  aWorkspace,
} from './builders'

const times = { createdAt: '2025-01-02T03:04:05.000Z', updatedAt: '2025-02-03T04:05:06.000Z' }
const image = (name: string) => `assets/projects/p1/misc/${name}.png`
const style = (folder: string, name: string) => `assets/projects/p1/visual-style/${folder}/${name}.png`
const evidence = [{ chapterTitle: '第1章', snippet: '雨夜' }]
const sourceRefs = [{ ...evidence[0], reason: '初见' }]
/** Fields that hold their own name, so that two swapped columns show. */
const named = (...fields: string[]) => Object.fromEntries(fields.map((field) => [field, `${field} 的'值`]))
/** Two records whose ids fall, against any order that the database might choose. */
const pair = (kind: string, members: object) => [2, 1].map((n) => ({ ...times, ...members, id: `${kind}-${n}` }))

const voice = {
  id: 'voice-1',
  source: 'uploaded',
  audioPath: 'assets/projects/p1/characters/character-2/voices/voice-1.wav',
  fileName: 'a.wav',
  mimeType: 'audio/wav',
  sha256: 'a'.repeat(64),
  ...times,
}
const cover = {
  ...named('promptTitle', 'prompt', 'summary', 'genre', 'targetPlatform', 'authorName', 'extraNotes'),
  cover: image('cover'),
  keywords: ['雾'],
  createdAt: times.createdAt,
}
const palette = { colorPaletteMode: 'override', colorPaletteImages: [image('palette')], colorPalettePrompt: '冷色' }

const assets = {
  characters: pair('character', {
    ...named('role', 'description', 'avatar', 'assetCode', 'englishName', 'firstSeenScene', 'firstSeenTitle'),
    ...named('name', 'currentAppearanceCode', 'appearanceDescription'),
    createdAt: undefined,
    updatedAt: undefined,
    importance: 'main',
    formerNames: ['林碗'],
    tags: [{ label: '主角', tone: 'success' }],
    assetKind: 'crowd',
    assetEligible: false,
    identityAnchors: named('face', 'hair', 'body', 'temperament'),
    continuityCostume: named('clothing', 'shoes', 'accessories'),
    sourceEvidence: evidence,
    chapterTitles: ['第1章'],
    characterImages: [image('b'), image('a')],
    assetCompliance: { [image('a')]: { status: 'active', assetId: 'x' } },
    baseAppearanceId: 'look-1',
    appearanceVariants: [
      { id: 'look-1', name: '常服', kind: 'base', isBase: true, images: [image('c')], drawnFrom: image('a'), ...times },
    ],
    ageProfile: { lifeStage: 'adult', ageDescription: '三十' },
    defaultVoiceProfile: { timbre: '低沉' },
    voiceReference: voice,
    voiceReferenceHistory: [{ ...voice, id: 'voice-0', audioPath: voice.audioPath.replace('-1', '-0') }],
  }),
  sceneFamilies: pair('family', {
    ...named('name', 'description', 'sharedVisualRules'),
    formerNames: ['老宅'],
    ...palette,
    sourceRefs,
    baseSceneId: 'scene-1',
    spatialBlueprint: { layoutPrompt: '回字形', spaces: [{ id: 's', name: '前厅' }] },
  }),
  sceneLocations: pair('scene', {
    ...named('name', 'type', 'description', 'visualDescription', 'firstSeenTitle', 'familyRole', 'assetCode'),
    formerNames: ['前院'],
    formerFamilies: ['别院'],
    ...palette,
    sceneImages: [image('s')],
    chapterTitles: ['第1章'],
    tags: ['夜'],
    familyId: 'family-1',
    sourceRefs,
    evidence,
    importance: 'core',
    generateAssetImage: false,
    assetState: named('stateLabel', 'plotPhase'),
    sceneFacts: { ...named('timeOfDay', 'lighting'), keyFixtures: ['灯'] },
  }),
  propItems: pair('prop', {
    ...named('name', 'type', 'description', 'visualDescription', 'storyFunction', 'currentState', 'firstSeenTitle'),
    aliases: ['信'],
    chapterTitles: ['第1章'],
    sceneLocationId: 'scene-1',
    characterIds: ['character-1', 'character-2'],
    tags: ['线索'],
    propImages: [image('p')],
    appearances: evidence,
    evidence,
    importance: 'recurring',
  }),
}

const manuscript = {
  outlineVolumes: ['v2', 'v1'].map((id) => ({
    ...aVolume({ id }),
    ...named('title', 'wordTarget', 'summary'),
    workflowDocuments: [{ key: 'findings', content: `${id} 的发现`, ...times }],
  })),
  outlineItems: pair('item', {
    ...named('title', 'conflict', 'summary'),
    volumeId: 'v1',
    wordTarget: '2000',
    status: 'done',
  }),
  chapters: ['c2', 'c1'].map((id) => ({
    ...aChapter({ id, outlineItemId: 'item-1', status: 'final', wordTarget: '2500', content: '<p>正文😀</p>' }),
    ...named('title', 'summary', 'humanizedContent'),
    assetAssociationOverrides: {
      includedCharacterIds: ['character-1'],
      imageOverrides: [{ assetKey: 'character:character-1', imagePath: image('a') }],
      cloudAssetRefs: [
        {
          ...named('cloudProjectId', 'cloudNodeId', 'cloudMediaId'),
          sha256: 'a'.repeat(64),
          revision: 1,
          localCachePath: image('t'),
        },
      ],
      temporaryImages: [{ id: 't', name: '图', path: image('t'), ...times }],
    },
  })),
  chapterVersions: ['version-1', 'version-2'].map((id) =>
    aVersion({ id, ...named('summary'), status: 'review', createdAt: times.createdAt }),
  ),
  chapterParallelDocuments: pair(
    'document',
    aParallelDocument({
      ...named(
        'title',
        'skillName',
        'skillVersion',
        'modelKey',
        'sourceChapterContentHash',
        'aiRunId',
        'storyboardUserPrompt',
      ),
      storyboardDuration: '30',
      skillScope: 'cloud',
      modelProtocol: 'responses',
      sourceChapterCharacterCount: 4,
      storyboardContinuitySource: { chapterId: 'c2', title: '前情', sourceHash: 'h' },
    }),
  ),
}

const everything = {
  ...assets,
  ...manuscript,
  ...named('characterUnifiedPrefix', 'sceneUnifiedPrefix', 'propUnifiedPrefix'),
  sceneGraphAutoModeEnabled: true,
  visualStyleProfile: {
    ...createBuiltInVisualStyleProfile(BUILT_IN_VISUAL_STYLE_PRESETS[0]!.id),
    references: [{ id: 'r', sourcePath: style('r', 'source'), cleanPath: style('r', 'clean'), enabled: true }],
    projectPalette: {
      prompt: '冷',
      imagePath: style('project-palette', 'new'),
      earlierCards: [{ prompt: '暖', imagePath: style('project-palette', 'old') }],
    },
  },
  fusionWorkspace: { targetEpisodeCount: 20 },
  assetExtractionState: { characters: { c1: { chapterId: 'c1', contentHash: 'h', extractedAt: times.createdAt } } },
  worldviewEntries: pair('world', { ...named('type', 'title', 'content'), addedLater: { kept: true } }),
  organizations: pair('org', { ...named('name', 'type', 'description', 'motto', 'color'), formerNames: ['旧会'] }),
  characterRelationships: pair('relation', {
    ...named('type', 'description'),
    fromCharacterId: 'character-1',
    toCharacterId: 'character-2',
    intensity: 12.5,
  }),
  organizationMemberships: pair('member', {
    ...named('role', 'notes'),
    characterId: 'character-1',
    organizationId: 'org-1',
  }),
  inspirationEntries: pair('idea', { ...named('type', 'title', 'content'), tags: ['钩子'], source: 'manual' }),
  plotThreads: pair('thread', {
    ...named('title', 'description', 'openedInChapterId', 'closedInChapterId'),
    status: 'resolved',
    tags: ['信'],
  }),
  globalAssistantSessions: pair('session', {
    ...named('title', 'model', 'lastProposalPrompt', 'lastAssistantReply'),
    proposal: { summary: '建议', notes: ['一'] },
    messages: [
      { id: 'm2', role: 'user', content: '问' },
      { id: 'm1', role: 'assistant', content: '答', isError: true },
    ],
  }),
  activeGlobalAssistantSessionId: 'session-1',
  aiRuns: pair('run', {
    ...named('task', 'chapterId', 'clientKey', 'provider', 'model', 'error', 'responsePreview'),
    projectId: 'p1',
    modelProtocol: 'responses',
    status: 'error',
    startedAt: times.createdAt,
    finishedAt: times.updatedAt,
    durationMs: 12,
    usage: { totalTokens: 9 },
    repairTriggered: true,
    usedSkills: ['s'],
    usedKnowledge: [{ documentId: 'k', title: '设定', sourceType: 'canon-fact', snippet: '雾' }],
    output: { text: '出' },
    diagnostic: { stage: 'stream-processing', source: 'network' },
    toolCalls: [{ tool: 'read', args: { a: 1 }, durationMs: 1, status: 'ok' }],
  }),
}

/** Every kind of record with every field, all lists out of order. */
export const FULL_LIBRARY = aPayload(
  {},
  {
    theme: 'forest',
    selectedProjectId: 'p0',
    projects: [
      aProject({
        ...named('targetPlatform', 'writingStylePresetId', 'writingStylePrompt'),
        novelLength: 'short',
        dramaMode: 'overseas',
        wordCount: '8 字',
        lastEdited: times.updatedAt,
        cover: image('cover'),
        selectedReferenceWorkIds: ['work-1'],
        formerIds: ['project-before'],
        storyboardCreative: normalizeStoryboardCreativeConfig({
          version: 1,
          genre: STORYBOARD_GENRES[0].id,
          modules: [],
          projectTone: '冷',
          characters: [],
        }),
        chapterAssistantTemplates: [{ id: 't', label: '续写', prompt: '续', requiresSelection: true }],
      }),
      aProject({ id: 'p0', projectKind: 'short-drama', wordCount: '0 字' }),
    ].map((project) => ({
      ...project,
      coverHistory: [{ ...cover, id: 'h' }],
      projectSkills: [{ id: 's', enabled: true }],
    })),
    // The second project has a volume of the same id.
    workspaces: { p1: everything, p0: aWorkspace() },
    knowledgeDocuments: ['k1', 'k2'].map((id) =>
      aKnowledgeDocument({
        id,
        ...named('title', 'sourceLabel', 'content', 'summary'),
        keywords: ['雾'],
        metadata: { a: [1] },
        ...times,
      }),
    ),
    referenceWorks: [
      {
        id: 'work-1',
        ...named('title', 'source', 'notes', 'fileName'),
        metadata: { a: 1 },
        analysis: { overview: '冷峻' },
      },
    ],
    coverWorkbenchHistory: pair('cover', cover),
    appSettings: {
      ...named(
        'provider',
        'model',
        'baseUrl',
        'activeAiProfileId',
        'imageProvider',
        'imageModel',
        'imageBaseUrl',
        'videoProvider',
        'videoModel',
      ),
      temperature: 0,
      topP: 0.5,
      aiProfiles: [{ id: 'a', name: '线路', apiKey: 'secret' }],
      autoSaveInterval: '1m',
      uiScale: 1.25,
      darkMode: true,
      aiTimeoutSeconds: 90,
    },
  },
)
