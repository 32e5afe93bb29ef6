/** Deals with their stages and pipelines, and the statuses of contacts. */
import { group, later } from "../operation.ts";

export const deals = {
  ...group("deals", {
    list: later(),
    get: later(),
    create: later(),
    update: later(),
    delete: later(),
    moveToStage: later(),
    reorderInStage: later(),
  }),
  contactStatuses: group("contactStatuses", {
    list: later(),
    create: later(),
    update: later(),
    reorder: later(),
    remove: later(),
    applyTemplate: later(),
  }),
  missedCallText: group("missedCallText", {
    get: later(),
    update: later(),
  }),
  pipelines: group("pipelines", {
    list: later(),
    create: later(),
    update: later(),
    delete: later(),
  }),
  stages: group("deal-stages", {
    list: later(),
    usage: later(),
    create: later(),
    update: later(),
    delete: later(),
    reorder: later(),
  }),
};
