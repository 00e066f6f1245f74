import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import AuditLogs from './AuditLogs.vue'

test('the audit log tells approvals from rejections, whether the server sends numbers or strings', async () => {
  const auditLogs = [1, '1', 2, '2'].map(auditResult => ({ auditResult }))
  const html = await renderToString(createSSRApp(AuditLogs, { auditLogs, hasAudit: false }))
  expect(html.match(/不?通过/g)).toEqual(['通过', '通过', '不通过', '不通过'])
})
