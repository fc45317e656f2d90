// Carries what the author has changed in one text of his plan into the others, sentence by sentence.
import { extractJsonList, extractJsonObject } from '@shared/ai/extract-json'
import { unusableAnswer } from '@shared/ai/fate'
import type { AiTaskHandler } from '@shared/ai/handler'
import { askInForm, block, blocks, JSON_ONLY, requirements, textOf } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { readRecords } from '@shared/ai/reply-values'
import { asRecord, recordList } from '@shared/values'
import { formerNameNotes } from '../prompt/cast'

const FORM = { changes: [{ old: '', now: '' }] }

export const planUpdateHandler: AiTaskHandler<'plan-update'> = {
  name: 'plan-update',
  outputType: 'json',
  defaultCapabilities: ['outline'],
  buildPrompt(input) {
    const { rewritten, planTexts, characters } = input.context
    const { title, before, now } = asRecord(rewritten)
    const texts = recordList(planTexts).map(({ title, text }) => block(textOf(title), textOf(text)))
    return askInForm(input, FORM, {
      system: `你是这部作品的设定管理员：只做记录，不做创作。${JSON_ONLY}`,
      user: blocks(
        `作者改写了${textOf(title)}。请把其他资料里因此不再成立的句子改过来。`,
        block('改写前', textOf(before)),
        block('改写后', textOf(now)),
        formerNameNotes(blocks(textOf(now), ...texts), characters),
        ...texts,
        requirements(
          '只改与作者这次改动矛盾的句子，改写后的文本里漏改的、还用着曾用名的也算；其余一律不动。',
          'old 从资料里逐字照抄要换掉的整句（定位和标签照抄整行），now 写换上去的句子，其余事实和格式照旧。',
          '同一句话在几处出现，只列一次；写法不同的各列一条。没有要改的，changes 返回 []。',
        ),
      ),
    })
  },
  normalize(reply) {
    const changes = extractJsonList(reply, 'changes') ?? extractJsonObject(reply).changes
    if (!changes) throw unusableAnswer('没有修改列表')
    const read = readRecords(changes, 'old', 'now').map(({ old, now }) => ({ old: textOf(old), now: textOf(now) }))
    return { changes: read.filter(({ old, now }) => old && now) }
  },
  texts: textsUnder('now'),
  validate: () => true,
}
