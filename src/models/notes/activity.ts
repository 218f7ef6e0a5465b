/** What of a record the practice can charge, and whether it was delivered. */
export interface ActivityItem {
  readonly ID: string
  readonly DataEntryID: string
}
