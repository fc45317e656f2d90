// Chooses the references of a storyboard skill that one task needs, and refuses what the skill cannot render.
import { asRecord } from '@shared/values'
import {
  EMOTION_IMPACT_ROUTE,
  LEGACY_STORYBOARD_MODULE_ALIASES,
  STORYBOARD_GENRES,
  STORYBOARD_MODULES,
} from '../catalog'
import { normalizeStoryboardFocusedBatchScope } from '../focused-batches'
import { minimumSkillVersionForStoryboardModules } from '../module-versions'
import {
  normalizeStoryboardOptions,
  resolveEffectiveEmotionImpactLevel,
  resolveEffectiveWildCameraLevel,
} from '../options'
import { authorizedStoryboardRoutes, normalizeStoryboardSegmentRepairScope } from '../segment-plans'
import { isStoryboardSegmentRepairTask, resolveStoryboardFocusedPhase } from '../split-profiles'
import type { StoryboardOptions, StoryboardRouteId, StoryboardSegmentRepairScope } from '../types'
import type { StoryboardRouting } from './table'

/**
 * The files that each directing choice adds; a choice left at its neutral value gives an empty
 * list. The extreme emotion level is apart from the restrained one because it is served by a
 * module and can be dropped by the scope of a call.
 */
interface DirectorReferences {
  camera: readonly string[]
  emotion: readonly string[]
  emotionModule: readonly string[]
  medium: readonly string[]
  framing: readonly string[]
  audio: readonly string[]
}

interface SplitTask {
  task: string
  context: unknown
}

function unsupported(label: string, version: string): Error {
  return new Error(`当前自动分镜技能尚不支持“${label}”，请同步技能${version}后重试。`)
}

/** Nothing when the skill has no file for the module. */
export function moduleReferenceFiles(
  routing: StoryboardRouting,
  id: StoryboardRouteId,
  selectedAliases: readonly string[] = [],
): string[] | undefined {
  // Tables of version 1 have no modules group to look in.
  if (routing.version === 1) return undefined
  const routes = routing.modules
  const own = routes[id]
  // Modules of this minimum version stand on their own file, and files under older ids are not
  // added to it.
  if (own && minimumSkillVersionForStoryboardModules([id]) === '1.14.0') return own

  // The catalog maps old ids to new ones; this reads it backwards, from the new id to whatever old
  // ids lead to it.
  const aliases = Object.keys(LEGACY_STORYBOARD_MODULE_ALIASES).filter(
    (alias) => LEGACY_STORYBOARD_MODULE_ALIASES[alias] === id,
  )
  // An old id counts when the author's saved choice used it. The hero's entrance also takes its
  // old companions along whenever it has a file of its own.
  const used = aliases.filter((alias) => selectedAliases.includes(alias) || (id === 'hero-moment' && own))
  const isRenamed = !own && !used.length && aliases.length === 1
  const files = [own, ...(isRenamed ? aliases : used).map((alias) => routes[alias])].flatMap((route) => route ?? [])
  // Undefined tells callers that the skill lacks the module, which they turn into a refusal; an
  // empty list would pass unnoticed.
  return files.length ? [...new Set(files)] : undefined
}

/**
 * First refuses what the table's version cannot serve, then looks up the files. It takes no scope,
 * so the refusals are the same for a plan, a batch and a repair.
 */
export function selectedDirectorReferences(options: StoryboardOptions, routing: StoryboardRouting): DirectorReferences {
  const camera = resolveEffectiveWildCameraLevel(options)
  const emotion = resolveEffectiveEmotionImpactLevel(options)
  const { productionMedium: medium = 'auto', aspectRatio: framing = 'auto', audioPolicy: audio = 'no-bgm' } = options
  const latest = routing.version === 5 ? routing : undefined

  const latestOnly: [isChosen: boolean, label: string][] = [
    [camera === 'accent' || camera === 'balanced', '分档狂野运镜'],
    [emotion === 'restrained', '写实强压情绪'],
    [medium !== 'auto', '作品载体'],
    [framing !== 'auto', '目标画幅'],
    [audio !== 'no-bgm', '声音与BGM策略'],
  ]
  // The order of the list decides the message: with both an accent camera and a tall frame on a
  // version 4 table, the user reads about the camera.
  const missing = latestOnly.find(([isChosen]) => isChosen && !latest)
  if (missing) throw unsupported(missing[1], '1.10.0')
  // Audio policies are optional even in version 5, so the version alone does not prove that this
  // one has a file.
  if (audio === 'editor-lyric-bgm' && !latest?.audio[audio]) {
    throw new Error('当前技能包尚未包含“剪映后期配乐建议（片段无BGM）”资料，请同步技能1.12.1后重试。')
  }
  // The full level needs no version 5, just a camera group, which older tables may also have.
  if (camera === 'full' && !routing.camera) throw unsupported('狂野运镜', '1.6.0')
  // An empty list means the level is not extreme, and undefined means the skill has no file for
  // it. The check below relies on that difference.
  const emotionModule =
    emotion === 'extreme'
      ? moduleReferenceFiles(routing, EMOTION_IMPACT_ROUTE, options.creative?.legacyModuleAliases)
      : []
  if (!emotionModule) throw unsupported('极端情绪冲击', '1.11.0')

  // The option's full level is called wild in the tables, while the finer levels have the same
  // name in both.
  const cameraFiles = () => {
    if (camera === 'off') return []
    return camera === 'full' ? routing.camera?.wild : latest?.camera?.[camera]
  }
  return {
    camera: cameraFiles() ?? [],
    emotion: (emotion === 'restrained' && latest?.emotion.restrained) || [],
    emotionModule,
    medium: (medium !== 'auto' && latest?.medium[medium]) || [],
    framing: (framing !== 'auto' && latest?.framing[framing]) || [],
    audio: (audio !== 'no-bgm' && latest?.audio[audio]) || [],
  }
}

/**
 * A version 1 table gives nothing here without complaint, because the caller has already refused
 * any genre for it.
 */
function genreFiles(routing: StoryboardRouting, { creative }: StoryboardOptions): readonly string[] {
  if (routing.version === 1 || !creative || creative.genre === 'none') return []
  const files = routing.genres[creative.genre]
  if (files) return files
  const label = STORYBOARD_GENRES.find(({ id }) => id === creative.genre)?.label ?? creative.genre
  throw new Error(`当前自动分镜技能尚不支持“${label}”题材，请同步新版技能包后重试。`)
}

function requiredModuleFiles(routing: StoryboardRouting, id: StoryboardRouteId, aliases?: readonly string[]): string[] {
  const files = moduleReferenceFiles(routing, id, aliases)
  if (files) return files
  const label = STORYBOARD_MODULES.find((module) => module.id === id)?.label ?? id
  // Without a known minimum version the user is asked for a newer package in general.
  const version = minimumSkillVersionForStoryboardModules([id])
  const guidance = version ? `请同步技能${version}后重试。` : '请同步新版技能包后重试。'
  throw new Error(`当前自动分镜技能尚不支持“${label}”，${guidance}`)
}

function selectReferences(
  options: StoryboardOptions,
  routing: StoryboardRouting,
  scope: StoryboardSegmentRepairScope,
): string[] {
  const { creative, style, sourceMode, dialogueMode, contentReviewEnabled } = options
  const performance = routing.performance[style]
  // The manic style is the one performance that a table may leave out, hence its fixed label.
  if (!performance) throw unsupported('癫狂表演', '1.5.0')
  const director = selectedDirectorReferences(options, routing)
  const isCreative =
    creative &&
    (creative.genre !== 'none' || creative.modules.length || creative.projectTone || creative.characters.length)
  if (routing.version === 1 && isCreative) {
    throw new Error('当前自动分镜技能不支持题材、表现模块或人物／项目设定，请上传并同步新版技能包后重试。')
  }
  // The scope can narrow the author's modules but not add to them, and the order stays that of the
  // author.
  const modules = (creative?.modules ?? []).filter((id) => scope.modules.includes(id))
  // The order here is the order of the returned files: general ones first, modules last. A
  // screenplay in adapted mode reads the "screenplay-adapted" source. The extreme emotion files
  // have been checked above but join the list only if the scope includes their route.
  const files = [
    routing.common,
    routing.source[sourceMode === 'novel' ? sourceMode : (`screenplay-${dialogueMode}` as const)],
    performance,
    scope.useWuxi ? routing.optional.wuxi : [],
    contentReviewEnabled ? routing.optional['content-review'] : [],
    director.camera,
    director.emotion,
    scope.modules.includes(EMOTION_IMPACT_ROUTE) ? director.emotionModule : [],
    director.framing,
    director.audio,
    director.medium,
    genreFiles(routing, options),
    ...modules.map((id) => requiredModuleFiles(routing, id, creative?.legacyModuleAliases)),
  ]
  // A file reached by two routes is kept once, at its first place.
  return [...new Set(files.flat())]
}

/** What this call writes; a plan writes no segment and so needs none of their references. */
function scopeOf(request: SplitTask, options: StoryboardOptions): StoryboardSegmentRepairScope {
  const { scriptSplitFocusedBatchScope, scriptSplitSegmentRepairScope } = asRecord(request.context)
  // A repair is recognised before any phase is looked at, so the scope sent with it decides.
  if (isStoryboardSegmentRepairTask(request)) {
    return normalizeStoryboardSegmentRepairScope(scriptSplitSegmentRepairScope, options)
  }
  const phase = resolveStoryboardFocusedPhase(request)
  if (phase === 'batch') return normalizeStoryboardFocusedBatchScope(scriptSplitFocusedBatchScope, options)
  // Outside the focused phases a call writes the whole storyboard and gets whatever the options
  // authorise.
  return phase === 'plan'
    ? { modules: [], useWuxi: false }
    : { modules: authorizedStoryboardRoutes(options), useWuxi: options.wuxiEnabled }
}

interface StoryboardReferenceSelection {
  options: StoryboardOptions
  files: string[]
  /** Chosen by the options, but of no use to this call. */
  omittedFiles: string[]
}

/** Throws a message for the user at the first option that the skill cannot serve, whichever call this is. */
export function storyboardSelectedReferences(
  request: SplitTask,
  routing: StoryboardRouting,
): StoryboardReferenceSelection {
  const options = normalizeStoryboardOptions(request.context)
  const everything = { modules: authorizedStoryboardRoutes(options), useWuxi: options.wuxiEnabled }
  // This must run for the full choice even when the call needs little of it. Otherwise a plan
  // would succeed and a later batch would fail on a module the skill lacks.
  const all = selectReferences(options, routing, everything)
  const files = selectReferences(options, routing, scopeOf(request, options))
  return { options, files, omittedFiles: all.filter((file) => !files.includes(file)) }
}
