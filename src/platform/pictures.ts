import { runWithTimeout } from './in-time'

/** Downloads a picture. Rejects if the address has none. */
export async function fetchPicture(address: string): Promise<Blob> {
  return runWithTimeout(async signal => {
    const reply = await fetch(address, { signal })
    const picture = await reply.blob()
    if (!reply.ok || !picture.type.startsWith('image/')) throw new Error(`no picture at ${address}`)
    return picture
  })
}

/** Stored here while the user chooses: WebKit would delete an input that nothing refers to, and the photo with it. */
let input: HTMLInputElement

/** Opens the browser's file dialog. If `capture` is set, even to an empty text, phones only offer the camera. */
const openFileDialog = (how: { multiple?: boolean; capture?: string } = {}): Promise<File[]> =>
  new Promise(resolve => {
    input = document.createElement('input')
    Object.assign(input, { type: 'file', accept: 'image/*', ...how })
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })

/** The phone's camera and album. This is the browser's version, with a file dialog and the downloads folder instead of the album. */
export const pictures = {
  /** Lets the user take or choose a picture. Returns undefined if they cancel. */
  async choose(): Promise<File | undefined> {
    return (await openFileDialog())[0]
  },
  /** Lets the user choose pictures from the album. There may be more than `most`, because not every device enforces the limit. */
  async chooseSeveral(_most: number): Promise<File[]> {
    return openFileDialog({ multiple: true })
  },
  async take(): Promise<File | undefined> {
    return (await openFileDialog({ capture: 'environment' }))[0]
  },

  /** Downloads a picture and saves it to the album. Rejects if the address has none. */
  async save(address: string, name: string): Promise<void> {
    const picture = await fetchPicture(address)
    const link = document.createElement('a')
    link.href = URL.createObjectURL(picture)
    link.download = name
    link.click()
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  },
}

export const choosePicture = () => pictures.choose()
