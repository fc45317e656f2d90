// Small storyboard skills for `cloud.skills.publish`: the forms that no served skill has, and older versions.
import type { SkillPublication } from '@local-cloud/skills/shelf'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'

const skillFile = (name: string, version: string, body: string) =>
  `---\nname: ${name}\nversion: ${version}\nmanifest:\n  tasks: [short-drama-script-split]\n  enabled: true\n---\n${body}\n`

/** Its two lists come one by one. */
export const TWO_LIST_SKILL: SkillPublication = {
  skillId: 'storyboard-shots',
  files: { 'SKILL.md': skillFile('双列表分镜', '1.0.0', '先写分镜图生成列表，再写视频提示词基础列表。') },
}

/** Its control sheet comes before the scenes. */
export const TWO_STAGE_SKILL: SkillPublication = {
  skillId: 'tarvik-director',
  files: { 'SKILL.md': skillFile('两阶段导演', '1.0.0', '先写阶段A，再写阶段B。') },
}

/** The automatic storyboard of another version. `reference` is the one file that its routing names. */
export function aStoryboardSkill(version: string, reference = 'references/rules.md'): SkillPublication {
  const routing = {
    version: 4,
    common: [reference],
    source: { novel: [], 'screenplay-verbatim': [], 'screenplay-adapted': [] },
    performance: { native: [], 'q-expression': [], 'abstract-performance': [] },
    optional: { wuxi: [], 'content-review': [] },
    genres: {},
    modules: {},
  }
  return {
    skillId: AUTO_STORYBOARD_SKILL_ID,
    files: {
      'SKILL.md': skillFile('自动分镜', version, '逐段写镜头。'),
      'storyboard-routing.json': JSON.stringify(routing),
      'references/rules.md': '一镜一个动作。',
    },
  }
}
