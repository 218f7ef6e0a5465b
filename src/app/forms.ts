// Every kind of data that is recorded during a task. A new one needs nothing but its line here.
import '@/pages/entries/bodyCondition/bodyCondition'
import '@/pages/entries/breedingEvents/breedingEvents'
import '@/pages/entries/claws/claws'
import '@/pages/entries/treatments/diagnosisTreatments'
import '@/pages/entries/scanning/scanning'
import '@/pages/entries/generalNotes/generalNotes'
import '@/pages/entries/mobility/mobility'
import '@/pages/entries/tracker/treatmentTracker'
