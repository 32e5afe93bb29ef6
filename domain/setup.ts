/** The setup checklist, and what is missing. */

/** The steps, with the page for each. */
export const SETUP_ITEM_ROUTES = {
  contacts: "/contacts?import=1",
  twilio: "/settings/twilio",
  email: "/settings/emailIntegration",
  invoice: "/settings/invoicing",
  booking: "/bookings",
  mcp: "/settings/mcp",
};

export type SetupKey = keyof typeof SETUP_ITEM_ROUTES;

export const NO_NUMBER_TAKES_CALLS =
  "None of your numbers takes calls yet. Switch calls on for one in Settings → Phone numbers.";
