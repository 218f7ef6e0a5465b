// Every kind of data that is recorded during a task. A new one needs nothing but its line here.
import '@/pages/entries/bodyCondition'
import '@/pages/entries/breedingEvents'
import '@/pages/entries/diagnosisTreatments'
import '@/pages/entries/fertility'
import '@/pages/entries/generalNotes'
import '@/pages/entries/mobility'
import '@/pages/entries/treatmentTracker'
