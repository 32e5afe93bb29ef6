/** The steps to a working account, and the route that does each. */
export const SETUP_ITEM_ROUTES = {
  contacts: "/contacts?import=1",
  twilio: "/settings/twilio",
  email: "/settings/emailIntegration",
  invoice: "/settings/invoicing",
  booking: "/bookings",
  mcp: "/settings/mcp",
};

export type SetupKey = keyof typeof SETUP_ITEM_ROUTES;
