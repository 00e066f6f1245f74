import { expect, test, vi } from 'vitest'
import { getPresetDateRange } from './time-preset'

test('the date range of each preset', () => {
  // in the morning, it is still yesterday in Greenwich
  vi.stubEnv('TZ', 'Asia/Shanghai')
  vi.useFakeTimers({ now: new Date(2026, 4, 31, 7) })
  const ranges = [0, 1, 2, 3, 4, 5, 6].map(preset => Object.values(getPresetDateRange(preset)))
  expect(ranges).toEqual([
    ['2026-05-31', '2026-05-31'],
    ['2026-05-30', '2026-05-30'],
    ['2026-05-29', '2026-05-29'],
    ['2026-05-24', '2026-05-31'],
    ['2026-04-30', '2026-05-31'],
    ['2026-02-28', '2026-05-31'],
    ['2025-11-30', '2026-05-31'],
  ])
  expect(getPresetDateRange(7, { start: '2026-01-01', end: '2026-01-02' })).toEqual({
    start: '2026-01-01',
    end: '2026-01-02',
  })
  vi.unstubAllEnvs()
})
