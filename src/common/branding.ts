import { shallowReactive } from 'vue'

/** Whose app this is, as the screens show it. */
export interface OemData {
  /** The vendor's name and service telephone. */
  name?: string
  phone?: string
  /** The product's name, also in Latin letters. */
  ppName?: string
  ppNameEn?: string
  loginLogo?: string
  logo?: string
}

/** The branding in force: empty until the server, or the build's own settings in its place, has given it. */
export const oem = shallowReactive<OemData>({})

export function updateOem(data: OemData): void {
  for (const field of Object.keys(oem)) delete oem[field as keyof OemData]
  Object.assign(oem, data)
}
