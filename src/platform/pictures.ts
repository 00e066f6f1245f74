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

/** The phone's pictures. A browser has a file window in place of the album, and its folder of downloads. */
export const pictures = {
  /** Lets the user take or choose a picture; nothing when he cancels. */
  choose(): Promise<File | undefined> {
    return new Promise(resolve => {
      const input = document.createElement('input')
      input.type = 'file'
      input.accept = 'image/*'
      input.onchange = () => resolve(input.files?.[0])
      input.oncancel = () => resolve(undefined)
      input.click()
    })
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
