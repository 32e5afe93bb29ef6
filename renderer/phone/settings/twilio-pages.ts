export const TWILIO_PAGES = {
  signUp: "https://www.twilio.com/try-twilio",
  console: "https://console.twilio.com/",
  pricing: "https://www.twilio.com/en-us/phone-numbers/pricing",
  tollFree: "https://www.twilio.com/docs/messaging/compliance/toll-free/console-onboarding",
  a2p: "https://www.twilio.com/docs/messaging/compliance/a2p-10dlc",
};
