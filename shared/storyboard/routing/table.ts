// The routing file of a storyboard skill says which of its references belong to which choice of the author.
import { isRecord, parseJson } from '@shared/values'
import { z } from 'zod'
import { isKnownStoryboardModuleId } from '../catalog'

const MAX_TEXT_LENGTH = 128_000
/**
 * Counts distinct files over all groups, so a file that is listed twice counts once.
 */
const MAX_FILES = 200
const MAX_NAMED_IDS = 5
/**
 * Also limits which unknown module ids are repeated in an error message.
 */
const ID = /^[a-z\d-]{1,80}$/
/** Relative, with "/", and without "..", an empty segment or a drive letter: the file comes from a download. */
const PATH = /^(?!.*(?:^|\/)\.{0,2}(?:\/|$))[^\\:%?#\p{Cc}]+$/u

/**
 * A list may be empty as far as the schema goes; genres and modules are held to more by the route
 * check.
 */
const files = z.array(z.string().max(300).regex(PATH))
/**
 * Each key is required. The cast restores the key names that building an object from entries
 * loses, so that lookups stay typed.
 */
const filesOf = <const Key extends string>(...keys: Key[]) =>
  z.object(Object.fromEntries(keys.map((key) => [key, files])) as Record<Key, typeof files>)

const common = {
  common: files,
  source: filesOf('novel', 'screenplay-verbatim', 'screenplay-adapted'),
  performance: z.object({
    ...filesOf('native', 'q-expression', 'abstract-performance').shape,
    'manic-performance': files.optional(),
  }),
  optional: filesOf('wuxi', 'content-review'),
}
const wildCamera = z.object({ wild: files }).optional()
/**
 * A genre may have any well-formed id, but a module must be known to this client. One unknown
 * module therefore fails the whole table.
 */
const choices = {
  genres: z.record(z.string().regex(ID), files),
  modules: z.record(z.string().refine(isKnownStoryboardModuleId), files),
}

/**
 * The version picks the shape, and code that has compared the version may use the groups of that
 * shape. Keys outside the shape are dropped from the result.
 */
const routingTable = z.discriminatedUnion('version', [
  z.object({ version: z.literal(1), ...common, camera: wildCamera }),
  z.object({ version: z.union([z.literal(2), z.literal(3), z.literal(4)]), ...common, camera: wildCamera, ...choices }),
  z.object({
    version: z.literal(5),
    ...common,
    ...choices,
    camera: filesOf('wild', 'accent', 'balanced').optional(),
    emotion: filesOf('restrained'),
    framing: filesOf('9:16', '16:9'),
    audio: filesOf('editor-lyric-bgm', 'accent-beat', 'full-bgm').partial(),
    medium: filesOf('live-action', 'comic-3d', 'comic-2d'),
  }),
])

export type StoryboardRouting = z.infer<typeof routingTable>
type Files = readonly string[]

/**
 * Works on the raw value, since the schema has already failed. It singles out the case that a
 * newer client would solve; undefined leaves the general message in place.
 */
function unknownModulesError(value: unknown): Error | undefined {
  if (!isRecord(value) || !isRecord(value.modules) || ![2, 3, 4, 5].includes(Number(value.version))) return undefined
  const unknown = Object.keys(value.modules).filter((id) => ID.test(id) && !isKnownStoryboardModuleId(id))
  if (!unknown.length) return undefined
  const named = unknown.slice(0, MAX_NAMED_IDS).join('、')
  return new Error(
    `自动分镜资料路由不兼容：当前客户端不支持技能中的模块（${named}）。请更新客户端；重新同步同一技能包无法补齐客户端能力。`,
  )
}

const lists = (group: object | undefined): Files[] => Object.values(group ?? {})

/** Each file may be named by one of the groups only. */
function overlaps(groups: readonly Files[]): boolean {
  const seen = new Set<string>()
  return groups.some((group) => {
    // The group is compared before its own files are added, so a repeat within it does not count:
    // [a, a] and [b] pass, [a] and [b, a] do not.
    const isRepeated = group.some((file) => seen.has(file))
    for (const file of group) seen.add(file)
    return isRepeated
  })
}

function assertSeparateRoutes(routing: StoryboardRouting): void {
  const { common, source, performance, optional, camera } = routing
  // Common, source and performance files form one group and may therefore share files with each
  // other.
  const basic = [...common, ...lists(source).flat(), ...lists(performance).flat()]
  const dimensions =
    routing.version === 5 ? [routing.emotion, routing.framing, routing.audio, routing.medium].flatMap(lists) : []
  const base = [basic, ...lists(optional), ...lists(camera), ...dimensions].flat()
  if (base.some((file) => /^references\/(?:genres|modules)\//.test(file))) {
    throw new Error('自动分镜题材或模块资料不得混入其他路由，请修正技能包后同步。')
  }
  const { genres = {}, modules = {} } = routing.version === 1 ? {} : routing
  // Only the first file is tied to the id; more may follow it. An empty list has no first file and
  // fails.
  const isOwnFile =
    (folder: string) =>
    ([id, [first]]: [string, Files]) =>
      first === `references/${folder}/${id}.md`
  if (!Object.entries(genres).every(isOwnFile('genres')) || !Object.entries(modules).every(isOwnFile('modules'))) {
    throw new Error('自动分镜题材或模块路由必须逐项对应独立资料，请修正技能包后同步。')
  }
  if (new Set([...base, ...lists(genres).flat(), ...lists(modules).flat()]).size > MAX_FILES) {
    throw new Error('自动分镜资料路由文件过多，请检查技能包。')
  }
  // The camera levels count as one group here and may share a file. The checks run from the
  // narrower to the wider, so that the message names the closest cause.
  if (overlaps([basic, lists(camera).flat()])) {
    throw new Error('自动分镜运镜资料与其他路由重叠，请修正技能包后同步。')
  }
  if (overlaps([[...basic, ...lists(camera).flat()], ...lists(optional)])) {
    throw new Error('自动分镜可选资料与其他路由重叠，请修正技能包后同步。')
  }
  // Now each camera level and each choice within a dimension is a group of its own, so in version
  // 5 the levels may not share files either.
  if (routing.version === 5 && overlaps([basic, ...lists(optional), ...lists(camera), ...dimensions])) {
    throw new Error('自动分镜独立维度资料与其他路由重叠，请修正技能包后同步。')
  }
}

/** Throws a message for the user when the file cannot serve this client. */
export function parseStoryboardRouting(text: string): StoryboardRouting {
  if (text.length > MAX_TEXT_LENGTH) throw new Error('自动分镜资料路由配置过大，请检查技能包。')
  const value = parseJson(text)
  if (value === undefined) throw new Error('自动分镜资料路由无效，请上传并同步支持上下文隔离的新版技能。')
  const parsed = routingTable.safeParse(value)
  if (!parsed.success) {
    const outdated = '自动分镜资料路由版本不兼容或配置无效，请上传并同步支持上下文隔离的新版技能。'
    throw unknownModulesError(value) ?? new Error(outdated)
  }
  // Needs the typed result, so it follows the schema. The checks on overlap and on own files
  // cannot be expressed per field.
  assertSeparateRoutes(parsed.data)
  return parsed.data
}
