type PluginOperation = (options: never) => unknown

/**
 * Simulates the native side of Capacitor plugins. `plugins` contains a function for each operation of each plugin. Tests must call
 * `simulatePhone` before they load a plugin. In the returned object, `calls` lists the operations that were called, except those that add
 * or remove listeners.
 */
export function simulatePhone(plugins: Record<string, Record<string, PluginOperation>>) {
  const calls: [operation: string, options: unknown][] = []
  const listeners = new Map<string, (data: unknown) => void>()
  const operations = (plugin: string) => Object.keys(plugins[plugin]!).map(name => ({ name, rtype: 'promise' }))
  const events = ['addListener', 'removeListener'].map(name => ({ name, rtype: 'callback' }))
  Object.assign(globalThis, {
    androidBridge: {},
    Capacitor: {
      PluginHeaders: Object.keys(plugins).map(name => ({ name, methods: [...operations(name), ...events] })),
      async nativePromise(plugin: string, operation: string, options: never) {
        calls.push([`${plugin}.${operation}`, options])
        return plugins[plugin]![operation]!(options)
      },
      nativeCallback(
        plugin: string,
        operation: string,
        { eventName }: { eventName: string },
        heard: (data: unknown) => void,
      ) {
        if (operation === 'addListener') listeners.set(`${plugin}.${eventName}`, heard)
        return eventName
      },
    },
  })
  return { calls, sendEvent: (event: string, data?: unknown) => listeners.get(event)?.(data) }
}
