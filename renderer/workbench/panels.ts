import { FileText, Gauge, ListTree, PenLine } from '@lucide/vue'
import type { AppStore } from '@renderer/store'
import type { ActivePanel } from '@renderer/store/places'
import type { UnitWords } from '@shared/projects/unit-words'
import type { Component } from 'vue'
import OutlinePanel from './outline/OutlinePanel.vue'
import OverviewPanel from './overview/OverviewPanel.vue'
import WorkflowDocumentsPanel from './workflow/WorkflowDocumentsPanel.vue'

export interface SidebarEntry {
  id: ActivePanel
  label: string
  description: string
  icon: Component
}

const PANELS: Partial<Record<ActivePanel, Component>> = {
  overview: OverviewPanel,
  outline: OutlinePanel,
  workflow: WorkflowDocumentsPanel,
}

export function sidebarEntries({ unit, volume, outline }: UnitWords): SidebarEntry[] {
  return [
    { id: 'overview', label: '作品概览', description: '状态、规模与重点内容', icon: Gauge },
    { id: 'chapters', label: `${unit}正文`, description: '进入写作', icon: PenLine },
    { id: 'outline', label: outline, description: `${volume}与剧情节点`, icon: ListTree },
    { id: 'workflow', label: '开书资料', description: '流程文件与续建', icon: FileText },
  ]
}

export function panelOf(id: ActivePanel): Component {
  return PANELS[id] ?? OverviewPanel
}

export function canOpenPanel(id: ActivePanel): boolean {
  return id === 'chapters' || id in PANELS
}

export function openPanel(store: AppStore, id: ActivePanel): void {
  if (id === 'chapters') store.openChapterStudio()
  else store.setPanel(id)
}
