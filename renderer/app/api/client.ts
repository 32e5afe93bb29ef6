/** The one way from a page to the main process: the contract's operations, watched, under the names pages use. */
import { bridge } from "./forward.ts";
import { wrapApiTree } from "./watch.ts";

const {
  // Their callers answer a session that ended by themselves.
  auth: _auth,
  notify: _notify,
  recentlyDeleted: _recentlyDeleted,
  dashboard: { layoutGet, layoutSave, layoutReset, ...dashboard },
  nav,
  deals: { contactStatuses, missedCallText, ...deals },
  ...groups
} = bridge;

export const apiClient = wrapApiTree({
  ...groups,
  dashboard,
  dashboardLayout: { get: layoutGet, save: layoutSave, reset: layoutReset },
  navLayout: { get: nav.layoutGet, save: nav.layoutSave, reset: nav.layoutReset },
  deals,
  contactStatuses,
  missedCallText,
});
