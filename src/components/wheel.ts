import './wheel.css'

/**
 * Undoes the browser's scrolling of a picker column. The browser scrolls when the Tab key focuses an option outside the visible part.
 * Without this function, the option in the middle would then no longer be the chosen one.
 */
export const resetColumnScroll = ({ target }: Event): void => (target as Element).scrollTo(0, 0)
