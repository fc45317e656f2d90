/*
 * Holds the panel's fixed wording: label, icon and hint for the card kinds, and labels for the
 * audit reasons.
 */
import { Box, Image, MapPin, UserRound } from '@lucide/vue'
import type { Component } from 'vue'
import type { CardKind } from './cards'

export const CARD_KINDS: readonly { kind: CardKind; label: string; icon: Component; hint: string }[] = [
  { kind: 'character', label: '角色', icon: UserRound, hint: '正文里出现的角色会自动列在这里。' },
  { kind: 'scene', label: '场景', icon: MapPin, hint: '场次标题里的地点会自动列在这里。' },
  { kind: 'prop', label: '道具', icon: Box, hint: '正文里提到的道具会自动列在这里。' },
  { kind: 'temporary', label: '临时素材', icon: Image, hint: '只给这一集用的参考图。' },
]

/**
 * AuditReason is derived from these keys, so adding one here widens the type.
 */
export const REASON_LABELS = { 'not-found': '未建档', ambiguous: '重名', 'missing-image': '缺图', change: '变化' }
export type AuditReason = keyof typeof REASON_LABELS
