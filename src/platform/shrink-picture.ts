import { runWithMask } from './overlay'

/**
 * The sizes to try until the file is small enough: each is the side of a square with as many pixels as the result. Limiting the longer
 * side instead would turn a long screenshot into a narrow strip. In the largest size, a delivery note can still be read.
 */
const sizesToTry = [2200, 1400, 1040, 700, 420]

const drawScaled = (image: HTMLImageElement, side: number): Promise<Blob | null> => {
  const canvas = document.createElement('canvas')
  const scale = Math.min(1, side / Math.sqrt(image.naturalWidth * image.naturalHeight))
  canvas.width = Math.round(image.naturalWidth * scale)
  canvas.height = Math.round(image.naturalHeight * scale)
  const pen = canvas.getContext('2d')
  if (!pen) return Promise.resolve(null)
  // JPEG has no transparency: such areas would turn black
  pen.fillStyle = 'white'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.drawImage(image, 0, 0, canvas.width, canvas.height)
  return new Promise(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.85))
}

/** Shrinks a picture until its file is small enough. Returns the original if it isn't a picture or stays too large. */
export async function shrinkPicture(picture: File, maxBytes: number): Promise<File> {
  return picture.size <= maxBytes ? picture : runWithMask('加载中', () => shrinkUntilFits(picture, maxBytes))
}

async function shrinkUntilFits(picture: File, maxBytes: number): Promise<File> {
  const address = URL.createObjectURL(picture)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    for (const side of sizesToTry) {
      const smaller = await drawScaled(image, side)
      if (smaller && smaller.size <= maxBytes) {
        return new File([smaller], picture.name.replace(/\.\w+$/, '.jpg'), { type: smaller.type })
      }
    }
  } catch {
    // the file isn't a picture
  } finally {
    URL.revokeObjectURL(address)
  }
  return picture
}
