// The printer keeps the layout of a label. Each label then only names it and fills its numbered fields.

/** A text that is too long ends in dots. */
export const ellipsizeText = (text: string, longest: number): string => (text.length > longest ? `${text.slice(0, longest - 3)}...` : text)

/** These characters mean something to the printer. A line break is one only within a block, as all fields of the layout are. */
const escaped = (text: string): string =>
  text.replaceAll('_', '_5F').replaceAll('\\', '\\\\').replace(/\r\n?|\n/g, '\\&').replaceAll('~', '_7E').replaceAll('^', '_5E')

/** A label of a stored layout. */
export class ZplRecallWithVariables {
  readonly variableAssignments: string[] = []

  WithVariable(field: number, text: string, longest = Infinity): this {
    this.variableAssignments.push(`^CI28^FN${field}^FH_^FD${escaped(ellipsizeText(text, longest))}^FS^CI28`)
    return this
  }

  /** The text has to be free of the printer's own characters. */
  WithQRCodeVariable(field: number, text: string): this {
    this.variableAssignments.push(`^FN${field}^FDQA,${text}^FS`)
    return this
  }

  BuildZpl(name: string): string {
    return ['^XA', `^XFE:${name}^FS`, ...this.variableAssignments, '^PQ1', '^XZ', ''].join('\r\n')
  }
}

/** Dots, of which 8 are a millimetre. */
export const labelWidth = 576
const lineHeight = 17
const narrow = 385

interface Place {
  field: number
  x?: number
  y: number
  width?: number
  /** More would be printed over the last one. */
  lines: number
}

/** Each has room for the longest text of its field. The code stands beside the narrow ones. */
const places: readonly Place[] = [
  { field: 1, y: 6, lines: 3 },
  { field: 4, y: 60, lines: 4 },
  { field: 12, y: 134, lines: 3 },
  { field: 3, y: 190, lines: 1, width: narrow },
  { field: 5, y: 207, lines: 1, width: narrow },
  { field: 8, y: 224, lines: 2, width: narrow },
  { field: 9, y: 258, lines: 1, width: narrow },
  { field: 6, y: 275, lines: 1, width: narrow },
  { field: 7, y: 292, lines: 1, width: narrow },
  { field: 16, y: 309, lines: 1, width: narrow },
  { field: 15, y: 334, lines: 1, width: 200 },
  { field: 13, x: 220, y: 334, lines: 1, width: 170 },
  { field: 10, y: 360, lines: 14 },
  { field: 11, y: 602, lines: 2 },
]

const place = ({ field, x = 10, y, width = 556, lines }: Place): string =>
  `^FO${x},${y}^A0N,${lineHeight},${lineHeight}^FB${width},${lines},0,L,0^FN${field}^FS`

export const ZplLabelTemplate = {
  TemplateName: 'BRISVOLB03.ZPL',
  get Template(): string {
    return [
      '\x10CT~~CD,~CC^~CT~',
      '^XA',
      `^DFE:${this.TemplateName}^FS`,
      '~TA000',
      '~JSN',
      '^LT0',
      '^MTT',
      '^PON',
      '^PMN',
      '^LH0,0',
      '^CI28',
      `^PW${labelWidth}`,
      '^LL640',
      ...places.map(place),
      '^FO400,180^BQN,2,3^FN2^FS',
      '^XZ',
      '',
    ].join('\r\n')
  },
}
