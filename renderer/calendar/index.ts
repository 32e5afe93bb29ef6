/** What other areas may use of the calendar. */
export { BookContactButton } from "./booking/button.tsx";
export { BookMeetingDialog } from "./booking/dialog.tsx";
