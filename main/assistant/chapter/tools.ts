import { randomUUID } from 'node:crypto'
import type { AgentToolScope } from '@main/ai/agent/tool-groups'
import { withoutMarkdown } from '@shared/ai/manuscript'
import { manuscriptSoFar } from '@shared/ai/text-marks'
import type { AgentTool, AgentToolContext } from '@shared/ai/tools'
import { findOutlineByTitle } from '@shared/assistant/named-records'
import { mergedBody } from '@shared/changes/merged-body'
import type { ChapterRecord } from '@shared/chapters/types'
import { aliasesInTags, isFormOfAddress } from '@shared/characters/aliases'
import { toldPlot } from '@shared/episodes/told-plot'
import { findFlexibleTextRange } from '@shared/text/flexible-range'
import { getChapterCharacterCount, getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { asText, clampedNumber, errorMessage, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ChapterEditRequest } from '../edit/request'
import { TARGET_TYPES } from '../edit/screenplay-ranges'
import { placeInText, selectedPlaceOf } from '../edit/selected-place'
import { listWithin } from '../project-data/list-within'
import type { ProjectMaterialReader } from '../project-data/material'
import { createSearchTool } from '../project-data/search'
import { defineTool } from '../tool'
import type { ChapterBodies } from './bodies'

const MAX_READ_LENGTH = 15_000
const CUT_NOTE_LENGTH = 100

type Scope = Pick<AgentToolScope, 'request' | 'chapterId' | 'projectKind' | 'onEditProposed' | 'onEditApplied'>

const plotOf = (workspace: ProjectWorkspace, chapter: ChapterRecord, body: string): string =>
  toldPlot(workspace, chapter, getPlainTextFromEditorContent(body))

/** It brings an HTML parser along. */
const loadEngine = () => import('../edit/engine')

const EDIT_PARAMETERS = {
  chapter_id: {
    type: 'string',
    description: 'ID of the text that the edit is meant for. Omit for the open one, which alone can be edited.',
  },
  operation: { type: 'string', enum: ['replace', 'insert', 'append'], description: 'Edit operation.' },
  search: {
    type: 'string',
    description:
      'Required for replace. Optional anchor text for insert. Quote enough of the surroundings that it stands at one place only.',
  },
  replace_all: {
    type: 'boolean',
    description: 'Replace at every place of the text that has the quotation, as for a name that changes throughout.',
  },
  target_type: {
    type: 'string',
    enum: TARGET_TYPES,
    description:
      'Short-drama only. Prefer scene for scene heading, text for an action-line anchor, dialogue for one character line, text for exact text.',
  },
  target: {
    type: 'string',
    description:
      'Short-drama only. Structured target text such as a scene heading, action-line anchor, or short dialogue anchor. Takes priority over search.',
  },
  content: {
    type: 'string',
    description:
      'New content to write, each paragraph on a line of its own, also where you have read the text without line breaks. For a line of dialogue, with its speaker.',
  },
  position: { type: 'string', enum: ['before', 'after', 'start', 'end'], description: 'Insert position.' },
}

/** For a run beside an open document. */
const IN_DOCUMENT = {
  in_document: {
    type: 'boolean',
    description: 'Whether the edit is meant for the document that is open beside the text, not for the text itself.',
  },
}

/** A call whose content has got lost must not delete anything. */
const NO_CONTENT =
  'content cannot be empty. To delete words, quote them together with their neighbours, and give the neighbours as content.'

function readEditRequest(args: UnknownRecord): ChapterEditRequest {
  const given = (name: keyof typeof EDIT_PARAMETERS) => asText(args[name]) || undefined
  const edit = {
    operation: asText(args.operation),
    content: manuscriptSoFar(asText(args.content)),
    search: given('search'),
    target: given('target'),
    targetType: given('target_type'),
    position: given('position'),
    isEverywhere: args.replace_all === true || args.replace_all === 'true',
  }
  if (!edit.content.trim()) throw new Error(NO_CONTENT)
  if (edit.operation === 'replace' && !edit.search && !edit.target) {
    throw new Error('replace requires search or target.')
  }
  return edit
}

/** The tools of one run. With `onEditProposed` nothing is written: the run goes on with a copy of the body. */
export function createChapterTools(
  bodies: ChapterBodies,
  readMaterial: ProjectMaterialReader,
  scope: Scope,
): AgentTool[] {
  const { request, chapterId, projectKind, onEditProposed, onEditApplied } = scope
  const unit = projectKind === 'short-drama' ? 'episode' : 'chapter'
  const words = unitWordsOf(projectKind)
  /** Each text before the run's first proposal, and with all of them; the open chapter's own under an empty id. */
  const proposed = new Map<string, { base: string; body: string }>()
  /** The document that the author has open beside the chapter. A selection lies in it. */
  const openDocumentId = asText(request.context.activeDocumentId)
  if (request.context.isEmptied) proposed.set('', { base: '', body: '' })
  let waitingEdits = recordList(request.context.waitingEdits)
  let selected = selectedPlaceOf(request.context)

  async function readChapter(
    args: UnknownRecord,
    { projectId, room = MAX_READ_LENGTH }: AgentToolContext,
  ): Promise<string> {
    const id = trimmedText(args.chapter_id) || chapterId
    if (!id) {
      throw new Error(
        `No chapter_id was provided and there is no active ${unit}. Use list_chapters first or ask the user which ${unit} to inspect.`,
      )
    }
    const { workspace } = await readMaterial(projectId)
    const chapter = workspace.chapters.find((one) => one.id === id)
    if (!chapter) throw new Error(`${words.unit} not found: ${id}`)
    const held = id === chapterId ? proposed.get('') : undefined
    const body = held?.body ?? (await bodies.read(projectId, id))
    const text = (await loadEngine()).getChapterPlainText(body, projectKind)
    const summary = plotOf(workspace, chapter, body) || '(none)'
    const head = `Title: ${chapter.title}\nStatus: ${chapter.status}\nWord target: ${chapter.wordTarget}\nSummary: ${summary}`
    if (args.include_content === false) return head
    const limit = Math.max(0, Math.min(MAX_READ_LENGTH, room - head.length - CUT_NOTE_LENGTH))
    const start = clampedNumber(args.start, 0, text.length, 0)
    const left = text.length - start - limit
    const note = left > 0 ? `\n...(truncated)\n${left} more characters: read on with start ${start + limit}.` : ''
    return text ? `${head}\n\nContent:\n${text.slice(start, start + limit)}${note}` : head
  }

  /** What is meant for another chapter must not land in the open one. */
  async function assertOpen(named: string, projectId: string): Promise<void> {
    if (!named || named === chapterId) return
    const { chapters } = (await readMaterial(projectId)).workspace
    const open = chapters.find(({ id }) => id === chapterId)
    const meant = chapters.find(({ id }) => id === named) ?? findOutlineByTitle(open ? [open, ...chapters] : [], named)
    if (!open || !meant || meant === open) return
    throw new Error(
      `《${meant.title}》没有打开，本次没有修改：edit_chapter 只能改《${open.title}》。请把改好的文字写在回复里，并请作者打开《${meant.title}》再放进去。`,
    )
  }

  /** Names of others that have the quotation as a part. Who is called 林晚母亲 after 林晚 changes with her. */
  async function namesAround(quote: string, projectId: string): Promise<string[]> {
    const { characters } = (await readMaterial(projectId)).workspace
    const others = characters.filter(({ name }) => name.trim() !== quote)
    const isCalledAfter = (name: string) =>
      others.length < characters.length &&
      name.startsWith(quote) &&
      isFormOfAddress(name.slice(quote.length).replace(/^[的之]/, ''))
    const names = others.flatMap(({ name, tags }) => [name.trim(), ...aliasesInTags(tags)])
    return [...new Set(names)].filter((name) => name !== quote && name.includes(quote) && !isCalledAfter(name))
  }

  /** Where the model doesn't say it, what is quoted from the open document is changed there, and all else in the chapter. */
  async function readTextFor(isQuotedIn: (html: unknown) => boolean, inDocument: string, projectId: string) {
    const isSaid = inDocument === 'true'
    if (openDocumentId && inDocument !== 'false') {
      const stored = await bodies.readDocument(projectId, openDocumentId)
      const waiting = waitingEdits.filter(({ documentId }) => documentId === openDocumentId)
      const texts = [proposed.get(openDocumentId)?.body ?? stored, ...waiting.map(({ newContent }) => newContent)]
      if (isSaid || texts.some(isQuotedIn)) return { documentId: openDocumentId, stored }
    }
    return { documentId: '', stored: await bodies.read(projectId, chapterId) }
  }

  /** A proposal that its reader may not accept would be paid for in vain, while a text in the reply can be inserted. */
  async function assertAcceptable(projectId: string): Promise<void> {
    await bodies.assertWritable(projectId).catch((cause) => {
      const advice = 'Do not call edit_chapter again. Put the new text into your reply: the user can insert it.'
      throw new Error(`${errorMessage(cause)}\n${advice}`, { cause })
    })
  }

  async function editChapter(args: UnknownRecord, projectId: string): Promise<string> {
    if (!chapterId) throw new Error(`No active ${unit} is selected, so edit_chapter cannot run.`)
    const edit = readEditRequest(args)
    await assertOpen(trimmedText(args.chapter_id), projectId)
    const { computeChapterEdit, getChapterPlainText } = await loadEngine()
    const quote = (edit.target ?? edit.search ?? '').trim()
    const longerNames = edit.isEverywhere && quote ? await namesAround(quote, projectId) : []
    const told = { chapterId, editType: edit.operation, preview: '' }
    function editedBody(body: string, documentId = ''): string {
      const text = getChapterPlainText(body, projectKind)
      const isSelectedIn = documentId === openDocumentId
      if (selected && isSelectedIn) selected = placeInText(selected, text)
      const place = isSelectedIn ? selected : undefined
      const content = withoutMarkdown(edit.content, text)
      const { newContent, preview } = computeChapterEdit(body, { ...edit, content, longerNames }, projectKind, place)
      const left = longerNames.filter((name) => text.includes(name))
      told.preview =
        left.length > 0
          ? `${preview}. Left as they are, since they are names of their own: ${left.join('、')}`
          : preview
      return newContent
    }

    if (!onEditProposed) {
      const versionId = await bodies.write(projectId, chapterId, (stored) => editedBody(stored))
      onEditApplied?.({ ...told, versionId })
      return `Edit applied: ${told.preview}. Snapshot version saved: ${versionId}`
    }
    const isQuotedIn = (html: unknown) =>
      !!quote && !!findFlexibleTextRange(getChapterPlainText(asText(html), projectKind), quote)
    const { documentId, stored } = await readTextFor(isQuotedIn, String(args.in_document), projectId)
    if (!documentId) await assertAcceptable(projectId)
    const { base, body } = proposed.get(documentId) ?? { base: stored, body: stored }
    const withEdits = (edits: UnknownRecord[]) =>
      edits.reduce((text, { oldContent, newContent }) => {
        return mergedBody({ base: asText(oldContent), own: asText(newContent) }, text)?.text ?? text
      }, body)
    // “再短一点” speaks of words that wait for the author, and are in no text yet.
    const waiting = isQuotedIn(body) ? [] : waitingEdits.filter((one) => one.documentId === documentId)
    const quoted = waiting.findLast(({ newContent }) => isQuotedIn(newContent))
    const isPart = (one: UnknownRecord) => !isQuotedIn(withEdits(waiting.filter((other) => other !== one)))
    const former = quoted ? [quoted] : isQuotedIn(withEdits(waiting)) ? waiting.filter(isPart) : []
    const newContent = editedBody(withEdits(former), documentId)
    proposed.set(documentId, { base, body: newContent })
    waitingEdits = waitingEdits.filter((one) => !former.includes(one))
    const ids = { documentId, proposalId: randomUUID(), formerIds: former.map(({ proposalId }) => asText(proposalId)) }
    onEditProposed({ ...told, ...ids, quote, oldContent: base, newContent })
    // A model that looks for the edit in the chapter would make it once more.
    const place = documentId && ` (in the document beside the ${unit}, which read_chapter does not show)`
    return `Edit applied: ${told.preview}${place}`
  }

  async function listChapters({ projectId, room }: AgentToolContext): Promise<string> {
    const { workspace } = await readMaterial(projectId, { bodies: true })
    const { chapters } = workspace
    if (chapters.length === 0) return `No ${unit}s exist in the current project.`
    const rows = chapters.map((chapter, index) => {
      const { id, title, status, content } = chapter
      const summary = plotOf(workspace, chapter, content)
      return `${index + 1}. [${id}] ${title} (${status}, ${getChapterCharacterCount(content)} chars)${summary && ` - ${summary}`}`
    })
    const place = chapters.findIndex(({ id }) => id === chapterId)
    return `Total ${unit}s: ${rows.length}\n${listWithin(rows, place < 0 ? rows.length : place, room)}`
  }

  return [
    defineTool({
      name: 'read_chapter',
      description: `Read a ${unit} in the current project. In short-drama projects this means a single episode script. If chapter_id is omitted, read the currently active ${unit}.`,
      properties: {
        chapter_id: { type: 'string', description: `Optional ${unit} ID. Omit to read the current ${unit}.` },
        include_content: { type: 'boolean', description: 'Whether to include full chapter content. Defaults to true.' },
        start: { type: 'integer', description: 'Optional. Where to read on in content that was truncated.' },
      },
      run: readChapter,
    }),
    defineTool({
      name: 'edit_chapter',
      description: `Edit the current ${unit} content. In short-drama projects this edits the active episode script. Supports replace, insert, and append.`,
      properties: openDocumentId ? { ...EDIT_PARAMETERS, ...IN_DOCUMENT } : EDIT_PARAMETERS,
      required: ['operation', 'content'],
      run: (args, { projectId }) => editChapter(args, projectId),
    }),
    createSearchTool(readMaterial, unit),
    defineTool({
      name: 'list_chapters',
      description: `List all ${unit}s in the current project. In short-drama projects this returns ${words.unit}列表.`,
      run: (_args, context) => listChapters(context),
    }),
  ]
}
