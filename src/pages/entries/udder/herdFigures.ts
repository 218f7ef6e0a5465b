import { h } from 'vue'
import type { TextKey } from '@/core/texts'
import { registerUdderKind } from './udder'

/** A look at what the practice knows of the herd. */
function registerFigures(title: TextKey, code: string, figures: 'tubeSales' | 'mastitisHistory'): void {
  registerUdderKind('consult', {
    title,
    kind: { row: null, code, details: () => '' },
    async page() {
      const [{ default: HerdFigures }, known] = await Promise.all([import('./HerdFigures.vue'), import('@/logic/reports/herdFigures')])
      return { default: () => h(HerdFigures, { title, figures: known[figures] }) }
    },
  })
}

registerFigures('TubeSaleAnalysis', 'TSA', 'tubeSales')
registerFigures('MastitisHistoryReport', 'MHR', 'mastitisHistory')
