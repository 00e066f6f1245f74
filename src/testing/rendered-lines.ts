import { type Component, createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { LinePopup } from '@/documents/goods/line-popup'
import { currentScreen, screenKey } from '@/platform/navigation'

/** Replaces what `&lt;` and similar codes stand for. */
const decodeEntities = (text: string) =>
  text
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&quot;/g, '"')
    .replace(/&#39;/g, "'")
    .replace(/&amp;/g, '&')

/** Returns the text between the tags. */
const removeTags = (html: string) => html.replace(/<[^>]*>/g, ' ').trim()

/** Returns a button as "[text]", or as "(text)" if it is disabled. A chosen option gets a tick: "[text ✓]". */
function describeButton(attributes: string, content: string): string {
  const label = /aria-label="([^"]*)"/.exec(attributes)?.[1] ?? ''
  const isDisabled = / disabled|aria-disabled="true"/.test(attributes)
  const isChosen = /aria-(checked|pressed|current)="true"/.test(attributes)
  const text = (removeTags(content) || label) + (isChosen ? ' ✓' : '')
  return isDisabled ? ` (${text}) ` : ` [${text}] `
}

/**
 * Returns what the user sees, line by line. A test that compares all of it notices each value that is wrong or missing. Buttons are in
 * brackets, or in parentheses if they are disabled. Fields are in braces.
 */
export function describeHtml(html: string): string[] {
  const text = html
    .replace(/<!--.*?-->|<svg.*?<\/svg>/gs, '')
    .replace(/<textarea[^>]*>(.*?)<\/textarea>/gs, ' {$1} ')
    .replace(/<input([^>]*)>/g, (_, attributes) => ` {${/ value="([^"]*)"/.exec(attributes)?.[1] ?? ''}} `)
    .replace(/<button([^>]*)>(.*?)<\/button>/gs, (_, attributes, content) => describeButton(attributes, content))
    .replace(/<\/(div|p|li|h\d|header|footer|section|article)>/g, '\n')
  const lines = decodeEntities(removeTags(text)).split('\n')
  return lines.map(line => line.replace(/\s+/g, ' ').trim()).filter(Boolean)
}

/**
 * Renders a component once, and describes it as `describeHtml` does. Unlike `show`, this needs no browser environment, and the user can't tap
 * anything.
 */
export async function renderLines(component: Component, props: object): Promise<string[]> {
  const app = createSSRApp(component, { ...props })
  const screen = currentScreen()
  if (screen) app.provide(screenKey, screen)
  return describeHtml(await renderToString(app))
}

/** Returns the texts and numbers that a line popup shows, such as "零售价 12.00". */
export function describePopup(popup: LinePopup): string[] {
  const texts = popup.getLineTexts().map(({ label, text }) => `${label} ${text}`)
  const numbers = popup.visibleFields.map(({ label, key, format }) => `${label} ${format(popup.goodMsg[key])}`)
  return [...texts, ...numbers]
}
