import { extractJsonList } from '@shared/ai/extract-json'
import { unusableAnswer } from '@shared/ai/fate'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  bullets,
  field,
  isShortDrama,
  JSON_ONLY,
  requirements,
  textOf,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { readRecords, readTags } from '@shared/ai/reply-values'
import { scalarTextList } from '@shared/values'
import { dramaSkillBlock } from '../prompt/references'

const MAX_THREADS = 6
const MAX_TAGS = 3

const NOVEL = { unit: '章节', work: '小说', sought: '伏笔、未解的悬念和潜在的剧情线索' }
const DRAMA = { unit: '分集', work: '微短剧剧本', sought: '未解的悬念、反转铺垫、付费承接点和后续分集可以接续的线索' }

const FORM = { entries: [{ title: '', description: '', tags: [] }] }

export const plotThreadDetectHandler: AiTaskHandler<'plot-thread-detect'> = {
  name: 'plot-thread-detect',
  outputType: 'json',
  defaultCapabilities: ['chapters', 'analysis'],
  buildPrompt(input) {
    const { context } = input
    const isDrama = isShortDrama(context)
    const { unit, work, sought } = isDrama ? DRAMA : NOVEL
    return askInForm(input, FORM, {
      system: `你是专业的${work}编辑，擅长识别${sought}。${JSON_ONLY}对象必须包含 entries 数组。`,
      user: blocks(
        `请分析下面这个${unit}的正文，找出其中明写或暗埋的${sought}。`,
        field(`${unit}标题`, context.chapterTitle),
        block('正文内容', textOf(context.chapterContent), ''),
        block('已有线索（请勿重复）', bullets(scalarTextList(context.existingThreads)), '（暂无）'),
        dramaSkillBlock(input),
        requirements(
          '只提取正文里确实存在、还没有了结的线索，不要编造设定；一条也没有时返回空的 entries。',
          '每条包含简洁的 title（不超过 20 字）、具体的 description（不超过 80 字）和 1 到 3 个相关的 tags。',
          `最多 ${MAX_THREADS} 条。`,
          '按重要程度从高到低排列。',
          isDrama && '优先提取能服务于后续反转、付费断点、关系爆发或集尾承接压力的线索。',
          isDrama && '普通的情绪描写不算承接点：每条都必须落到具体动作、信息差、关系反转或下一集的危机上。',
        ),
      ),
    })
  },
  normalize(reply) {
    const entries = extractJsonList(reply, 'entries')
    // An empty list says that nothing was found; a reply without one says nothing.
    if (!entries) throw unusableAnswer('没有线索列表')
    const threads = readRecords(entries, 'title', 'description')
      .filter(({ title, description }) => textOf(title) || textOf(description))
      .slice(0, MAX_THREADS)
    return {
      entries: threads.map(({ title, description, tags }) => ({
        title: textOf(title) || '未命名伏笔',
        description: textOf(description) || '暂无描述',
        tags: readTags(tags, MAX_TAGS),
      })),
    }
  },
  texts: textsUnder('description'),
  validate: () => true,
}
