// The home page: the first page after signing in, with all that a distributor's admins and managers decide for their people.
import { startPage } from '../page/index.ts'
import type { HomeCard } from './card.ts'
import { distributorGrid } from './distributor/grid.ts'
import { rollup } from './distributor/rollup.ts'
import { billedTwice } from './distributor/twice.ts'
import { checkSheets } from './equipment/print.ts'
import { agreementTerms } from './equipment/terms.ts'
import { onSite } from './equipment/tree.ts'
import { home } from './home/home.ts'
import { ownTerritory } from './home/own-territory.ts'
import { storeTexts } from './marketing/texts.ts'
import { calendarNotices } from './notices/notices.ts'
import { appearance } from './own/appearance.ts'
import { ownPassword } from './own/password.ts'
import { barForReset, forgottenPassword } from './own/reset.ts'
import { capabilities } from './people/capabilities.ts'
import { coverage } from './people/coverage.ts'
import { loginDialog } from './people/dialog.ts'
import { storePicker } from './people/picker.ts'
import { users } from './people/users.ts'
import { requestQueue } from './requests/queue.ts'
import { requestTable } from './requests/table.ts'
import { paper } from './settings/paper.ts'
import { rules } from './settings/rules.ts'
import { setup } from './settings/setup.ts'
import { open } from './start.ts'
import { page, whenChanged } from './state.ts'
import { territoryCount } from './stock/count.ts'
import { warehouse } from './stock/warehouse.ts'
import { territoryDialog } from './territories/dialog.ts'
import { newTerritory } from './territories/new.ts'
import { repLogins } from './territories/rep-logins.ts'
import { reps } from './territories/reps.ts'
import { territoryTable } from './territories/table.ts'
import { tidyAccounts } from './territories/tidy.ts'
import { wireViews } from './views.ts'

/** All cards of the home page. If data that several of them show has changed, they are redrawn in this order. */
const cards: HomeCard[] = [
  forgottenPassword,
  ownPassword,
  appearance,
  territoryTable,
  territoryDialog,
  reps,
  repLogins,
  newTerritory,
  tidyAccounts,
  distributorGrid,
  rollup,
  billedTwice,
  home,
  ownTerritory,
  users,
  loginDialog,
  storePicker,
  coverage,
  capabilities,
  requestQueue,
  requestTable,
  calendarNotices,
  storeTexts,
  setup,
  rules,
  paper,
  warehouse,
  territoryCount,
  onSite,
  checkSheets,
  agreementTerms,
]

wireViews(cards)
for (const card of cards) card.wire?.()
/** `startPage` opens the page, and `start` opens it again. While somebody who came by a reset link chooses a new password, the page stays shut. */
const start = startPage({ page, open, isBarred: barForReset })
whenChanged(['recovered'], start)
