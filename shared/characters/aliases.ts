export const ALIAS_TAG_PREFIX = '别名：'

const ALIAS_TAG = /^[别別]名[:：](.+)/

/** A character's other names stand in its tags. */
export const aliasesInTags = (tags: readonly { label: string }[] = []): string[] =>
  tags.flatMap(({ label }) => ALIAS_TAG.exec(label)?.[1]?.trim() || [])
