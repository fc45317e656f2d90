import type { AiTaskHandler } from '@shared/ai/handler'
import {
  blocks,
  isOverseasMode,
  lines,
  optionalBlock,
  optionalField,
  requirements,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import { ASK_FOR_MARKED_TEXT } from '@shared/ai/text-marks'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { finiteNumber } from '@shared/values'
import { retrievedKnowledgeBlock } from '../prompt/references'
import { formatTextBehind } from '../prompt/story'
import { EPISODE_REPLY } from '../text-reply'
import { projectLines, recordedBlocks, settingBlocks, storyBlocks } from './chapter-blocks'
import { compileShortDramaWritingSpec } from './episode-spec'

const ROLE =
  '你是一位竖屏微短剧的主笔编剧，现在要把一集集纲写成可以直接开拍的剧本。观众随时会划走：每一行要么推动事件，要么改变人物之间的强弱。你写的剧本会原样成为这一集的正文。'

const EXAMPLE = lines(
  '【格式示意：只看格式，不要使用其中的人物和情节】',
  '第1集：集标题',
  '1-1 夜 内 面馆后厨',
  '人物：甲、乙',
  '△ 乙把一张欠条拍在案板上，伸手去够墙上的钥匙。',
  '甲（按住钥匙）：字是谁签的，你找谁去。',
  '乙（凑近，压低声）：你再看看落款。',
  '甲（盯着落款）OS：这是我的字。',
)

export const episodeDraftHandler: AiTaskHandler<'short-drama-episode-draft'> = {
  ...EPISODE_REPLY,
  name: 'short-drama-episode-draft',
  defaultCapabilities: ['chapters', 'outline', 'characters', 'relations', 'project-skills'],
  // Beat-pool material stays out of a script. The runner adds the skills.
  buildPrompt(input) {
    const { context } = input
    const spec = compileShortDramaWritingSpec(context)
    const episode = extractNumberedUnit(textOf(context.chapterTitle), '集') ?? finiteNumber(context.chapterIndex) ?? 1
    return withPreamble(input, {
      system: blocks(ROLE, spec.outputContract, EXAMPLE),
      user: blocks(
        '请根据以下资料，写出指定这一集的完整剧本。',
        projectLines(context, '分集组'),
        settingBlocks(context),
        storyBlocks(context, '分集'),
        recordedBlocks(context, '分集'),
        retrievedKnowledgeBlock(input),
        optionalBlock(
          '本集现有正文（将被整集替换；与集纲冲突之处不要沿用，也不要接着它续写）',
          textOf(context.chapterContent),
        ),
        formatTextBehind(context.textBehind, '集'),
        spec.storyContract,
        spec.voiceContract,
        spec.styleKnobs,
        lines('【本集写作目标】', textOf(context.userPrompt) || '把当前分集集纲写成完整的一集。'),
        optionalField(
          '项目风格（只作普通参考，不改变剧本格式）',
          context.writingStylePrompt || context.writingStyleLabel,
        ),
        requirements(
          `第一行写“第${episode}集：”和本集的标题，场号从 ${episode}-1 起连续编号；每个场景头下面紧跟“人物：”一行。`,
          '开场三行之内进入冲突，或接住上一集留下的压力；不寒暄，不重讲前情。',
          '每场戏都有人想得到一样东西、有人挡着；这场戏结束时，信息、关系或筹码至少有一样变了。',
          '集纲里的动作节拍和锁定台词逐一落实；主角要亲自做出选择，反转要有看得见的动作或证据。',
          '台词是交锋，不是说明：短句，有来有回，连续三四句之后用动作或反应换气。',
          '最后一个动作或最后一句台词停在集纲规定的结尾状态上，让压力自己成为钩子，不加任何标签或预告。',
          isOverseasMode(context.dramaMode) &&
            '海外模式：冲突来得更早，欲望和身份说得更直白，称谓、职业和生活细节符合故事所在地。',
        ),
        `现在写这一集的剧本：${ASK_FOR_MARKED_TEXT}`,
      ),
    })
  },
}
