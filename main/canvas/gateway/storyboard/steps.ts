/*
 * Holds the steps that features.ts looks up by name, for stories, scenes, the storyboard sheet and
 * better prompts. The text steps reach the account's writing model through ask; those whose answer
 * is running text go through write, which rejects a reply that is refused, cut off or doubtful.
 * Scenes come back as JSON and are checked by the readers instead, and the sheet goes to an image
 * model and then into the library. The two prompt steps share the gateway's improvedPrompts, one
 * ordering an improvement and the other finding it later.
 */
import { readJson } from '@main/cloud/answers'
import { toDataUrl } from '@main/cloud/images/image-data'
import { requiredText } from '@main/support/required-text'
import { doubtAbout } from '@shared/ai/doubtful-text'
import { extractJsonObject } from '@shared/ai/extract-json'
import { readManuscript } from '@shared/ai/manuscript'
import { refusalIn, refusedBy } from '@shared/ai/refusal'
import { REMEDY } from '@shared/ai/remedy'
import { replyInForm } from '@shared/ai/reply-form'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import { selectPreferredDuskmereWritingModel } from '@shared/cloud/model-choice'
import type { CloudModelEntry } from '@shared/cloud/types'
import { supportsWritingModelImageInput } from '@shared/cloud/writing-runtime'
import { getErrorMessage } from '@shared/logging/error-message'
import { isProjectId } from '@shared/projects/id'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { resolveManagedAgentImageModel, writingModelsOf } from '../chat/models'
import type { GatewayExchange } from '../exchange'
import { decodeManagedImageOutputPayload } from '../images/decode'
import { loadImageReferences } from '../images/references'
import { requestStoryboardImage } from './image-request'
import { buildPromptAssistantPrompt, readImprovedPrompt } from './prompt-assistant'
import {
  buildTidewrenBrainstormPrompt,
  buildTidewrenCompositePrompt,
  buildTidewrenOptimizePrompt,
  buildTidewrenScriptsPrompt,
  SCENES_FORM,
} from './prompts'
import {
  MAX_SCENES,
  normalizeTidewrenCharacterDNA,
  normalizeTidewrenScripts,
  normalizeTidewrenStoryboardReferences,
  readCharacters,
  type StoryboardReference,
} from './readers'
import { requestManagedTidewrenWriting } from './writing'

const DEFAULT_SCENE_COUNT = 6
/** However long the author's own text is. To a short one, the answer may be short, too. */
const ASKED_LENGTH = 300

/**
 * A step gets the whole body as input and reads its own fields from it. What it returns becomes
 * the result of the answer, and what it throws becomes the failure.
 */
type Step = (exchange: GatewayExchange, input: UnknownRecord) => Promise<unknown>

function defaultWritingModel(catalog: CanvasModelCatalog): CloudModelEntry {
  const models = writingModelsOf(catalog)
  const preferred = selectPreferredDuskmereWritingModel(models)
  const model = models.find(({ value }) => value === preferred)
  // Nothing is found when there is no preference, or when it isn't among this catalog's writing
  // models.
  if (!model) throw new Error('当前 TANSY 云端账号没有可用的写作模型。')
  return model
}

/** Asks the account's default model, which also gets the pictures when it can see. */
async function ask(exchange: GatewayExchange, prompt: string, references: readonly StoryboardReference[] = []) {
  const model = defaultWritingModel(await exchange.gateway.options.getManagedModelCatalog())
  const { writing, capabilities } = model
  // A model without writing data counts as unable to see.
  const seesImages = writing !== undefined && supportsWritingModelImageInput({ ...writing, capabilities })
  // For a model that can't see, no picture is loaded, while the prompt still lists the references
  // by name.
  const sources = seesImages ? references.map(({ url }) => url) : []
  return requestManagedTidewrenWriting(exchange, model, prompt, await loadImageReferences(exchange, sources))
}

interface Writing {
  /** What the text takes the place of. */
  own?: string
  references?: StoryboardReference[]
  /**
   * Takes the work out of the reply; without it the reply is read as a manuscript.
   */
  read?(reply: string, own: string): string
}

/** What isn't the work, or only half of it, takes no place: the next order would be paid for it. */
async function write(
  exchange: GatewayExchange,
  prompt: string,
  { own = '', references, read = (reply) => readManuscript(reply, { own }) }: Writing,
): Promise<string> {
  const { text: reply, isCut } = await ask(exchange, prompt, references)
  // Looked for in the raw reply and before the cut, so a refusal is reported as one even if it was
  // also cut off.
  const refusal = refusalIn(reply, own)
  if (refusal) throw refusedBy(refusal)
  if (isCut) throw new Error(`模型的回答达到输出上限，没有写完，原文保持不变${REMEDY}请缩短原文后重试`)
  // Reading comes after both checks, as it may remove the very words that show a refusal.
  const text = read(reply, own)
  // An original of 1000 characters asks for 300, one of 40 asks for 40, and an empty one for 300.
  const length = Math.min(ASKED_LENGTH, own.length || ASKED_LENGTH)
  const doubt = doubtAbout(text, { length, replaced: own, wishes: own, isPrompt: true })
  if (doubt) throw new Error(`${doubt}，没有采用${REMEDY}请重试，或先把要求写得更清楚`)
  return text
}

const brainstorm: Step = async (exchange, { genre, characters, references: given }) => {
  // Read first, so a bad reference fails before a model is asked.
  const references = normalizeTidewrenStoryboardReferences(given)
  const prompt = buildTidewrenBrainstormPrompt(trimmedText(genre) || '不限', readCharacters(characters), references)
  return write(exchange, prompt, { references })
}

const optimizeStory: Step = async (exchange, { story, characters }) => {
  const names = readCharacters(characters).map(({ name }) => name)
  // Serves twice: as the story in the prompt, and as the text the reply is judged against.
  const own = requiredText(story, 'TIDEWREN_STORY_REQUIRED')
  return write(exchange, buildTidewrenOptimizePrompt(own, names), { own })
}

const writeScenes: Step = async (exchange, input) => {
  const story = requiredText(input.story, 'TIDEWREN_STORY_REQUIRED')
  const references = normalizeTidewrenStoryboardReferences(input.references)
  // The default stands in for an absent count alone. "4" counts as 4, while an empty text becomes
  // 0 and is refused, as is 2.5.
  const count = Number(input.sceneCount ?? DEFAULT_SCENE_COUNT)
  if (!Number.isInteger(count) || count < 1 || count > MAX_SCENES) {
    throw new Error('TIDEWREN_STORYBOARD_SCENE_COUNT_INVALID')
  }
  const prompt = buildTidewrenScriptsPrompt(story, readCharacters(input.characters), references, count)
  // Calls ask directly, since the checks in write are meant for running text and this reply is
  // JSON.
  const { text } = await ask(exchange, prompt, references)
  const reply = extractJsonObject(replyInForm(text, SCENES_FORM))
  const { styleAnchor, characterDNA } = asRecord(reply)
  // The same count as in the prompt is demanded of the reply. The style may stay empty here, and
  // drawSheet then puts its own in.
  return {
    styleAnchor: trimmedText(styleAnchor),
    characterDNA: normalizeTidewrenCharacterDNA(characterDNA),
    scenes: normalizeTidewrenScripts(reply, count),
  }
}

function gridFor(sceneCount: number): string {
  // Five scenes give 3 columns, as the root of 5 is about 2.24, and 2 rows, as 5 / 3 is about
  // 1.67: "3x2". Ten give "4x3".
  const columns = Math.ceil(Math.sqrt(sceneCount))
  return `${columns}x${Math.ceil(sceneCount / columns)}`
}

/** All scenes in one picture, which goes into the canvas library. */
const drawSheet: Step = async (exchange, input) => {
  const { gateway, projectId } = exchange
  const { getManagedModelCatalog, managedReferenceDownload, persistTidewrenStoryboardComposite } = gateway.options
  // The input itself is passed, so its scenes or scripts are read. No count is expected, and
  // anything from 1 to 10 will do.
  const scenes = normalizeTidewrenScripts(input)
  const references = normalizeTidewrenStoryboardReferences(input.references)
  // A layout from the canvas goes before the computed one and isn't compared with the number of
  // scenes.
  const layout = trimmedText(input.layout, 100) || gridFor(scenes.length)
  const prompt = buildTidewrenCompositePrompt({
    scenes,
    characterDNA: normalizeTidewrenCharacterDNA(input.characterDNA),
    styleAnchor: trimmedText(input.styleAnchor) || 'cinematic, consistent with the panel instructions',
    layout,
    references,
  })
  // The model comes from the catalog and not from the input. It is settled before references are
  // loaded and a picture is ordered.
  const imageModel = resolveManagedAgentImageModel('', await getManagedModelCatalog())?.value.trim()
  if (!imageModel) throw new Error('当前 TANSY 云端账号没有可用的图片模型。')
  // Loaded without the test for sight that ask makes, and in the order in which the prompt numbers
  // them.
  const imageDataUrls = await loadImageReferences(
    exchange,
    references.map(({ url }) => url),
  )
  const answer = asRecord(
    await readJson(await requestStoryboardImage(gateway, { model: imageModel, prompt, imageDataUrls })),
  )
  const image = await decodeManagedImageOutputPayload(answer, managedReferenceDownload)
  // Without a picture there is nothing to keep, so the step ends before the library is touched.
  if (!image) throw new Error('CANVAS_TIDEWREN_IMAGE_RESPONSE_INVALID')

  const sceneCount = scenes.length
  const composite = { projectId, ...image, imageModel, layout, sceneCount }
  // A failed save is reported and becomes undefined, which makes the next line fall back to the
  // picture's own bytes as a data URL.
  const kept = await persistTidewrenStoryboardComposite(composite).catch((error) => {
    gateway.options.onDiagnostic(`storyboard sheet: ${getErrorMessage(error)}`)
    return undefined
  })
  // It is paid for, so the canvas gets it even when the library could not take it.
  const imageUrl = kept?.imageUrl ?? toDataUrl(image.mimeType, image.bytes.toString('base64'))
  return { imageUrl, imageModel, layout, sceneCount }
}

/** A card's answer is waited for even when the canvas has gone. */
const improvePrompt: Step = async (exchange, { prompt: given, kind, cardId }) => {
  const { gateway, projectId } = exchange
  // Read the same way in findImprovedPrompt, because the text is part of the key under which an
  // improvement is ordered and found.
  const prompt = requiredText(given, 'TIDEWREN_PROMPT_REQUIRED')
  const task = buildPromptAssistantPrompt(prompt, trimmedText(kind))
  // Takes the exchange as an argument, so the same work can run with or without the caller's
  // hang-up signal.
  const improve = async (asked: GatewayExchange) => write(asked, task, { own: prompt, read: readImprovedPrompt })
  // Without a valid card id there is no key to order under, so the work runs directly and keeps
  // the caller's signal.
  if (!isProjectId(cardId)) return improve(exchange)
  // Nothing holds on to this controller, so its signal never aborts. The copy leaves the original
  // exchange and its signal as they are.
  const patient = { ...exchange, hungUp: new AbortController().signal }
  // The work is handed over as a function and so hasn't begun when order is called.
  return gateway.options.improvedPrompts.order({ projectId, cardId, prompt }, () => improve(patient))
}

const findImprovedPrompt: Step = async ({ gateway, projectId }, { prompt: given, cardId }) => {
  const prompt = requiredText(given, 'TIDEWREN_PROMPT_REQUIRED')
  // An invalid card id gives an empty text rather than an error, since improvePrompt orders
  // nothing under such an id.
  return isProjectId(cardId) ? gateway.options.improvedPrompts.find({ projectId, cardId, prompt }) : ''
}

/**
 * The keys are the names taken from the path, so renaming one changes what the canvas has to call.
 */
export const STORYBOARD_STEPS: ReadonlyMap<string, Step> = new Map([
  ['brainstorm', brainstorm],
  ['optimize', optimizeStory],
  ['scripts', writeScenes],
  ['composite', drawSheet],
])
/**
 * Kept apart from the map above because both have an "optimize".
 */
export const PROMPT_ASSISTANT_STEPS: ReadonlyMap<string, Step> = new Map([
  ['optimize', improvePrompt],
  ['find', findImprovedPrompt],
])
