import { shallowReactive } from 'vue'

/** The branding: whose app this is, as the screens show it. */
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

/** What the whole app shares. The branding is empty until the server or the build's settings have given it. */
export const store = shallowReactive({ oemData: {} as OemData })

export function updateOem(oemData: OemData): void {
  store.oemData = oemData
}
