// Everything that takes part in the log-in and in the exchange with the practice. It is loaded, stored and sent in
// this order: clients before the animals that are counted in them.
import '@/data/libraries/update'
import '@/data/user/signature'
import '@/models/clients/store'
import '@/models/clients/animalExchange'
import '@/models/clients/groupExchange'
import '@/models/queues'
import '@/models/tasks/downloads'
import '@/models/tasks/exchange'
import '@/models/tasks/completion'
import '@/models/tasks/corrections'
import '@/models/clients/herdData'
