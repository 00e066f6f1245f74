import { shallowReactive } from 'vue'

/** The branding: names, logos and phone number of the vendor and the product. */
export interface OemData {
  /** The vendor's name and service phone number. */
  name?: string
  phone?: string
  /** The product's name, in Chinese and in English. */
  ppName?: string
  ppNameEn?: string
  loginLogo?: string
  logo?: string
}

/** State that the whole app shares. The branding is empty until `loadBranding` has loaded it from the server or the settings. */
export const store = shallowReactive({ oemData: {} as OemData })

export function updateOem(oemData: OemData): void {
  store.oemData = oemData
}
