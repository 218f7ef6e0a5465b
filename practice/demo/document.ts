/** One page with these lines as a PDF file in base64, plain enough to be written by hand. */
export function makeDocument(lines: readonly string[]): string {
  // Backslashes and brackets would end or distort a PDF string, so they are escaped. The '
  // operator moves down one line before it shows the text.
  const text = lines.map((line) => `(${line.replace(/[\\()]/g, '\\$&')}) '`).join('\n')
  const page = `BT /F 12 Tf 18 TL 60 790 Td\n${text}\nET`
  // An object's number is its position plus one, and references such as 4 0 R rely on that order.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    `<</Length ${page.length}>>stream\n${page}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>',
  ]
  let file = '%PDF-1.4\n'
  const places = objects.map((object, index) => {
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const end = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}trailer<</Size ${
    objects.length + 1
  }/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`
  // Latin-1 writes one byte per character, which keeps the lengths and offsets counted above true.
  return Buffer.from(file + end, 'latin1').toString('base64')
}
