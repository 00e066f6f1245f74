import './wheel.css'

/**
 * Undoes the browser's scrolling of a picker column. The Tab key can focus options outside the visible part, and the browser then scrolls
 * to them. The option in the middle would no longer be the chosen one.
 */
export const resetColumnScroll = ({ target }: Event): void => (target as Element).scrollTo(0, 0)
