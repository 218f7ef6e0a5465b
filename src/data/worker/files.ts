import type { SAHPoolUtil } from '@sqlite.org/sqlite-wasm'
import { StoreFailure } from '../failures'
import { loadEngine } from './database'
import type { Edition } from './messages'
import { readLog } from './log'
import { Pages, pageSize } from './pages'

const names = { vet: '/VetQUARVEL.db', farm: '/ReduDADIZEZ.db' }
/** Where a new file is built that will replace the database. */
const rebuilt = '/rebuilt.db'
/** Each database takes two places, its log included. */
const places = 10

/** The files of one edition. Both editions live on one address and never see each other's. */
export class Files {
  readonly rebuilt = rebuilt

  private constructor(
    readonly pool: SAHPoolUtil,
    readonly live: string,
  ) {}

  static async open(edition: Edition): Promise<Files> {
    const files = new Files(await openPool(edition), names[edition])
    await files.pool.reserveMinimumCapacity(places)
    await files.settle()
    if (edition === 'farm') await files.adopt(names.vet)
    return files
  }

  has(path: string): boolean {
    return this.pool.getFileNames().includes(path)
  }

  /** The file's pages as they are with its log. */
  read(path: string): Pages {
    return new Pages(this.pool.exportFile(path) as Uint8Array<ArrayBuffer>, this.logOf(path))
  }

  /** To be called before the engine opens the database: it drops the saves behind a wrong byte of the log for good. */
  checkLog(): void {
    const log = this.logOf(this.live)
    if (log && readLog(log, pageSize(new Uint8Array(), log)).isDamaged) throw new StoreFailure('damaged', 'A byte in the log is wrong')
  }

  private logOf(path: string): Uint8Array<ArrayBuffer> | undefined {
    return this.has(`${path}-wal`) ? (this.pool.exportFile(`${path}-wal`) as Uint8Array<ArrayBuffer>) : undefined
  }

  remove(path: string): void {
    this.pool.unlink(path)
    for (const rest of ['-wal', '-journal', '-shm']) this.pool.unlink(path + rest)
  }

  /**
   * Puts the rebuilt file in the place of the database, which must be closed. Deleting the old one decides: a crash
   * before it leaves the old database, a crash after it is finished at the next start.
   */
  async replace(): Promise<void> {
    this.pool.unlink(this.live)
    await this.settle()
  }

  private async settle(): Promise<void> {
    if (!this.has(this.live) && this.has(rebuilt)) {
      // What the old database left in its log would be written into the new one.
      this.remove(this.live)
      await this.pool.importDb(this.live, this.pool.exportFile(rebuilt))
    }
    this.remove(rebuilt)
  }

  /** The farm edition's database once had the vet edition's name. */
  private async adopt(older: string): Promise<void> {
    if (!this.has(this.live) && this.has(older)) await this.pool.importDb(this.live, this.read(older).toFile())
  }
}

/** A window that was just closed may hold its files a moment longer than its lock. */
async function openPool(edition: Edition): Promise<SAHPoolUtil> {
  const engine = await loadEngine()
  if (typeof FileSystemFileHandle === 'undefined' || !('createSyncAccessHandle' in FileSystemFileHandle.prototype))
    throw new StoreFailure('unsupported', 'This browser has no private files')
  for (let attempt = 1;; attempt++) {
    try {
      return await engine.installOpfsSAHPoolVfs({
        name: `store-${edition}`,
        directory: `databases/${edition}`,
        initialCapacity: places,
        // Without the first, a failure here deletes the database.
        ...{ preserveOnInitFailure: true, forceReinitIfPreviouslyFailed: true },
      })
    } catch (failure) {
      if (attempt === 50) throw failure
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
}
