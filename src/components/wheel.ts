import './wheel.css'

/**
 * Undoes the browser's scrolling of a picker column. The Tab key focuses options outside the visible part, and the browser scrolls
 * to them. The option in the middle would then no longer be the chosen one.
 */
export const resetScroll = ({ target }: Event): void => (target as Element).scrollTo(0, 0)
