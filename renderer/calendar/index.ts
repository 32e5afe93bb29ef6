export { BusinessAddressOffer } from "./booking/business-address.tsx";
export { BookContactButton } from "./booking/button.tsx";
export { BookMeetingDialog } from "./booking/dialog.tsx";
