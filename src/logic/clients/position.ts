import { tell, toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { res } from '@/core/texts'
import { platform, type Position } from '@/platform'

/** Since Android 12 the user may allow a rough position only, which is no use for finding a farm. */
const asksForPrecision = (): boolean => platform.device.platform === 'Android' && parseInt(platform.device.version) >= 12

const mayLocate = (): Promise<boolean> => platform.mayLocate().catch(() => false)

let isFirstGeoRequest = true

/** Where the device is; null when it can't tell, which the user has then been told. */
export async function getGeoPosition(): Promise<Position | null> {
  const careful = asksForPrecision()
  if (careful && isFirstGeoRequest && !(await mayLocate())) {
    await tell(res.FeatureRequiresPreciseLocationPermissionToWorkPleaseChoosePreciseIfAskedForPermissonByYourDevice, res.OK)
  }
  try {
    return await platform.position()
  } catch (failure) {
    RecordError(failure)
    if (careful && !(await mayLocate()))
      await tell(res.PreciseLocationPermissionWasNotGrantedToChangeThisn1CloseTheAppn2GoToTheSettingsAppn3SelectApps.replaceAll('\\n', '\n'), res.OK)
    else toast.warning(res.ThePositionIsNotKnown)
    return null
  } finally {
    isFirstGeoRequest = false
  }
}

/** Searches the place on a public map. */
export function viewLocation(latitude: string | number, longitude: string | number): void {
  const address = new URL('maps/search/', import.meta.env.VITE_MAPS || 'https://www.google.com/')
  address.search = String(new URLSearchParams({ api: '1', query: `${latitude},${longitude}` }))
  platform.openWeb(address.href)
}
