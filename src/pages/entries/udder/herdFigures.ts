/*
 * Adds two pages of figures about the herd to the consulting section, both made by
 * `registerFigures`. They store no entry, hence the null row.
 */
import { h } from 'vue'
import type { TextKey } from '@/core/texts'
import { figuresOfVisit } from '@/models/clients/herdData'
import { taskModel } from '@/models/tasks/current'
import { registerUdderKind } from './udder'

/** A look at what the practice knows of the herd. */
function registerFigures(title: TextKey, code: string, figures: 'tubeSales' | 'mastitisHistory'): void {
  registerUdderKind('consult', {
    title,
    kind: { row: null, code, details: () => '' },
    // Component, report code and figures load side by side. With no current task `herd` is empty,
    // and the component gets that empty value instead of figures.
    async page() {
      const [{ default: HerdFigures }, known, herd] = await Promise.all([
        import('./HerdFigures.vue'),
        import('@/logic/reports/herdFigures'),
        taskModel.value && figuresOfVisit(taskModel.value),
      ])
      return { default: () => h(HerdFigures, { title, figures: herd && known[figures](herd) }) }
    },
  })
}

registerFigures('TubeSaleAnalysis', 'TSA', 'tubeSales')
registerFigures('MastitisHistoryReport', 'MHR', 'mastitisHistory')
