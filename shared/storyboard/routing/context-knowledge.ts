// Shows in the call log which options a storyboard skill was loaded for, and which of its files went into the prompt.
import type { AiRunKnowledge } from '@shared/knowledge/types'
import type { StoryboardOptions } from '../types'

export const STORYBOARD_CONTEXT_VERSION = 1
export type StoryboardContextProfile = 'review' | 'focused-plan' | 'focused-batch'

export interface StoryboardContextFile {
  path: string
  chars: number
  /** Both only of a file that was laid in without some of its sections. */
  sourceChars?: number
  /**
   * Absent and empty mean the same to the log: the file counts as complete.
   */
  omittedSections?: string[]
}

export interface StoryboardContextDiagnostic {
  skillId: string
  skillVersion: string
  version: number
  options: StoryboardOptions
  files: StoryboardContextFile[]
  loadedChars: number
  profile?: StoryboardContextProfile
  omittedFiles?: string[]
}

/**
 * Condenses the options into one entry. Of `creative` four facts remain, with the characters cut
 * down to their number, so their details stay out of the log.
 */
function choicesEntry(diagnostic: StoryboardContextDiagnostic): AiRunKnowledge {
  const { skillId, skillVersion, version, files, loadedChars, profile, omittedFiles } = diagnostic
  const { creative, ...options } = diagnostic.options
  // `files` is a count here, as each file gets its own entry. Without a profile, omittedFiles is
  // left out as well, even if it is set.
  const summary = {
    ...options,
    ...(creative && {
      creative: {
        version: creative.version,
        genre: creative.genre,
        modules: creative.modules,
        characterCount: creative.characters.length,
      },
    }),
    files: files.length,
    loadedChars,
    ...(profile && { profile, omittedFiles }),
  }
  return {
    documentId: `storyboard-context:${skillId}:${skillVersion}`,
    title: `${skillId} / 本次分镜选项`,
    sourceType: 'workflow-document',
    sourceLabel: `storyboard-context-v${version} · ${skillVersion}`,
    keywords: [skillId, 'storyboard-context', `v${version}`],
    snippet: JSON.stringify(summary),
  }
}

/**
 * Keeps the order of the diagnostics, each with its choices first and its files after them.
 */
export function storyboardContextKnowledge(diagnostics: readonly StoryboardContextDiagnostic[]): AiRunKnowledge[] {
  return diagnostics.flatMap((diagnostic) => {
    const { skillId, skillVersion, files } = diagnostic
    // JSON.stringify drops undefined fields, so a whole file of 900 characters reads
    // {"chars":900,"complete":true}.
    const fileEntries = files.map(
      ({ path, chars, sourceChars, omittedSections }): AiRunKnowledge => ({
        documentId: `skill-reference:${skillId}:${path}`,
        title: `${skillId} / ${path}`,
        sourceType: 'workflow-document',
        sourceLabel: `skill-reference · ${skillId} · ${skillVersion}`,
        keywords: [skillId, path, 'selected-reference'],
        snippet: JSON.stringify({ chars, complete: !omittedSections?.length, sourceChars, omittedSections }),
      }),
    )
    return [choicesEntry(diagnostic), ...fileEntries]
  })
}
