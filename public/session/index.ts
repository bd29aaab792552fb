export { rnParam, rnPushView, rnReturnHere, rnReturnTo, rnReturnUrl, rnTakeArrivalMessage, rnViewUrl } from './address.ts'
export {
  RN_DAYS, RN_WEEK_END, rnAddDays, rnCheckinWeek, rnDayAfter, rnIsoOf, rnIsRealDate, rnIsWeekEnd, rnLastWeekEnd, rnLoadWeekEnd, rnMidday, rnPayWeek,
  rnSetWeekEnd, rnSnapWeekEnd, rnToday, rnWeekEndName, rnWeekEndsOn,
} from './dates.ts'
export { RN_INTERNAL, rnCompleted, rnInternalLabel, rnInternalName, rnKindLabel, rnKindWord, rnVoid } from './documents.ts'
export { rnEyes } from './eyes.ts'
export { RN_RECOVERY_LINK, rnProfile, rnSessionGuard, rnSessionSwapped, rnSignIn, rnSignOut, type Guard, type Profile } from './guard.ts'
export { rnMyTerritories, rnNav, rnPickTerritory, rnScopeControl, type Territory } from './nav.ts'
export { rnFetchAll, type ReadError } from './paged.ts'
export {
  RN_PERIODS_BEGAN, RN_SHEETS, RN_SHEETS_ERROR, rnLoadPeriods, rnPeriodFor, rnPeriodLabel, rnPeriodStep, type CheckinPeriod,
} from './periods.ts'
export { RN_ROLE_LABEL, rnCanWork, rnConfigured, rnIsAdmin, rnLevel, rnPot, rnRepsTerritory, rnRoleLabel } from './roles.ts'
export { rnCleanName, rnLoadSigners, rnRememberSigner, rnSignerChips, rnSignerNames, rnSignersKey, type Signer } from './signers.ts'
export { rnTabs } from './tabs.ts'
export { rnVisitDateCheck, type VisitDateVerdict } from './visit-date.ts'
