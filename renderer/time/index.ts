/** What the pages of records show of time. */
export { countTimeEntries, RecordTimePanel } from "./panel.tsx";
