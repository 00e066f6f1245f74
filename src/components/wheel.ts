import './wheel.css'

/** The Tab key leads to days that are out of sight. A column that scrolls there shows another one in its middle than the chosen one. */
export const stay = ({ target }: Event): void => (target as Element).scrollTo(0, 0)
