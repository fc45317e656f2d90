// What the request for a character's look is told. Every panel that asks for one has the same.
import type { AppStore } from '@renderer/store'
import { projectBasics } from '@shared/ai/project-basics'
import { type CharacterSubject, traitsSubjectOf } from '@shared/characters/image-prompt'
import { statedSex } from '@shared/characters/stated-traits'
import { characterTagLabels } from '@shared/characters/tags'
import type { CharacterRecord } from '@shared/characters/types'
import { datedWorldview } from '@shared/visual-style/dated-worldview'
import { buildCharacterProjectEraContext } from '@shared/visual-style/era-guards'
import { buildCharacterVisualStyleContext } from '@shared/visual-style/style-prompts'

export type AppearanceSource = CharacterSubject &
  Pick<CharacterRecord, 'firstSeenTitle' | 'ageProfile' | 'sourceEvidence' | 'identityAnchors' | 'continuityCostume'>

/** People are drawn in a style of their own. Where its medium is another, the project's rules would contradict it. */
function visualStyleContextOf(store: AppStore, projectId: string): string {
  const profile = store.getProjectWorkspace(projectId).visualStyleProfile
  const isFollowed = profile?.renderMode === store.characterCanvasStyleOf(projectId)?.renderMode
  const isOverseas = store.projects.some(({ id, dramaMode }) => id === projectId && dramaMode === 'overseas')
  return profile && isFollowed ? buildCharacterVisualStyleContext(profile, isOverseas) : ''
}

export function appearanceContext(
  store: AppStore,
  projectId: string,
  source: AppearanceSource,
  userAppearanceRequirement?: string,
) {
  const workspace = store.getProjectWorkspace(projectId)
  return {
    ...projectBasics(store.projects.find(({ id }) => id === projectId)),
    knowledgeDocuments: store.getProjectConstraints(projectId),
    passagesAbout: { names: [source.name], firstOnly: true },
    projectEraContext: buildCharacterProjectEraContext({ worldviewEntries: datedWorldview(workspace) }),
    characterName: source.name,
    characterFirstSeenTitle: source.firstSeenTitle,
    assetKind: source.assetKind,
    characterSex: statedSex(traitsSubjectOf(source)),
    characterRole: source.role,
    characterDescription: source.description,
    characterAgeDescription: source.ageProfile.ageDescription,
    characterAgeBasis: source.ageProfile.basis,
    characterAgeLifeStage: source.ageProfile.lifeStage,
    characterSourceEvidence: source.sourceEvidence,
    characterTags: characterTagLabels(source.tags),
    characterIdentityAnchors: source.identityAnchors,
    characterContinuityCostume: source.continuityCostume,
    currentAppearanceDescription: source.appearanceDescription,
    characterUnifiedPrefix: workspace.characterUnifiedPrefix.trim(),
    characterVisualStyleContext: visualStyleContextOf(store, projectId),
    userAppearanceRequirement,
  }
}
