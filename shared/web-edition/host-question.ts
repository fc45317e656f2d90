/** What a host would ask in a dialog. A page in a browser asks it instead, and sends its request again. */
export interface HostQuestion {
  title: string
  text: string
  /** The button that goes on. */
  goOn: string
}
