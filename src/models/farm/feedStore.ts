/*
 * Keeps the farm's feeds and feeding schedule on the device and exchanges both with the practice
 * as one store. Stock changes go through feedStore, which works on the feeds shelf and calls
 * sendFeeds to start the queue; what comes back is merged and loaded again by loadFeedStore.
 */
import { isOn, session } from '@/core/session'
import { res } from '@/core/texts'
import { rounded, TryParseFloat } from '@/core/values'
import type { FeedRecord, FeedStorePayload } from '@/data/contract/farm'
import { drain } from '@/data/outbox'
import { post, postInParts } from '@/data/server'
import { solutions } from '@/static/modules'
import { exchangeStore } from './exchange'
import { Feed } from './feed'
import { Feeding } from './feeding'
import { StockStore } from './keeping'
import { loadSchedule } from './schedule'
import { Shelf } from './shelf'

const lists = ['Feeds', 'DisposedFeeds', 'DeletedFeeds', 'FeedingSchedule', 'DeletedFeedings'] as const

export const feeds = new Shelf<FeedRecord>('Feeds')

/**
 * Both parts arrive in one merge, so both are read again together.
 */
export const loadFeedStore = async (): Promise<void> => void (await Promise.all([feeds.load(), loadSchedule()]))

const feedQueue = exchangeStore<FeedStorePayload>({
  lists,
  blanks: () => ({ Feeds: new Feed(), FeedingSchedule: new Feeding() }),
  load: loadFeedStore,
  permission: 'SyncFeedStore',
  isWanted: () => !session.isBrisvo && isOn(solutions.FeedStore),
  get: {
    operation: 'GetFeedStore',
    date: 'LastGetFeedStoreDate',
    text: 'GetFeedStore',
    fetch: (since) => postInParts('GetFeedStore', { since }, lists),
  },
  send: { operation: 'SyncFeedStore', date: 'LastSyncFeedStoreDate', text: 'SyncFeedStore', post: (fields) => post('SyncFeedStore', fields) },
})

export const sendFeeds = (): void => void drain(feedQueue)

/**
 * When one feed is merged into another, brings says what it adds to the one that stays: a premix
 * with 2 of medicine joining one with 3 makes 5, and an empty quantity counts as 0. A feed without
 * medicine leaves those fields alone.
 */
export const feedStore = new StockStore<FeedRecord>({
  stock: feeds,
  deleted: 'DeletedFeeds',
  disposed: 'DisposedFeeds',
  send: sendFeeds,
  named: (Tamsel) => ({ Tamsel }),
  question: () => res.ThisWillMergeThisWithAnExistingFeed,
  // The medicine in a premix adds up like the feed itself.
  brings: ({ Medicine, MedicineID, isMedicine, MedicineQuantity }, into) =>
    Medicine
      ? { Medicine, MedicineID, isMedicine, MedicineQuantity: rounded(TryParseFloat(into.MedicineQuantity, 0) + TryParseFloat(MedicineQuantity, 0)) }
      : {},
})
