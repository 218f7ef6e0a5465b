import { long } from '@/core/dates'
import { layout, xlsMargin } from '@/core/screen'
import { res, type TextKey } from '@/core/texts'

export type Cell = string | number | null | undefined

export interface HistoryColumn {
  /** The text of its title, and the cell's name in a row. */
  key: TextKey
  kind?: 'text' | 'number' | 'date'
  /** `group` stands as a heading over its rows, `detail` below each row that has one. */
  place?: 'group' | 'detail'
}

export type HistoryRow = Readonly<Record<string, Cell>>

/** What one view of an animal's history lists. Screens read the rows; its JSON is the form in which the stored animal carries it. */
export class HistoryTable {
  constructor(
    readonly columns: readonly HistoryColumn[],
    readonly rows: readonly HistoryRow[],
    readonly order: readonly [column: TextKey, direction: 'asc' | 'desc'][] = [['Date', 'desc']],
    private readonly size: { height?: 'low' | 'half'; wide?: 'always' | 'phone' | 'never' } = {},
  ) {}

  toJSON(): object {
    return {
      data: this.rows.map((row) => this.columns.map((column) => this.textOf(column, row))),
      columnDefs: this.columns.map(({ key, kind, place }, targets) => ({
        targets,
        title: res[key],
        visible: !place,
        ...(kind === 'date' && { type: 'date-uk' }),
      })),
      searching: true,
      scrollY: this.height(),
      scrollX: this.isWide(),
      paging: false,
      order: this.order.map(([key, direction]) => [this.columns.findIndex((column) => column.key === key), direction]),
    }
  }

  private textOf({ key, kind }: HistoryColumn, row: HistoryRow): string {
    const value = row[key]
    return kind === 'date' ? (long(value as string) ?? '') : String(value ?? '')
  }

  private height(): number {
    const isPhone = layout.deviceType === 'xs'
    if (this.size.height === 'half') return isPhone ? 132.5 + xlsMargin() / 2 : 142.5
    const usual = isPhone ? 365 + xlsMargin() : 385
    return this.size.height === 'low' ? usual - 41 : usual
  }

  private isWide(): boolean {
    if (this.size.wide === 'always') return true
    if (this.size.wide === 'never' || layout.deviceType !== 'xs') return false
    return this.size.wide === 'phone' || layout._deviceType !== 'xls'
  }
}
