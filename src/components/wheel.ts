import type { PickerOption } from 'vant/es/picker'
import './wheel.css'

const units: Record<string, string> = { year: '年', month: '月', day: '日', hour: '时', minute: '分', second: '秒' }

/**
 * The height of an option in pixels. A height in rem would also grow with the text size that the user has set for an Android phone. In
 * landscape, the chosen date would then be hidden.
 */
export const OPTION_HEIGHT = 46

/** Adds the unit to an option of a date or time picker: "08" becomes "08时". */
export const formatOptionWithUnit = (columnType: string, option: PickerOption): PickerOption => ({
  ...option,
  text: `${option.text}${units[columnType]}`,
})

/**
 * Undoes the browser's scrolling of a picker column. The browser scrolls when the Tab key focuses an option outside the visible part.
 * Without this function, the option in the middle would then no longer be the chosen one.
 */
export const resetColumnScroll = ({ target }: Event): void => (target as Element).scrollTo(0, 0)
