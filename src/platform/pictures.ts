import { inTime } from './in-time'

/** The picture at an address. Rejects when it isn't there or is no picture. */
export async function fetchPicture(address: string): Promise<Blob> {
  return inTime(async signal => {
    const reply = await fetch(address, { signal })
    const picture = await reply.blob()
    if (!reply.ok || !picture.type.startsWith('image/')) throw new Error(`no picture at ${address}`)
    return picture
  })
}

/** Held here while the user chooses: WebKit forgets a field that nothing holds, with the photo that he takes. */
let input: HTMLInputElement

/** With `capture`, even an empty one, a phone's browser offers the camera alone. */
const pick = (how: { multiple?: boolean; capture?: string } = {}): Promise<File[]> =>
  new Promise(resolve => {
    input = document.createElement('input')
    Object.assign(input, { type: 'file', accept: 'image/*', ...how })
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })

/** The phone's pictures. A browser has a file window in place of the album, and its folder of downloads. */
export const pictures = {
  /** Lets the user take or choose a picture; nothing when he cancels. */
  async choose(): Promise<File | undefined> {
    return (await pick())[0]
  },
  /** Lets the user choose some pictures of the album: more than `most` where nothing holds him to that. */
  async chooseSeveral(_most: number): Promise<File[]> {
    return pick({ multiple: true })
  },
  async take(): Promise<File | undefined> {
    return (await pick({ capture: 'environment' }))[0]
  },

  /** Fetches the picture at an address and puts it into the album. Rejects when it isn't there or is no picture. */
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
