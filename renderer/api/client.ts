/** The one way from a page to the main process: the contract's operations, watched, under the names pages use. */
import type { ProfilePatch } from "../../domain/api/identity.ts";
import type { Change } from "../../domain/changes.ts";
import { bridge } from "./forward.ts";
import { addressesOf, freshAfter, freshOwnFields, tagChanger, withFreshLists } from "./records.ts";
import { wrapApiTree } from "./watch.ts";
import { keepWhereabouts } from "./whole-days.ts";

const {
  // Their callers answer a session that ended by themselves.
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
    // Kept with the lists of deals, which also name the stages.
    stages: withFreshLists("deals", deals.stages),
    pipelines: withFreshLists("deals", deals.pipelines),
    changeTags: tagChanger("deals", tags.addToDeal, tags.removeFromDeal),
  },
  tasks: withFreshLists("tasks", groups.tasks),
  meetingTypes: {
    ...groups.meetingTypes,
    bookFor: freshAfter("tasks", groups.meetingTypes.bookFor),
  },
  onboarding: {
    ...groups.onboarding,
    updateProfile: async (fields: Change<ProfilePatch>) =>
      keepWhereabouts(await groups.onboarding.updateProfile(fields)),
  },
  import: {
    ...groups.import,
    undo: freshAfter(["contacts", "companies", "deals"], groups.import.undo),
  },
  contactStatuses,
  missedCallText,
  customFields: { ...customFields, setValues: freshOwnFields(customFields.setValues) },
  tags: {
    ...tags,
    bulkAddToContacts: freshAfter("contacts", tags.bulkAddToContacts),
    bulkRemoveFromContacts: freshAfter("contacts", tags.bulkRemoveFromContacts),
  },
  frontdesk: {
    ...frontdesk,
    numbers: async () => (await frontdesk.numbers()).numbers,
  },
  dashboard,
  dashboardLayout: { get: layoutGet, save: layoutSave, reset: layoutReset },
  navLayout: { get: nav.layoutGet, save: nav.layoutSave, reset: nav.layoutReset },
});
