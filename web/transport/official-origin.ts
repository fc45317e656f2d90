/** Put into the page by the build. Without one the page is never on the official site. */
export function officialWebOrigin(): string {
  return document.querySelector<HTMLMetaElement>('meta[name="official-web-origin"]')?.content ?? ''
}

export function isOfficialWeb(place: Pick<Location, 'origin'> = location): boolean {
  return place.origin === officialWebOrigin()
}
