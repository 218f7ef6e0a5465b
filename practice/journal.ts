import { mkdir, open, readFile, type FileHandle } from 'node:fs/promises'
import { dirname } from 'node:path'

/** A file of JSON lines that only grows. What `append` has returned from survives a power cut. */
export class Journal {
  private constructor(private readonly file: FileHandle, private length: number) {}

  static async open(path: string): Promise<{ journal: Journal; entries: unknown[] }> {
    await mkdir(dirname(path), { recursive: true })
    const file = await open(path, 'a+')
    const content = await readFile(path)
    // A line without its end was cut off while it was written: nobody was told that it is kept.
    const length = content.lastIndexOf('\n') + 1
    await file.truncate(length)
    const lines = content.toString('utf8', 0, length).split('\n').filter(Boolean)
    return { journal: new Journal(file, length), entries: lines.map((line) => JSON.parse(line) as unknown) }
  }

  async append(entries: unknown[]): Promise<void> {
    const lines = Buffer.from(entries.map((entry) => JSON.stringify(entry) + '\n').join(''))
    try {
      await this.file.appendFile(lines)
      await this.file.datasync()
    } catch (error) {
      // The next line must not be glued to half of this one.
      await this.file.truncate(this.length)
      throw error
    }
    this.length += lines.length
  }

  close = (): Promise<void> => this.file.close()
}
