export { BookContactButton } from "./booking/button.tsx";
export { BookMeetingDialog } from "./booking/dialog.tsx";
