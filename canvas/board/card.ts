import { isProjectId } from '@shared/projects/id'
import { z } from 'zod'
import { CARD_KINDS } from './kinds'

/** A medium that a card works from: an asset of the project, or what another card has made. */
const cardReferenceSchema = z.object({
  kind: z.enum(CARD_KINDS),
  /** Where the backend serves it. */
  url: z.string(),
  label: z.string().catch(''),
  /** The project showed whom it shows by this picture when the author chose it. */
  wasUsual: z.boolean().optional().catch(undefined),
})

/** What a storyboard sets on its cards. */
const importedSettings = {
  title: z.string().catch(''),
  prompt: z.string().catch(''),
  /** In seconds. */
  duration: z.number().optional().catch(undefined),
  ratio: z.string().catch(''),
  references: z.array(cardReferenceSchema).catch([]),
}

const parameterSchema = z.union([z.string(), z.number(), z.boolean()])

/** What the author sets on a card. An empty choice leaves it to the model. */
const canvasCardSchema = z.object({
  id: z.string().refine(isProjectId),
  kind: z.enum(CARD_KINDS),
  ...importedSettings,
  /** The author's own prompt, where the assistant has put another in its place. */
  promptBefore: z.string().optional().catch(undefined),
  /** The assistant's prompt, where the author has gone back to his own. */
  promptAside: z.string().optional().catch(undefined),
  /** The assistant's prompt as it came. Earlier versions did not note it. */
  promptImproved: z.string().optional().catch(undefined),
  /** The prompt that the assistant is improving, until its answer has come to the card. */
  promptSent: z.string().optional().catch(undefined),
  /** It as it left, with the references of which it and the answer speak. Earlier versions did not note them. */
  promptOrder: z
    .object({ prompt: z.string(), references: z.array(cardReferenceSchema) })
    .optional()
    .catch(undefined),
  /** The catalog's value of the model. */
  model: z.string().catch(''),
  mode: z.string().catch(''),
  resolution: z.string().catch(''),
  /** The pictures that the author has chosen as frames, by address, where the card has more than its mode takes. */
  frames: z.array(z.string()).optional().catch(undefined),
  /** An earlier result that the author prefers, by address, until there is a newer one than `newest`. */
  preferred: z.object({ url: z.string(), newest: z.string() }).optional().catch(undefined),
  /** The parameters that the model adds, by their keys. */
  params: z.record(z.string(), parameterSchema).catch({}),
  /** The storyboard segment that it was made from, with what that asks for. */
  segment: z
    .object({
      documentId: z.string(),
      video: z.number(),
      /** As it came, whatever the author has made of it since. Earlier versions did not note it. */
      brought: z.object(importedSettings).optional(),
      /** What the project shows by now where the author has chosen a picture himself. */
      newer: z.array(cardReferenceSchema).optional().catch(undefined),
      duration: z.number().optional(),
      ratio: z.string().optional(),
      /** The characters that it shows, by id. Earlier versions noted their names. */
      people: z.array(z.string()).optional(),
      scriptChange: z.enum(['here', 'elsewhere', 'gone']).optional().catch(undefined),
      pictureNotices: z.array(z.string()).optional().catch(undefined),
      /** The storyboard has another text in its place by now, or none. */
      isReplaced: z.boolean().optional().catch(undefined),
    })
    .optional()
    .catch(undefined),
  /** It stands as the storyboard brought it in: another import may replace it. */
  isUntouched: z.boolean().optional().catch(undefined),
  /** While it is off the board. Earlier versions did not note it. The storage clean-up reads it. */
  removedAt: z.string().optional().catch(undefined),
})

const chatMessageSchema = z.object({
  role: z.enum(['user', 'assistant']),
  content: z.string(),
  /** An answer that is still being written, or was cut off. */
  isUnfinished: z.boolean().optional().catch(undefined),
})

/** What the author has on the board of one chapter. What its cards have made stands beside it, see `outputs.ts`. */
export const boardContentSchema = z.object({
  cards: z.array(canvasCardSchema),
  /** Taken off the board, with what they have made. The last one comes first. */
  removed: z.array(canvasCardSchema).catch([]),
  /** The assets that came with the storyboard. */
  episodeAssetIds: z.array(z.string()).catch([]),
  chat: z.array(chatMessageSchema).catch([]),
  /** The question that stands in its field and is not asked yet. */
  draft: z.string().catch(''),
})

export type CardReference = z.infer<typeof cardReferenceSchema>
export type ImportedSettings = Pick<CanvasCard, keyof typeof importedSettings>
export type CanvasCard = z.infer<typeof canvasCardSchema>
export type ChatMessage = z.infer<typeof chatMessageSchema>
export type BoardContent = z.infer<typeof boardContentSchema>

/** The assistant's prompt stands on the card. The author comes back to the last one that he wrote himself. */
export function withImprovedPrompt(card: CanvasCard, prompt: string): CanvasCard {
  const isOwn = card.promptBefore === undefined || card.prompt !== card.promptImproved
  const promptBefore = isOwn ? card.prompt : card.promptBefore
  return { ...card, prompt, promptImproved: prompt, promptBefore, promptAside: undefined }
}

/** From the assistant's prompt to the author's own, or from there back. Either may have been worked on since. */
export function withOtherPrompt(card: CanvasCard): CanvasCard {
  const { prompt, promptBefore, promptAside = prompt } = card
  return promptBefore === undefined
    ? { ...card, prompt: promptAside, promptAside: undefined, promptBefore: prompt }
    : { ...card, prompt: promptBefore, promptAside: prompt, promptBefore: undefined }
}
