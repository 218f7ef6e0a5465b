import { Dark } from 'quasar'
import { onLanguage } from '@/core/texts'
import { surroundings } from '@/data/user/settings'
import { viewModel } from '@/models/user/TaskManager'

/** Both themes come from one file; this chooses the set of colours. */
surroundings.applyTheme = (theme) => Dark.set(theme === 'dark')
surroundings.fullName = () => viewModel.FullName
surroundings.showLastSync = (text) => void (viewModel.LastSync = text)
onLanguage((code) => void (viewModel.Res = code))
