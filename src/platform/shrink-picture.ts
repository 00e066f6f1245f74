import { runWithSpinner } from './overlay'

/**
 * The sizes to try until the file is small enough. A size of 700 means as many pixels as 700 × 700, because a limit for the longer side
 * would turn long screenshots into narrow strips. The largest size is enough to read a delivery note.
 */
const sizesToTry = [2200, 1400, 1040, 700, 420]

/**
 * Draws the image with at most `size`² pixels in total, and keeps its proportions. With a size of 1000, for example, 4000 × 1000 pixels
 * become 2000 × 500. Returns null if the browser can't draw it.
 */
async function drawScaled(image: HTMLImageElement, size: number): Promise<Blob | null> {
  const canvas = document.createElement('canvas')
  const originalSize = Math.sqrt(image.naturalWidth * image.naturalHeight)
  const scale = Math.min(1, size / originalSize)
  canvas.width = Math.round(image.naturalWidth * scale)
  canvas.height = Math.round(image.naturalHeight * scale)
  const context = canvas.getContext('2d')
  if (!context) return null

  // JPEG has no transparency: transparent areas would turn black
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return new Promise(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.85))
}

/** Shrinks a picture until its file is small enough. Returns the original file if it isn't a picture or stays too large. */
export async function shrinkPicture(picture: File, maxBytes: number): Promise<File> {
  if (picture.size <= maxBytes) return picture
  return runWithSpinner('加载中', () => shrinkUntilFits(picture, maxBytes))
}

/** Returns the largest version of the picture whose file has at most `maxBytes`, or the original file if there is none. */
async function shrinkUntilFits(picture: File, maxBytes: number): Promise<File> {
  const address = URL.createObjectURL(picture)
  try {
    const image = new Image()
    image.src = address
    await image.decode()

    for (const size of sizesToTry) {
      const scaled = await drawScaled(image, size)
      if (!scaled || scaled.size > maxBytes) continue
      const name = picture.name.replace(/\.\w+$/, '.jpg')
      return new File([scaled], name, { type: scaled.type })
    }
  } catch {
    // the file isn't a picture
  } finally {
    URL.revokeObjectURL(address)
  }
  return picture
}
