/**
 * All operations that pages can call in the main process. Adds what every call needs, such as error handling, and
 * reloads lists after changes.
 */
import type { ProfilePatch } from "../../domain/api/identity.ts";
import type { Change } from "../../domain/changes.ts";
import { bridge } from "./forward.ts";
import {
  addressesOf,
  namingUntoldGuests,
  refreshListsAfter,
  refreshListsAfterFields,
  tagChanger,
  withFreshLists,
} from "./records.ts";
import { wrapApiTree } from "./watch.ts";
import { rememberLocation } from "./whole-days.ts";

const {
  // Left out, because their callers handle an ended session themselves.
  auth: _auth,
  notify: _notify,
  recentlyDeleted: _recentlyDeleted,
  contactConsent,
  contacts,
  companies,
  tags,
  dashboard: { layoutGet, layoutSave, layoutReset, ...dashboard },
  nav,
  frontdesk,
  customFields,
  deals: { contactStatuses, missedCallText, ...deals },
  ...groups
} = bridge;

export const apiClient = wrapApiTree({
  ...groups,
  contacts: {
    ...withFreshLists("contacts", contacts),
    consent: contactConsent,
    addresses: withFreshLists("contacts", addressesOf(groups.contactAddresses)),
    changeTags: tagChanger("contacts", tags.addToContact, tags.removeFromContact),
  },
  companies: {
    ...withFreshLists("companies", companies),
    addresses: withFreshLists("companies", addressesOf(groups.companyAddresses)),
    changeTags: tagChanger("companies", tags.addToCompany, tags.removeFromCompany),
  },
  deals: {
    ...withFreshLists("deals", deals),
    // Also reloads the lists of deals, which show the stages' names.
    stages: withFreshLists("deals", deals.stages),
    pipelines: withFreshLists("deals", deals.pipelines),
    changeTags: tagChanger("deals", tags.addToDeal, tags.removeFromDeal),
  },
  tasks: withFreshLists("tasks", {
    ...groups.tasks,
    update: namingUntoldGuests(groups.tasks.update),
    snooze: namingUntoldGuests(groups.tasks.snooze),
  }),
  meetingTypes: {
    ...groups.meetingTypes,
    bookFor: refreshListsAfter("tasks", groups.meetingTypes.bookFor),
  },
  onboarding: {
    ...groups.onboarding,
    updateProfile: async (fields: Change<ProfilePatch>) =>
      rememberLocation(await groups.onboarding.updateProfile(fields)),
  },
  import: {
    ...groups.import,
    undo: refreshListsAfter(["contacts", "companies", "deals"], groups.import.undo),
  },
  contactStatuses,
  missedCallText,
  customFields: { ...customFields, setValues: refreshListsAfterFields(customFields.setValues) },
  tags: {
    ...tags,
    bulkAddToContacts: refreshListsAfter("contacts", tags.bulkAddToContacts),
    bulkRemoveFromContacts: refreshListsAfter("contacts", tags.bulkRemoveFromContacts),
  },
  frontdesk: {
    ...frontdesk,
    numbers: async () => (await frontdesk.numbers()).numbers,
  },
  dashboard,
  dashboardLayout: { get: layoutGet, save: layoutSave, reset: layoutReset },
  navLayout: { get: nav.layoutGet, save: nav.layoutSave, reset: nav.layoutReset },
});
