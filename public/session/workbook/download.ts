// Hands a file to the person as a download.
import { element, html } from '../../theme/index.ts'

export function download(name: string, content: Blob): void {
  const address = URL.createObjectURL(content)
  const link = element(html`<a href="${address}" download="${name}"></a>`)
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}
