// As much of XML as the parts of an EPUB or a DOCX need. Names are matched under any prefix.

import { COMMENTS, elements, wholeSpans, withoutSpans } from '@shared/text/spans'
import { decodeXmlReferences } from './html-text'

/** The opening tags that have attributes. */
export function tagsOf(xml: string, name: string): string[] {
  return withoutSpans(xml, COMMENTS).match(new RegExp(`<(?:\\w+:)?${name}\\s[^<>]*>`, 'gi')) ?? []
}

/** Whole elements with content. None may hold another of its name. */
export function elementsOf(xml: string, name: string): string[] {
  return wholeSpans(xml, elements(name))
}

/** The first value of that name in `xml`; empty without one. */
export function attributeOf(xml: string, name: string): string {
  return decodeXmlReferences(new RegExp(`\\s(?:\\w+:)?${name}\\s*=\\s*(["'])(.*?)\\1`, 'is').exec(xml)?.[2] ?? '')
}

/** A document's settings stand in tags such as `<w:start w:val="3"/>`. */
export function settingOf(xml: string, name: string): string {
  return attributeOf(tagsOf(xml, name)[0] ?? '', 'val')
}
