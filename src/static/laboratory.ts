import { res } from '@/core/texts'

/** The pickers of the laboratory forms. Their records keep the text that was chosen. */
export const getStaticLabDataResource = (): { mastitislabTestReasons: { Name: string }[]; labAgeTypes: string[] } => ({
  mastitislabTestReasons: [{ Name: res.MastitisClinical }, { Name: res.MastitisHighScc }, { Name: res.MastitisOther }],
  labAgeTypes: [res.Days, res.Weeks, res.Months, res.Years],
})
