import { privateToken } from "../core/guests/private-links.ts";
import { siteAddress } from "../core/guests/shop.ts";
import { identityById } from "../core/identity/directory.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { Booking } from "./rows.ts";

/** The page on which the guest can move or cancel a booking. */
export function manageAddress(service: Service, accountId: string, bookingId: string): string {
  const token = privateToken(service, "booking", accountId, bookingId);
  return `${siteAddress(service)}/book/manage/${token}`;
}

/** The page on which the guest can book the same again, if any. */
export function bookingAddress(
  service: Service,
  account: Account,
  { is_booked, meeting_type_id }: Pick<Booking, "is_booked" | "meeting_type_id">,
): string | undefined {
  const { slug: shop } = identityById(service.directory, account.id);
  const type = account.get<{ slug: string }>(
    "SELECT slug FROM meeting_types WHERE id = ? AND is_active = 1 AND deleted_at IS NULL",
    meeting_type_id,
  );
  return is_booked && shop && type
    ? `${siteAddress(service)}/book/${shop}/${type.slug}`
    : undefined;
}
