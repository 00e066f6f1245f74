import type { Component } from 'vue'
import type { Route } from '@/platform/navigation'

const built = import.meta.glob<{ default: Component }>(['../pages/**/*.vue'])

export function findRoute(path: string): Route | undefined {
  const load = built[`..${path}.vue`]
  return load && { title: '', load: async () => (await load()).default }
}
