import { privateToken } from "../ground/guests/private-links.ts";
import { siteAddress } from "../ground/guests/shop.ts";
import type { Service } from "../ground/service.ts";

/** Where the guest of a booking can move or cancel it. */
export function manageAddress(service: Service, accountId: string, bookingId: string): string {
  const token = privateToken(service, "booking", accountId, bookingId);
  return `${siteAddress(service)}/book/manage/${token}`;
}
