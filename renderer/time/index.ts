/** The parts of this area that record pages show. */
export { countTimeEntries, RecordTimePanel } from "./panel.tsx";
