import { toast } from '@/core/dialogs'
import { appRouting } from '@/core/routing'
import { res } from '@/core/texts'

/** Says why nothing can be given any more, and leads to where that can be changed. */
export const refuseTreatment = (): void =>
  toast.offer(
    res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions,
    { label: res.Prescriptions, go: () => void appRouting.run('#DeliveryNotePrescriptions') },
    'warning',
  )
