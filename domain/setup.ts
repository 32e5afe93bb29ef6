/** The steps of the setup checklist, with the page for each. */
export const SETUP_ITEM_ROUTES = {
  contacts: "/contacts?import=1",
  twilio: "/settings/twilio",
  email: "/settings/emailIntegration",
  invoice: "/settings/invoicing",
  booking: "/bookings",
  mcp: "/settings/mcp",
};

export type SetupKey = keyof typeof SETUP_ITEM_ROUTES;
