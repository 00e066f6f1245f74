import { runWithTimeout } from './timeout'

/** Downloads a picture. Rejects if there is no picture at the address. */
export async function fetchPicture(address: string): Promise<Blob> {
  return runWithTimeout(async signal => {
    const reply = await fetch(address, { signal })
    const picture = await reply.blob()
    if (!reply.ok || !picture.type.startsWith('image/')) throw new Error(`no picture at ${address}`)
    return picture
  })
}

/** The file input whose dialog is open. */
let fileInput: HTMLInputElement

/** Opens the browser's file dialog. If `capture` is set, even to an empty string, phones only offer the camera. */
const openFileDialog = (options: { multiple?: boolean; capture?: string } = {}): Promise<File[]> =>
  new Promise(resolve => {
    // not a local variable: without a lasting reference, WebKit would delete the input, and the photo with it
    fileInput = document.createElement('input')
    Object.assign(fileInput, { type: 'file', accept: 'image/*', ...options })
    fileInput.onchange = () => resolve([...(fileInput.files ?? [])])
    fileInput.oncancel = () => resolve([])
    fileInput.click()
  })

/** The phone's camera and photo album. This implementation for browsers uses a file dialog, and saves pictures to the downloads folder. */
export const pictures = {
  /** Lets the user take or choose a picture. Returns undefined if they cancel. */
  async takeOrChoosePicture(): Promise<File | undefined> {
    return (await openFileDialog())[0]
  },
  /** Lets the user choose pictures from the album. May return more than the limit, because not every device enforces it. */
  async choosePictures(_limit: number): Promise<File[]> {
    return openFileDialog({ multiple: true })
  },
  async takePhoto(): Promise<File | undefined> {
    return (await openFileDialog({ capture: 'environment' }))[0]
  },

  /** Saves the picture at an address: as a download in browsers, in the phone's album in the installed app. Rejects if there is none. */
  async savePicture(address: string, name: string): Promise<void> {
    const picture = await fetchPicture(address)
    const link = document.createElement('a')
    link.href = URL.createObjectURL(picture)
    link.download = name
    link.click()
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  },
}

export const choosePicture = () => pictures.takeOrChoosePicture()
